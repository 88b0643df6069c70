import { lstatSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";

export type PathKind = "directory" | "file" | "link" | "other";

/** What lies there, a link being a link whatever it leads to; null when there is nothing. */
export function kindOf(place: string): PathKind | null {
  const stats = lstatSync(place, { throwIfNoEntry: false });
  if (!stats) return null;
  if (stats.isDirectory()) return "directory";
  if (stats.isFile()) return "file";
  return stats.isSymbolicLink() ? "link" : "other";
}

/** The text of a small file; null when it can't be read. */
export function readTextOrNull(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/** Null when there is no such file, or it isn't JSON. */
export function readJsonOrNull(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return null;
  }
}

/** Writes a file as a whole or not at all, whatever happens meanwhile. */
export function writeWhole(file: string, content: string | Uint8Array): void {
  const unfinished = `${file}.tmp`;
  mkdirSync(path.dirname(unfinished), { recursive: true });
  writeFileSync(unfinished, content, { flush: true });
  renameSync(unfinished, file);
}
