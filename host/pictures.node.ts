import { realpath } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { isInside } from "../src/platform/is-inside.node.ts";
import { openFile } from "../src/platform/open-file.node.ts";
import { pictureTypeOf } from "./picture-type.ts";

/**
 * Sends a picture from the app's folders.
 *
 * These bytes came from anywhere: they go out only when they are a picture, to a place that shows pictures,
 * and may run nothing.
 */
export async function sendPicture(
  request: IncomingMessage,
  response: ServerResponse,
  query: URLSearchParams,
  folders: readonly string[],
): Promise<void> {
  const wanted = request.headers["sec-fetch-dest"];
  const path = await realpath(query.get("path") ?? "").catch(() => null);
  const forPicture = wanted === undefined || wanted === "image" || wanted === "empty";
  if (!path || !forPicture || !folders.some((folder) => isInside(folder, path))) return refuse(response);
  await using file = await openFile(path).catch(() => null);
  const info = await file?.stat();
  if (!file || !info?.isFile()) return refuse(response);
  const start = new Uint8Array(1024);
  const { bytesRead } = await file.read(start, 0, start.length, 0);
  const type = pictureTypeOf(start.subarray(0, bytesRead));
  if (!type) return refuse(response);
  response.writeHead(200, {
    "Content-Type": type,
    "Content-Length": info.size,
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    // The browser would keep pictures that the app has deleted.
    "Cache-Control": "no-store",
  });
  // The page may leave before it has everything.
  await pipeline(file.createReadStream({ start: 0, autoClose: false }), response).catch(() => {});
}

function refuse(response: ServerResponse): void {
  response.writeHead(404).end();
}
