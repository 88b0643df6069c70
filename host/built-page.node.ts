import { readFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import path from "node:path";

const folder = path.join(path.dirname(import.meta.dirname), "dist");

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
};

/** The app's page runs only what was built with it and talks only with its host. */
const CONTENT_SECURITY_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "worker-src 'self'",
  "style-src 'self'",
  "font-src 'self'",
  "img-src 'self' blob: data:",
  "media-src 'self' blob:",
  "connect-src 'self'",
  "frame-ancestors 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/** Sends a file of the built page; the empty name is the page itself. */
export async function sendBuiltFile(response: ServerResponse, name: string): Promise<void> {
  const file = path.join(folder, decodePath(name) || "index.html");
  const contentType = contentTypes[path.extname(file)];
  const content = file.startsWith(folder + path.sep) && contentType ? await readFile(file).catch(() => null) : null;
  if (!content) {
    response.writeHead(404).end();
    return;
  }
  response.writeHead(200, {
    "Content-Type": contentType,
    "Content-Length": content.length,
    "Content-Security-Policy": CONTENT_SECURITY_POLICY,
    "Cross-Origin-Opener-Policy": "same-origin",
    // All but the page itself carry their content's hash in their names.
    "Cache-Control": name === "" ? "no-store" : "private, max-age=31536000, immutable",
  });
  response.end(content);
}

function decodePath(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return "";
  }
}
