import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { CloudError } from "./cloud-error.ts";
import type { CloudRequest } from "./cloud-request.node.ts";
import { CloudReply } from "./subject.node.ts";

export interface SentFile {
  readonly path: string;
  readonly type: string;
  /** For files that never change: how long clients may keep them without asking again. */
  readonly maxAgeSeconds?: number;
}

/** The whole file, or the range that a player or an interrupted download asks for. */
export async function sendFile(
  { headers }: CloudRequest,
  { path, type, maxAgeSeconds }: SentFile,
): Promise<CloudReply> {
  const { size, mtime } = await stat(path).catch(() => {
    throw new CloudError("not_found");
  });
  const common = {
    "Content-Type": type,
    "Accept-Ranges": "bytes",
    // Whoever goes on with half a file must know whether it is still the same.
    ETag: `"${size.toString(36)}-${mtime.getTime().toString(36)}"`,
    "Last-Modified": mtime.toUTCString(),
    ...(maxAgeSeconds !== undefined && { "Cache-Control": `max-age=${maxAgeSeconds}` }),
    // Whatever people keep here, opened as a page it may do nothing.
    "Content-Security-Policy": "sandbox",
  };
  const condition = headers["if-range"] ?? null;
  const isSame = condition === null || [common.ETag, common["Last-Modified"]].includes(String(condition));
  const range = isSame ? readRange(headers.range, size) : null;
  if (range === "outside") {
    return new CloudReply(416, { headers: { ...common, "Content-Range": `bytes */${size}` }, body: "" });
  }
  const [start, end] = range ?? [0, size - 1];
  const length = end - start + 1;
  return new CloudReply(range ? 206 : 200, {
    headers: {
      ...common,
      "Content-Length": String(length),
      ...(range && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    },
    body: length === 0 ? "" : createReadStream(path, { start, end, highWaterMark: 256 * 1024 }),
  });
}

/** Null for the whole file: also when somebody asks for several ranges, which nobody has to answer. */
function readRange(header: string | undefined, size: number): readonly [start: number, end: number] | "outside" | null {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (from === "" && to === "") return null;
  const start = from === "" ? Math.max(size - Number(to), 0) : Number(from);
  const end = from === "" || to === "" ? size - 1 : Math.min(Number(to), size - 1);
  return start > end ? "outside" : [start, end];
}
