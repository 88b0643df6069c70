import { randomBytes } from "node:crypto";
import { realpath } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { isInside } from "../../../src/platform/is-inside.node.ts";
import { openFile } from "../../../src/platform/open-file.node.ts";
import { showableTypeOf } from "./showable-type.ts";

export interface ShownFile {
  /** The address that the file's page loads. */
  readonly url: string;
  /** To be called when the page has gone. */
  close(): void;
}

interface Content {
  readonly handle: Awaited<ReturnType<typeof openFile>>;
  readonly size: number;
  readonly type: string;
}

/** How much of a file is read to tell its type and a text's encoding. */
const START_LENGTH = 64 * 1024;

/** Without this an SVG drawing could run scripts, and go to a web page by itself. */
const POLICY = "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; form-action 'none'";

/**
 * Hands files of one folder to pages, each to a single one.
 *
 * Such a page has this server for its proxy: it gets its file there, and whatever else it asks for ends here, too. Every
 * other page that learns the file's address finds nothing under it, since only a proxy is asked for whole addresses.
 */
export class ShownFiles {
  readonly #folder: string;
  readonly #server: Server;
  /** By their addresses. */
  readonly #contents = new Map<string, Content>();

  private constructor(folder: string) {
    this.#folder = folder;
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch(() => response.destroy());
    });
    // The page asks for an encrypted server. It gets no answer, and so stays as it is.
    this.#server.on("connect", (_, socket) => {
      for (const event of ["end", "error"]) socket.on(event, () => socket.destroy());
      socket.resume();
    });
  }

  static async start(folder: string): Promise<ShownFiles> {
    const files = new ShownFiles(folder);
    await new Promise<void>((resolve, reject) => {
      files.#server.once("error", reject);
      files.#server.listen(0, "127.0.0.1", resolve).unref();
    });
    return files;
  }

  get proxy(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Null for what isn't in the folder, and for what can't be shown. */
  async open(file: string): Promise<ShownFile | null> {
    const [folder, real] = await Promise.all([this.#folder, file].map((name) => realpath(name).catch(() => "")));
    if (!folder || !real || !isInside(folder, real)) return null;
    // The page keeps this file, also when another one gets its name.
    const handle = await openFile(real);
    const content = await readContent(handle, path.basename(real)).catch(() => null);
    if (!content) {
      await handle.close();
      return null;
    }
    const address = `http://${randomBytes(24).toString("hex")}.localhost/`;
    this.#contents.set(address, content);
    return {
      // Hides the bar of Chromium's PDF reader, which is made for large screens.
      url: `${address}#toolbar=0`,
      close: () => {
        this.#contents.delete(address);
        void handle.close();
      },
    };
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }

  async #answer({ url = "" }: IncomingMessage, response: ServerResponse): Promise<void> {
    const content = this.#contents.get(url);
    if (!content) return void response.writeHead(204).end();
    response.writeHead(200, {
      "Content-Type": content.type,
      "Content-Length": content.size,
      "Content-Security-Policy": POLICY,
      "X-Content-Type-Options": "nosniff",
      "Referrer-Policy": "no-referrer",
      "Cache-Control": "no-store",
    });
    // The page may leave before it has everything.
    await pipeline(content.handle.createReadStream({ start: 0, autoClose: false }), response);
  }
}

async function readContent(handle: Content["handle"], name: string): Promise<Content | null> {
  const info = await handle.stat();
  if (!info.isFile()) return null;
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(START_LENGTH), 0, START_LENGTH, 0);
  const type = showableTypeOf(name, info.size, buffer.subarray(0, bytesRead));
  return type === null ? null : { handle, size: info.size, type };
}
