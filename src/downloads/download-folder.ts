import { fileInDir } from "../base/file-in-dir.ts";
import type { Files } from "../platform/files.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";

/** The folder with the list of downloads, the finished files and what has come of the others. */
export class DownloadFolder {
  readonly #files: Files;
  readonly #directory: string;

  constructor(files: Files, directory: string) {
    this.#files = files;
    this.#directory = directory;
  }

  pathOf(name: string): string {
    return fileInDir(this.#directory, name);
  }

  /** The file of a task as far as it has been loaded. */
  partOf(id: string): string {
    return this.pathOf(`${id}.part`);
  }

  /** The folder with all else that a task needs until its file is there. */
  workOf(id: string): string {
    return this.pathOf(`${id}.work`);
  }

  /**
   * Where a stored path leads now: people may have moved all that the app keeps. Null unless the file lies directly in
   * here: what is removed with it must be no other.
   */
  presentPath(path: string): string | null {
    const name = nameOf(path);
    const present = this.pathOf(name);
    const [placeInApp] = /(\/[^/]+){3}$/.exec(present) ?? [];
    const isHere = path === present || (placeInApp !== undefined && path.endsWith(placeInApp));
    return isHere && !/^\.{0,2}$/.test(name) ? present : null;
  }

  /** The sizes of all files and folders in it, by their names. */
  async sizes(): Promise<Map<string, number>> {
    try {
      const entries = await this.#files.list(this.#directory);
      return new Map(entries.map(({ name, size }) => [name, size]));
    } catch (error) {
      // Somebody has deleted the whole folder, and the files with it.
      if (hasCode(error, "notFound")) return new Map();
      throw error;
    }
  }

  /** Never fails: what can't be deleted is only in the way. */
  async delete(path: string): Promise<void> {
    await this.#files.remove(path).catch((error: unknown) => {
      debugPrint(`download not deleted: ${errorText(error)}`);
    });
  }
}

export function nameOf(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
