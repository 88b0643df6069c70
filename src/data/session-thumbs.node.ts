import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { decodeSessionThumbs, encodeSessionThumbs, type SessionThumbCalls } from "./session-thumbs.ts";
import { readSetting, writeSetting } from "./settings-table.node.ts";
import type { SqlConnection } from "./sql-connection.node.ts";

const KEY = "session_thumbs";
/** All pictures are written together: those of 300 tabs put 130 MB on the disk, and nothing else is read meanwhile. */
const WRITE_PAUSE_MS = 5 * 60_000;

type PagePictures = [name: string | null, url: string][];

/** Moves the pictures of the tabs between their files and the settings. */
export class SessionThumbs implements SessionThumbCalls {
  readonly #sql: SqlConnection;
  readonly #directory: string;
  #waiting: PagePictures | null = null;
  #written = "";
  #writtenAt = performance.now();

  constructor(sql: SqlConnection, directory: string) {
    this.#sql = sql;
    this.#directory = directory;
  }

  async save(pages: PagePictures, mayWait: boolean): Promise<void> {
    this.#waiting = pages;
    if (!mayWait || performance.now() - this.#writtenAt >= WRITE_PAUSE_MS) this.saveWaiting();
  }

  /** Writes what still waits for that. A file's picture never changes, so the same names needn't be written again. */
  saveWaiting(): void {
    const pages = this.#waiting;
    const names = JSON.stringify(pages);
    if (pages === null || names === this.#written) return;
    const thumbnails = pages.map(([name, url]) => [name === null ? null : this.#read(name), url] as const);
    writeSetting(this.#sql, KEY, encodeSessionThumbs(thumbnails));
    this.#waiting = null;
    this.#written = names;
    this.#writtenAt = performance.now();
  }

  async load(run: string, urls: string[]): Promise<(string | null)[]> {
    mkdirSync(this.#directory, { recursive: true });
    for (const name of readdirSync(this.#directory)) if (!name.startsWith(run)) rmSync(this.#pathOf(name));
    return decodeSessionThumbs(readSetting(this.#sql, KEY), urls).map((picture, index) => {
      if (picture === null) return null;
      const name = `${run}-restored-${index}`;
      writeFileSync(this.#pathOf(name), picture);
      return name;
    });
  }

  #read(name: string): Uint8Array | null {
    try {
      return readFileSync(this.#pathOf(name));
    } catch {
      // Its tab was closed or got a newer picture in the meantime.
      return null;
    }
  }

  #pathOf(name: string): string {
    return join(this.#directory, basename(name));
  }
}
