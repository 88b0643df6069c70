import { chmod, mkdir, readdir, rename, stat } from "node:fs/promises";
import path from "node:path";
import type { BegunDownload } from "../../../src/platform/engine/begun-downloads.ts";
import { NodeFiles } from "../../../src/platform/files.node.ts";
import { downloadFileName } from "./file-name.ts";

/** What it takes to go on with a download, also after a restart. */
export interface BegunFile extends BegunDownload {
  /** Whether the address alone gives the file again: not so after a form was sent, or when a page has made it. */
  readonly isRepeatable: boolean;
  /** Whether the app's own downloads take it over: then nothing happens to it until they ask. */
  readonly isKept: boolean;
  /** Tells whether the server still has the same file: its "etag" or "last-modified". Null when it can't tell. */
  readonly validator: string | null;
  /** How long the whole file is; null while nobody knows. */
  readonly total: number | null;
}

type Ending = "" | ".part" | ".json" | ".crdownload" | ".empty";

/**
 * The folder of finished downloads. What is on its way lies in a hidden folder inside, on the same disk, so that a
 * file appears under its name only when it is whole. There a download has some of these files, named by its id:
 *
 * | file            | what it holds                      | who writes it           | who reads it              |
 * | --------------- | ---------------------------------- | ----------------------- | ------------------------- |
 * | `ID.json`       | how to go on with it               | the host                | the host's next start     |
 * | `ID.crdownload` | what comes while Chromium loads it | Chromium                | nobody                    |
 * | `ID.part`       | what has come, safe from Chromium  | Chromium, then the host | whoever loads the rest    |
 * | `ID`            | the whole file                     | Chromium                | whoever gives it its name |
 * | `ID.empty`      | nothing, and only for a moment     | the host                | see `setApart`            |
 *
 * `ChromiumDownload` tells which of them are there when.
 */
export class DownloadFolder {
  readonly root: string;
  readonly arriving: string;
  readonly #files = new NodeFiles();

  constructor(folder: string) {
    this.root = folder;
    this.arriving = path.join(folder, ".arriving");
  }

  path(id: string, ending: Ending): string {
    return path.join(this.arriving, id + ending);
  }

  /** Nothing is remembered of incognito tabs. */
  async remember(download: BegunFile): Promise<void> {
    if (download.storage === "incognito") return;
    try {
      await this.#files.writeAtomic(this.path(download.id, ".json"), JSON.stringify(download));
    } catch (error) {
      // A full disk has no room for it. A file that is whole can do without.
      if (!(await this.isWhole(download.id))) throw error;
    }
  }

  /** What the last run has left to be done; all else there is deleted. */
  async restore(): Promise<BegunFile[]> {
    await mkdir(this.arriving, { recursive: true, mode: 0o700 });
    const names = await readdir(this.arriving);
    const found = await Promise.all(names.filter((name) => name.endsWith(".json")).map((name) => this.#read(name)));
    const downloads = found.filter((download) => download !== null);
    const isWanted = (name: string) => downloads.some(({ id }) => name === id || name.startsWith(`${id}.`));
    for (const name of names) {
      const file = path.join(this.arriving, name);
      if (!isWanted(name)) await this.#files.remove(file);
      // Chromium and the host have ended without a word.
      else if (name.endsWith(".crdownload")) {
        const part = name.replace(/crdownload$/, "part");
        if (names.includes(part)) await this.#files.remove(file);
        else await this.#files.rename(file, path.join(this.arriving, part));
      }
    }
    for (const { id, total } of downloads) {
      if (!names.includes(id) || !names.includes(`${id}.part`)) continue;
      const [whole, part] = [this.path(id, ""), this.path(id, ".part")];
      const [{ ino }, { ino: partIno, size }] = await Promise.all([stat(whole), stat(part)]);
      if (ino === partIno) continue;
      // What was set apart is the file, as far as it has come. The other one may answer Chromium's second request.
      if (total === null || size === total) await rename(part, whole);
      else await this.#files.remove(whole);
    }
    return downloads;
  }

  /** Gives the file that Chromium has finished its name, when that is still the empty file's. */
  async settleWhole(id: string): Promise<void> {
    const whole = this.path(id, "");
    const isEmpty = (await this.#files.info(whole))?.size === 0;
    if (isEmpty) await rename(this.path(id, ".part"), whole).catch(() => {});
  }

  /** Whether Chromium had the whole file when it or the host ended. */
  async isWhole(id: string): Promise<boolean> {
    return (await this.#files.info(this.path(id, ""))) !== null;
  }

  /** Moves a whole file to its name, or to one beside it when that is taken. */
  async finish({ id, fileName, contentType }: BegunFile, ending: "" | ".part"): Promise<void> {
    const file = this.path(id, ending);
    // Whatever it is, nobody runs it by a mere click.
    await chmod(file, 0o600);
    await this.#files.rename(file, await this.#files.reserve(this.root, downloadFileName(fileName, contentType)));
    await this.drop(id);
  }

  async drop(id: string): Promise<void> {
    for (const ending of [".json", ".part", ".crdownload", ".empty", ""] as const)
      await this.#files.remove(this.path(id, ending));
  }

  async #read(name: string): Promise<BegunFile | null> {
    try {
      const file = JSON.parse((await this.#files.readText(path.join(this.arriving, name)))!) as BegunFile;
      return `${file.id}.json` === name ? { ...file, canWait: file.isRepeatable } : null;
    } catch {
      return null;
    }
  }
}
