/*
 * Hands file operations on to another `Files`, but only when the paths they name are one of the
 * given folders or lie below one. The file methods all go through `#run`, which checks the paths,
 * begins the operation and holds its promise in `#running` until it settles. `finish` waits for
 * that set.
 */
import path from "node:path";
import type { DirectoryEntry, FileInfo, Files } from "../src/platform/files.ts";
import { PlatformCallError } from "../src/platform/platform-call-error.ts";

/** Whether `file` lies below `folder`. */
export function isInside(folder: string, file: string): boolean {
  const relative = path.relative(folder, file);
  // With the folder "/data/a", "/data/a/b/c" gives "b/c" and is inside, "/data/x" gives "../x" and
  // isn't, and the folder itself gives "". An absolute result comes up on Windows, between two
  // drives.
  return relative !== "" && !relative.startsWith("..") && !path.isAbsolute(relative);
}

/**
 * The files of the app's own folders; everything else answers "denied".
 *
 * It counts what it has begun, so that a closed page's last writes can be awaited.
 */
export class ConfinedFiles implements Files {
  readonly #files: Files;
  readonly #folders: readonly string[];
  readonly #running = new Set<Promise<unknown>>();

  constructor(files: Files, folders: readonly string[]) {
    this.#files = files;
    this.#folders = folders;
  }

  /** Settles when everything that was begun has ended. */
  async finish(): Promise<void> {
    // Takes the set as it is now, so what begins later isn't waited for. A failed operation
    // doesn't make this reject.
    await Promise.allSettled(this.#running);
  }

  read(file: string): Promise<Uint8Array> {
    return this.#run([file], () => this.#files.read(file));
  }

  readRange(file: string, start: number, length: number): Promise<Uint8Array> {
    return this.#run([file], () => this.#files.readRange(file, start, length));
  }

  readText(file: string): Promise<string | null> {
    return this.#run([file], () => this.#files.readText(file));
  }

  writeAtomic(file: string, content: Uint8Array | string): Promise<void> {
    return this.#run([file], () => this.#files.writeAtomic(file, content));
  }

  appendDurable(file: string, content: Uint8Array | string): Promise<void> {
    return this.#run([file], () => this.#files.appendDurable(file, content));
  }

  info(file: string): Promise<FileInfo | null> {
    return this.#run([file], () => this.#files.info(file));
  }

  list(directory: string): Promise<DirectoryEntry[]> {
    return this.#run([directory], () => this.#files.list(directory));
  }

  createDirectory(directory: string): Promise<void> {
    return this.#run([directory], () => this.#files.createDirectory(directory));
  }

  remove(file: string): Promise<boolean> {
    return this.#run([file], () => this.#files.remove(file));
  }

  rename(from: string, to: string): Promise<void> {
    return this.#run([from, to], () => this.#files.rename(from, to));
  }

  setModified(file: string, modified: number): Promise<void> {
    return this.#run([file], () => this.#files.setModified(file, modified));
  }

  reserve(directory: string, name: string): Promise<string> {
    // The joined path is checked too, since a name can lead out: "/data/a" with "../b" gives
    // "/data/b".
    return this.#run([directory, path.join(directory, name)], () => this.#files.reserve(directory, name));
  }

  freeBytes(file: string): Promise<number> {
    return this.#run([file], () => this.#files.freeBytes(file));
  }

  async #run<T>(files: string[], work: () => Promise<T>): Promise<T> {
    for (const file of files) {
      // A relative path would depend on the working directory, so it is refused. The folder itself
      // needs its own comparison, as `isInside` answers false for it.
      const isOwn = path.isAbsolute(file) && this.#folders.some((folder) => file === folder || isInside(folder, file));
      if (!isOwn) throw new PlatformCallError("denied", `outside the app's folders: ${file}`);
    }
    const running = work();
    // Nothing is awaited before this, so the operation is in the set by the time the caller has
    // its promise.
    this.#running.add(running);
    try {
      return await running;
    } finally {
      this.#running.delete(running);
    }
  }
}
