import { readdir, readFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { contentTypeOf } from "./content-types.ts";

const folder = path.join(path.dirname(import.meta.dirname), "dist");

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

/**
 * The page as it was built.
 *
 * An opened page goes on with the files that it began with, also when it loads some of them later and there
 * has been a new build meanwhile: their names carry their content's hash, so old and new ones lie side by side.
 */
export class BuiltPage {
  readonly #files = new Map<string, Buffer>();

  /** Sends a file; the empty name is the page itself. */
  async send(response: ServerResponse, name: string): Promise<void> {
    if (name === "") await this.#readAll();
    const content = this.#files.get(name || "index.html");
    const contentType = contentTypeOf(name || "index.html");
    if (!content || !contentType) {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(200, {
      "Content-Type": contentType,
      "Content-Length": content.length,
      "Content-Security-Policy": CONTENT_SECURITY_POLICY,
      "Cross-Origin-Opener-Policy": "same-origin",
      "Cache-Control": name === "" ? "no-store" : "private, max-age=31536000, immutable",
    });
    response.end(content);
  }

  async #readAll(): Promise<void> {
    for (let attempt = 0; attempt < 50; attempt++) {
      for (const [name, content] of await readFolder().catch(() => [])) this.#files.set(name, content);
      if (isComplete(this.#files)) return;
      // A build is being written right now.
      await sleep(100);
    }
  }
}

async function readFolder(): Promise<[name: string, content: Buffer][]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => path.join(parentPath, name));
  return Promise.all(files.map(async (file) => [path.relative(folder, file), await readFile(file)]));
}

/** Whether all files are there that the page's HTML names. */
function isComplete(files: ReadonlyMap<string, Buffer>): boolean {
  const page = files.get("index.html")?.toString() ?? "";
  const named = [...page.matchAll(/(?:src|href)="\.\/([^"]+)"/g)].map(([, name]) => name!);
  return named.length > 0 && named.every((name) => files.has(name));
}
