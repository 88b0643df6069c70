import type { StatsBase } from "node:fs";
import { link, lstat, mkdir, open, readdir, realpath, rename, rm, stat, statfs, utimes } from "node:fs/promises";
import path from "node:path";
import type { DirectoryEntry, FileInfo, Files } from "./files.ts";
import { openFile } from "./open-file.node.ts";
import { hasCode, PlatformCallError } from "./platform-call-error.ts";

/**
 * The files of this machine.
 *
 * A change of a path waits for the earlier changes of the same path, of what lies in it and of the folders around it,
 * even when they were asked of other `NodeFiles` of this thread.
 */
export class NodeFiles implements Files {
  readonly #roots: Promise<string[]> | null;

  /** With `roots`, everything outside these folders is "denied", wherever links and ".." may lead. */
  constructor(options: { roots?: readonly string[] } = {}) {
    this.#roots = options.roots ? Promise.all(options.roots.map(realPathOf)) : null;
    // A failure reaches every caller that asks for a file.
    this.#roots?.catch(() => {});
  }

  /** Settles when all changes have ended that this thread was asked for until now. */
  static async settled(): Promise<void> {
    await Promise.all([...changes].map((change) => change.ended));
  }

  read(file: string): Promise<Uint8Array> {
    return this.#use(file, async () => {
      await using handle = await openFile(file);
      return plainBytes(await handle.readFile());
    });
  }

  readRange(file: string, start: number, length: number): Promise<Uint8Array> {
    return this.#use(file, async () => {
      await using handle = await openFile(file);
      const { size } = await handle.stat();
      const bytes = new Uint8Array(Math.max(0, Math.min(length, size - start)));
      let filled = 0;
      while (filled < bytes.length) {
        const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, start + filled);
        // The file has become shorter in the meantime.
        if (bytesRead === 0) break;
        filled += bytesRead;
      }
      return bytes.subarray(0, filled);
    });
  }

  async readText(file: string): Promise<string | null> {
    const bytes = await orNull(this.read(file));
    return bytes && utf8Decoder.decode(bytes);
  }

  writeAtomic(file: string, content: Uint8Array | string): Promise<void> {
    return this.#change([file], () => replaceFile(file, content));
  }

  append(file: string, content: Uint8Array | string): Promise<void> {
    return this.#append(file, content, false);
  }

  appendDurable(file: string, content: Uint8Array | string): Promise<void> {
    return this.#append(file, content, true);
  }

  keepLastLines(file: string, maxBytes: number): Promise<void> {
    return this.#change([file], async () => {
      const { size } = await stat(file);
      if (size <= maxBytes) return;
      // The byte before tells whether a line begins right there.
      const end = await this.readRange(file, size - maxBytes - 1, maxBytes + 1);
      const lineEnd = end.indexOf(LINE_FEED);
      await replaceFile(file, lineEnd < 0 ? "" : end.subarray(lineEnd + 1));
    });
  }

  info(file: string): Promise<FileInfo | null> {
    return orNull(this.#use(file, async () => infoOf(await stat(file))));
  }

  list(folder: string): Promise<DirectoryEntry[]> {
    return this.#use(folder, async () => {
      const names = await readdir(folder);
      const entries = names.map(async (name) => {
        // The file may have gone since the folder was read.
        const stats = await lstat(path.join(folder, name)).catch(() => null);
        return stats && { name, ...infoOf(stats) };
      });
      return (await Promise.all(entries)).filter((entry) => entry !== null);
    });
  }

  async createDirectory(folder: string): Promise<void> {
    await this.#change([folder], () => mkdir(folder, { recursive: true }));
  }

  async remove(file: string): Promise<boolean> {
    const removed = this.#change([file], async () => {
      await rm(file, { recursive: true });
      return true;
    });
    return (await orNull(removed)) ?? false;
  }

  rename(from: string, to: string): Promise<void> {
    return this.#change([from, to], () => rename(from, to));
  }

  renameUnlessTaken(from: string, to: string): Promise<boolean> {
    return this.#change([from, to], async () => {
      try {
        await link(from, to);
      } catch (error) {
        if (codeOf(error) !== "exists") throw error;
        const [source, target] = await Promise.all([from, to].map((name) => lstat(name, { bigint: true })));
        // An interrupted call may have given the file its new name already: then only the old name is left to remove.
        if (source!.ino !== target!.ino || source!.dev !== target!.dev) return false;
      }
      await rm(from);
      return true;
    });
  }

  setModified(file: string, modified: number): Promise<void> {
    return this.#change([file], () => utimes(file, modified / 1000, modified / 1000));
  }

  reserve(folder: string, name: string): Promise<string> {
    const { name: stem, ext: ending, dir } = path.parse(name);
    if (dir !== "" || stem === "." || stem === "..") throw new PlatformCallError("denied", `no file name: ${name}`);
    return this.#change([path.join(folder, name)], async () => {
      await mkdir(folder, { recursive: true });
      for (let count = 0; ; count++) {
        const file = path.join(folder, count === 0 ? name : `${stem} (${count})${ending}`);
        try {
          const handle = await open(file, "wx");
          await handle.close();
          return file;
        } catch (error) {
          if (codeOf(error) !== "exists") throw error;
        }
      }
    });
  }

  freeBytes(file: string): Promise<number> {
    return this.#use(file, async () => {
      const { bavail, bsize } = await statfs(file);
      return bavail * bsize;
    });
  }

  #append(file: string, content: Uint8Array | string, isDurable: boolean): Promise<void> {
    return this.#change([file], async () => {
      await mkdir(path.dirname(file), { recursive: true });
      await using handle = await openFile(file, "a");
      const { size } = await handle.stat();
      try {
        await handle.writeFile(content);
        if (isDurable) await handle.datasync();
      } catch (error) {
        // Half a line at the end would spoil the next one.
        await handle.truncate(size).catch(() => {});
        throw error;
      }
      if (isDurable && size === 0) await flushFolder(path.dirname(file));
    });
  }

  async #change<T>(files: string[], change: () => Promise<T>): Promise<T> {
    return inTurn(files, () => this.#use(files, change));
  }

  async #use<T>(files: string | string[], work: () => Promise<T>): Promise<T> {
    try {
      for (const file of [files].flat()) await this.#check(file);
      return await work();
    } catch (error) {
      if (error instanceof PlatformCallError) throw error;
      throw new PlatformCallError(codeOf(error), (error as Error).message);
    }
  }

  async #check(file: string): Promise<void> {
    const denied = () => new PlatformCallError("denied", `outside the app's folders: ${file}`);
    if (!path.isAbsolute(file)) throw denied();
    if (!this.#roots) return;
    const place = await realPathOf(file);
    if (!(await this.#roots).some((root) => isWithin(root, place))) throw denied();
  }
}

const LINE_FEED = 10;
const utf8Decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** Changes that run or wait, the oldest first. */
const changes = new Set<{ readonly files: readonly string[]; readonly ended: Promise<unknown> }>();

async function inTurn<T>(files: string[], run: () => Promise<T>): Promise<T> {
  const places = files.map((file) => path.resolve(file));
  const touches = (other: string) => places.some((place) => isWithin(place, other) || isWithin(other, place));
  const before = [...changes].filter((change) => change.files.some(touches)).map((change) => change.ended);
  const result = before.length === 0 ? run() : Promise.all(before).then(run);
  const change = { files: places, ended: result.then(ignore, ignore) };
  changes.add(change);
  try {
    return await result;
  } finally {
    changes.delete(change);
  }
}

function ignore(): void {}

/** Whether `file` is `folder` or lies in it. */
function isWithin(folder: string, file: string): boolean {
  return file === folder || file.startsWith(folder.endsWith(path.sep) ? folder : folder + path.sep);
}

/** Where a path leads, links followed, whether something is there or not. */
async function realPathOf(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (error) {
    if (codeOf(error) !== "notFound") throw error;
    const stats = await lstat(file).catch(() => null);
    if (!stats) return path.join(await realPathOf(path.dirname(file)), path.basename(file));
    // Writing to a link that leads nowhere would create its target.
    if (stats.isSymbolicLink()) throw new PlatformCallError("denied", `a link that leads nowhere: ${file}`);
    // The file has been created in the meantime.
    return realPathOf(file);
  }
}

/** Replaces a file as a whole: at any moment it has the old content or the new one. */
async function replaceFile(file: string, content: Uint8Array | string): Promise<void> {
  const temporary = `${file}.tmp`;
  await mkdir(path.dirname(file), { recursive: true });
  try {
    await writeFlushed(temporary, content);
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  // Until the folder is on the disk too, a power cut brings the old content back.
  await flushFolder(path.dirname(file));
}

async function writeFlushed(file: string, content: Uint8Array | string): Promise<void> {
  await using handle = await openFile(file, "w");
  await handle.writeFile(content);
  await handle.datasync();
}

async function flushFolder(folder: string): Promise<void> {
  await using handle = await open(folder);
  await handle.sync();
}

/** The `slice` of a `Buffer` shares its memory, that of a plain array copies: callers expect the latter. */
function plainBytes(buffer: Buffer): Uint8Array {
  return new Uint8Array(buffer.buffer, buffer.byteOffset, buffer.byteLength);
}

function infoOf(stats: StatsBase<number>): FileInfo {
  return {
    kind: stats.isFile() ? "file" : stats.isDirectory() ? "directory" : "other",
    size: stats.size,
    modified: Math.floor(stats.mtimeMs),
  };
}

async function orNull<T>(work: Promise<T>): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    if (hasCode(error, "notFound")) return null;
    throw error;
  }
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
