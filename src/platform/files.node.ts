import { constants } from "node:fs";
import { lstat, mkdir, open, readdir, readFile, rename, rm, stat, statfs, utimes } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import type { DirectoryEntry, FileInfo, FileKind, Files } from "./files.ts";
import { PlatformCallError } from "./platform-call-error.ts";

/** The files of this machine. */
export class NodeFiles implements Files {
  async read(path: string): Promise<Uint8Array> {
    return translated(async () => asBytes(await readFile(path)));
  }

  async readRange(path: string, start: number, length: number): Promise<Uint8Array> {
    return translated(async () => {
      await using file = await open(path);
      const bytes = new Uint8Array(Math.max(0, Math.min(length, (await file.stat()).size - start)));
      let filled = 0;
      while (filled < bytes.length) {
        const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, start + filled);
        if (bytesRead === 0) break;
        filled += bytesRead;
      }
      return bytes.subarray(0, filled);
    });
  }

  async readText(path: string): Promise<string | null> {
    return translated(async () => {
      try {
        return utf8Decoder.decode(await readFile(path));
      } catch (error) {
        if (codeOf(error) === "notFound") return null;
        throw error;
      }
    });
  }

  async writeAtomic(path: string, content: Uint8Array | string): Promise<void> {
    return oneAfterAnother(path, () =>
      translated(async () => {
        await mkdir(dirname(path), { recursive: true });
        const temporary = `${path}.tmp`;
        await using file = await open(temporary, "w");
        await file.writeFile(content);
        await file.datasync();
        await rename(temporary, path);
      }),
    );
  }

  async appendDurable(path: string, content: Uint8Array | string): Promise<void> {
    return oneAfterAnother(path, () =>
      translated(async () => {
        await mkdir(dirname(path), { recursive: true });
        await using file = await open(path, "a");
        await file.writeFile(content);
        await file.datasync();
      }),
    );
  }

  async info(path: string): Promise<FileInfo | null> {
    return translated(async () => {
      try {
        return infoOf(await stat(path));
      } catch (error) {
        if (codeOf(error) === "notFound") return null;
        throw error;
      }
    });
  }

  async list(directory: string): Promise<DirectoryEntry[]> {
    return translated(async () => {
      const names = await readdir(directory);
      const entries = await Promise.all(
        names.map(async (name) => {
          // It may have gone since the directory was read.
          const found = await lstat(join(directory, name)).catch(() => null);
          return found && { name, ...infoOf(found) };
        }),
      );
      return entries.filter((entry) => entry !== null);
    });
  }

  async createDirectory(path: string): Promise<void> {
    await translated(() => mkdir(path, { recursive: true }));
  }

  async remove(path: string): Promise<boolean> {
    return translated(async () => {
      try {
        await rm(path, { recursive: true });
        return true;
      } catch (error) {
        if (codeOf(error) === "notFound") return false;
        throw error;
      }
    });
  }

  async rename(from: string, to: string): Promise<void> {
    await translated(() => rename(from, to));
  }

  async setModified(path: string, modified: number): Promise<void> {
    await translated(() => utimes(path, modified / 1000, modified / 1000));
  }

  async reserve(directory: string, name: string): Promise<string> {
    return translated(async () => {
      await mkdir(directory, { recursive: true });
      const ending = extname(name);
      const stem = basename(name, ending);
      for (let count = 0; ; count++) {
        const path = join(directory, count === 0 ? name : `${stem} (${count})${ending}`);
        try {
          const file = await open(path, constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY);
          await file.close();
          return path;
        } catch (error) {
          if (codeOf(error) !== "exists") throw error;
        }
      }
    });
  }

  async freeBytes(path: string): Promise<number> {
    return translated(async () => {
      const { bavail, bsize } = await statfs(path);
      return bavail * bsize;
    });
  }
}

const utf8Decoder = new TextDecoder("utf-8", { ignoreBOM: true });

const writes = new Map<string, Promise<unknown>>();

/** Runs the writes of one path in the order in which they were asked for. */
async function oneAfterAnother<T>(path: string, write: () => Promise<T>): Promise<T> {
  const before = writes.get(path);
  const work = before ? before.then(write, write) : write();
  writes.set(path, work);
  try {
    return await work;
  } finally {
    if (writes.get(path) === work) writes.delete(path);
  }
}

function asBytes(buffer: Buffer): Uint8Array {
  return new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength);
}

function infoOf(found: { isFile(): boolean; isDirectory(): boolean; size: number; mtimeMs: number }): FileInfo {
  const kind: FileKind = found.isFile() ? "file" : found.isDirectory() ? "directory" : "other";
  return { kind, size: found.size, modified: Math.floor(found.mtimeMs) };
}

function codeOf(error: unknown): string {
  switch ((error as NodeJS.ErrnoException).code) {
    case "ENOENT":
    case "ENOTDIR":
      return "notFound";
    case "EEXIST":
    case "ENOTEMPTY":
      return "exists";
    case "ENOSPC":
    case "EDQUOT":
      return "noSpace";
    case "EACCES":
    case "EPERM":
    case "EROFS":
      return "denied";
    default:
      return "failed";
  }
}

async function translated<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof PlatformCallError) throw error;
    throw new PlatformCallError(codeOf(error), (error as Error).message);
  }
}
