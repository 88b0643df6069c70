import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { logFailure } from "../toolkit/error-reporter.ts";
import {
  decodeSessionThumbs,
  encodeSessionThumbs,
  type PagePicture,
  type SessionThumbCalls,
} from "./session-thumbs.ts";
import { readSetting, writeSetting } from "./settings-table.node.ts";
import type { SqlConnection } from "./sql-connection.node.ts";

const KEY = "session_thumbs";
const SHORTEST_PAUSE_MS = 2_000;
/**
 * All pictures are one text, and the old one is wiped: for one change among 300 tabs the disk gets 30 MB. The larger the
 * text, the longer it waits for further changes.
 */
const CHARACTERS_PER_MS = 100;

/** Moves the pictures of the tabs between their files and the settings. */
export class SessionThumbs implements SessionThumbCalls {
  readonly #sql: SqlConnection;
  readonly #directory: string;
  /** Null when it is stored. */
  #held: readonly PagePicture[] | null = null;
  #pauseMs = SHORTEST_PAUSE_MS;
  #timer: NodeJS.Timeout | null = null;

  constructor(sql: SqlConnection, directory: string) {
    this.#sql = sql;
    this.#directory = directory;
  }

  async hold(pages: PagePicture[]): Promise<void> {
    this.#held = pages;
    this.#timer ??= setTimeout(() => logFailure(this.save(), "pictures of the tabs not saved: "), this.#pauseMs);
  }

  async save(): Promise<void> {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    if (!this.#held) return;
    const text = encodeSessionThumbs(this.#held.map(([name, url]) => [name === null ? null : this.#read(name), url]));
    writeSetting(this.#sql, KEY, text);
    this.#held = null;
    this.#setPause(text);
  }

  async load(run: string, urls: string[]): Promise<(string | null)[]> {
    mkdirSync(this.#directory, { recursive: true });
    for (const name of readdirSync(this.#directory)) if (!name.startsWith(run)) rmSync(this.#pathOf(name));
    const text = readSetting(this.#sql, KEY);
    this.#setPause(text ?? "");
    return decodeSessionThumbs(text, urls).map((picture, index) => {
      if (picture === null) return null;
      const name = `${run}-restored-${index}`;
      writeFileSync(this.#pathOf(name), picture);
      return name;
    });
  }

  /** Stores what is held, and deletes the files: those of closed tabs are among them. */
  async end(): Promise<void> {
    await this.save();
    rmSync(this.#directory, { recursive: true, force: true });
  }

  #setPause(text: string): void {
    this.#pauseMs = Math.max(SHORTEST_PAUSE_MS, text.length / CHARACTERS_PER_MS);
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
