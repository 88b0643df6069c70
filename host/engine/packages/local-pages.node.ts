import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { decodeUriText } from "../../../src/formats/uri.ts";
import { readZip, type ZipFile } from "../../../src/platform/zip-archive.node.ts";
import { contentTypeOf } from "../../content-types.ts";

const DOMAIN = "nimbrel.localhost";

/**
 * Whoever runs a script in these pages can do what the app lets them do. So they have only what lies in their archive,
 * and no web page may put them into a frame of its own.
 */
const POLICY = [
  "default-src 'self'",
  "img-src 'self' data: blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'",
].join("; ");

/**
 * Serves pages that the app brings along, each archive under a name of its own: "http://notes.nimbrel.localhost/notes/".
 * The app knows its pages by the first part of the path.
 *
 * Chromium finds these names here, whatever the port is. So the pages have the same origin after a restart, with all
 * that they have stored, and it is neither the app's nor that of another archive. Names below "localhost" are as
 * trustworthy as an encrypted connection.
 */
export class LocalPages {
  readonly #server: Server;
  /** The files of each host by their paths. */
  readonly #sites = new Map<string, ReadonlyMap<string, ZipFile>>();

  private constructor() {
    this.#server = createServer((request, response) => {
      try {
        this.#answer(request, response);
      } catch {
        // A file of the archive is damaged.
        response.writeHead(500).end();
      }
    });
  }

  static async start(): Promise<LocalPages> {
    const pages = new LocalPages();
    await new Promise<void>((resolve, reject) => {
      pages.#server.once("error", reject);
      pages.#server.listen(0, "127.0.0.1", resolve).unref();
    });
    return pages;
  }

  /** Leads Chromium here. */
  get rule(): string {
    return `MAP *.${DOMAIN} 127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Replaces the pages of that key, and answers their base address. */
  install(key: string, archive: Uint8Array): string {
    if (!/^[a-z0-9-]+$/.test(key)) throw new Error(`no name for local pages: ${key}`);
    const files = [...readZip(archive)].map(([name, file]) => [`/${key}/${name}`, file] as const);
    this.#sites.set(`${key}.${DOMAIN}`, new Map(files));
    return `http://${key}.${DOMAIN}/${key}/`;
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }

  #answer({ method, url = "", headers }: IncomingMessage, response: ServerResponse): void {
    // A web page wants to lead its tab here. After this answer it stays where it is; after an error the tab would count
    // as one of these pages.
    const from = headers["sec-fetch-site"] ?? "none";
    if (from !== "none" && from !== "same-origin") return void response.writeHead(204).end();
    const path = decodeUriText(url.replace(/[?#].*/, "")) ?? "";
    const name = path.endsWith("/") ? `${path}index.html` : path;
    const file = this.#sites.get(headers.host ?? "")?.get(name);
    if (!file || (method !== "GET" && method !== "HEAD")) return void response.writeHead(404).end();
    const tag = `"${file.checksum.toString(16)}"`;
    response.setHeader("Cache-Control", "no-cache");
    response.setHeader("ETag", tag);
    response.setHeader("X-Content-Type-Options", "nosniff");
    response.setHeader("Content-Security-Policy", POLICY);
    response.setHeader("Cross-Origin-Resource-Policy", "same-origin");
    if (headers["if-none-match"] === tag) return void response.writeHead(304).end();
    const content = file.read();
    response.writeHead(200, {
      "Content-Type": contentTypeOf(name) ?? "application/octet-stream",
      "Content-Length": content.length,
    });
    response.end(method === "HEAD" ? null : content);
  }
}
