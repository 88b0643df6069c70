import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

/** A process of its own that serves files of any size: "/1000" has a thousand bytes. It tells its parent the port. */
const block = Buffer.alloc(1024 * 1024, "0123456789abcdef");

function* blocks(size: number) {
  for (let left = size; left > 0; left -= block.length) yield left < block.length ? block.subarray(0, left) : block;
}

const server = createServer((request, response) => {
  const size = Number(request.url?.slice(1));
  response.writeHead(200, { "Content-Length": size });
  // Whoever has enough hangs up.
  pipeline(Readable.from(blocks(size)), response).catch(() => {});
});
server.listen(0, "127.0.0.1", () => process.send!((server.address() as AddressInfo).port));
process.on("disconnect", () => process.exit());
