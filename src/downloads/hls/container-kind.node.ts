import { closeSync, openSync, readSync } from "node:fs";

/** The ending that an MP4 file should have; null for any other file. */
export function mp4ExtensionOf(file: string): ".mp4" | ".m4a" | null {
  const head = readHead(file, 12);
  if (head.length < 12 || head[0] !== 0 || head.toString("latin1", 4, 8) !== "ftyp") return null;
  return head.toString("latin1", 8, 12) === "M4A " ? ".m4a" : ".mp4";
}

/** Whether packets of a transport stream follow each other somewhere near the beginning. */
export function looksLikeTransportStream(file: string): boolean {
  const head = readHead(file, 65_913);
  for (let at = head.indexOf(0x47); at >= 0 && at + 376 < head.length; at = head.indexOf(0x47, at + 1)) {
    if (head[at + 188] === 0x47 && head[at + 376] === 0x47) return true;
  }
  return false;
}

/** Whether it is nothing but AAC sound, as streams without pictures have it: each piece may begin with a tag. */
export function looksLikePlainAac(file: string): boolean {
  const tag = readHead(file, 10);
  // The length of a tag has seven bits a byte.
  const tagLength =
    tag.toString("latin1", 0, 3) === "ID3" ? 10 + tag.subarray(6).reduce((sum, byte) => sum * 128 + byte, 0) : 0;
  const [first = 0, second = 0] = readHead(file, 2, tagLength);
  return first === 0xff && (second & 0xf6) === 0xf0;
}

/** Bytes of a file, from its beginning or from `start`; none of one that can't be read. */
function readHead(file: string, length: number, start = 0): Buffer {
  let handle: number | null = null;
  try {
    handle = openSync(file, "r");
    const head = Buffer.alloc(length);
    return head.subarray(0, readSync(handle, head, 0, length, start));
  } catch {
    return Buffer.alloc(0);
  } finally {
    if (handle !== null) closeSync(handle);
  }
}
