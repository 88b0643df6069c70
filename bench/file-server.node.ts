import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Server } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { TestAuthority } from "../src/platform/test-authority.node.ts";

/** A process of its own that serves files of any size: "1000" has a thousand bytes. It tells its parent where. */
export interface FileServer {
  readonly plain: string;
  readonly secure: string;
  /** Of the authority that the secure one's certificate comes from. */
  readonly certificate: string;
}

const block = Buffer.alloc(1024 * 1024, "0123456789abcdef");

function* blocks(size: number) {
  for (let left = size; left > 0; left -= block.length) yield left < block.length ? block.subarray(0, left) : block;
}

const answer: RequestListener = (request, response) => {
  const size = Number(request.url?.slice(1));
  response.writeHead(200, { "Content-Length": size });
  // Whoever has enough hangs up.
  pipeline(Readable.from(blocks(size)), response).catch(() => {});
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
