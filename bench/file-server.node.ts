import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Server } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout } from "node:timers/promises";
import { TestAuthority } from "../src/platform/test-authority.node.ts";

/**
 * A process of its own that serves files of any size: "1000" has a thousand bytes, and "1000?200" comes with 200 MB a
 * second at most. Whatever is sent there is taken and forgotten. It tells its parent where.
 */
export interface FileServer {
  readonly plain: string;
  readonly secure: string;
  /** The certificate of the authority that has signed the one of the secure server. */
  readonly certificate: string;
}

const block = Buffer.alloc(1024 * 1024, "0123456789abcdef");

async function* blocks(size: number, bytesPerSecond: number) {
  const start = performance.now();
  for (let sent = 0; sent < size; sent += block.length) {
    const early = start + (sent * 1000) / bytesPerSecond - performance.now();
    if (early > 1) await setTimeout(early);
    yield size - sent < block.length ? block.subarray(0, size - sent) : block;
  }
}

const answer: RequestListener = (request, response) => {
  if (request.method === "PUT") {
    request.resume().once("end", () => response.end());
    return;
  }
  const [size, rate] = request.url!.slice(1).split("?").map(Number);
  response.writeHead(200, { "Content-Length": size, ETag: '"1"' });
  // Whoever has enough hangs up.
  pipeline(Readable.from(blocks(size!, rate ? rate * 1e6 : Number.POSITIVE_INFINITY)), response).catch(() => {});
};

async function listen(server: Server): Promise<string> {
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return `127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const authority = new TestAuthority();
process.on("disconnect", () => process.exit());
process.send!({
  plain: `http://${await listen(createServer(answer))}`,
  secure: `https://${await listen(createSecureServer(authority.issue("127.0.0.1"), answer))}`,
  certificate: authority.certificate,
} satisfies FileServer);
