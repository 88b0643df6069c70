/*
 * Keeps begun downloads in a map by id, each with its live Chromium download or with nothing but
 * its files, until they are taken or dropped. Progress comes from Chromium while it loads, and
 * afterwards from the sizes of the files in the folder. Taking or dropping one therefore stops it
 * first, and removes its entry and files last.
 */
import { chmod, rename, stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { BegunDownload, BegunDownloads, BegunProgress } from "../../../src/platform/engine/begun-downloads.ts";
import { isInside } from "../../../src/platform/is-inside.node.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import type { ChromiumDownload } from "./chromium-download.node.ts";
import type { DownloadFolder } from "./download-folder.node.ts";
import type { UnfinishedDownload } from "./unfinished-download.ts";

const REPORT_MS = 250;

interface Kept {
  readonly download: UnfinishedDownload;
  /** Null when only its files are left, of this run of the host or of an earlier one. */
  readonly chromium: ChromiumDownload | null;
}

/** What was begun for the app's own downloads, until they take it. */
export class KeptDownloads implements Omit<BegunDownloads, "keep" | "list"> {
  readonly #folder: DownloadFolder;
  readonly #kept = new Map<string, Kept>();

  constructor(folder: DownloadFolder) {
    this.#folder = folder;
  }

  async add(download: UnfinishedDownload, chromium: ChromiumDownload | null): Promise<BegunDownload> {
    const kept = { ...download, isKept: true };
    this.#kept.set(download.id, { download: kept, chromium });
    // An incognito download lives only in the map: no record of it is written.
    if (download.storage !== "incognito") await this.#folder.remember(kept);
    return begun(kept, chromium);
  }

  /** Those of which there is something. */
  async all(): Promise<BegunDownload[]> {
    const found = await Promise.all(
      [...this.#kept.values()].map(async ({ download, chromium }) => {
        // The entry can't be missing: #progress looks it up before its first await, in the same
        // turn in which the map was read.
        const { received, end } = (await this.#progress(download.id))!;
        // One that has ended without a byte is left out, while one that still loads counts even at
        // 0 bytes.
        return received > 0 || end === null ? begun(download, chromium) : null;
      }),
    );
    return found.filter((one) => one !== null);
  }

  async follow(id: string): Promise<BegunProgress | null> {
    const chromium = this.#kept.get(id)?.chromium;
    await chromium?.secure();
    // Answers at the end of the download or after 250 ms, whichever comes first. The timer doesn't
    // keep the process alive.
    if (chromium) await Promise.race([chromium.ended, sleep(REPORT_MS, null, { ref: false })]);
    return this.#progress(id);
  }

  async stop(id: string): Promise<void> {
    const chromium = this.#kept.get(id)?.chromium;
    if (chromium && !chromium.hasEnded) await chromium.leave();
  }

  async take(id: string, file: string): Promise<boolean> {
    // The path is resolved first, so that ".." can't lead out of the folder unnoticed.
    if (!isInside(this.#folder.root, path.resolve(file)))
      throw new PlatformCallError("denied", "no place for downloads");
    await this.stop(id);
    // Null for an unknown id as well as for a download that still runs; neither has a file to
    // move.
    const end = (await this.#progress(id))?.end;
    if (!end) return false;
    const found = this.#folder.path(id, end === "whole" ? "" : ".part");
    try {
      // Whatever it is, nobody runs it by a mere click.
      await chmod(found, 0o600);
      // True tells only that a file was moved: it may be a part. After any error but ENOENT the
      // entry stays, and the call can be repeated.
      await rename(found, file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      await this.drop(id);
      return false;
    }
    await this.drop(id);
    return true;
  }

  async drop(id: string): Promise<void> {
    if (!this.#kept.has(id)) return;
    // Needs the entry, so it comes before the delete.
    await this.stop(id);
    this.#kept.delete(id);
    await this.#folder.drop(id);
  }

  /** Ends what incognito tabs have begun, while their storage is still there. */
  async stopIncognito(): Promise<void> {
    await Promise.all(this.#incognito().map((id) => this.stop(id)));
  }

  async dropIncognito(): Promise<void> {
    await Promise.all(this.#incognito().map((id) => this.drop(id)));
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#kept.keys()].map((id) => this.stop(id)));
  }

  #incognito(): string[] {
    return [...this.#kept.values()]
      .filter(({ download }) => download.storage === "incognito")
      .map(({ download }) => download.id);
  }

  async #progress(id: string): Promise<BegunProgress | null> {
    const kept = this.#kept.get(id);
    if (!kept) return null;
    const { chromium, download } = kept;
    const { validator } = download;
    // A length of 0 counts as unknown, too.
    const total = chromium?.length || null;
    if (chromium && !chromium.hasEnded) return { received: chromium.received, total, end: null, validator };
    // The name without ".part" is tried first: if it exists, its size is both what was received
    // and the total. Otherwise the part counts, with 0 bytes if there is none.
    const whole = await sizeOf(this.#folder.path(id, ""));
    if (whole !== null) return { received: whole, total: whole, end: "whole", validator };
    return { received: (await sizeOf(this.#folder.path(id, ".part"))) ?? 0, total, end: "part", validator };
  }
}

function begun(download: UnfinishedDownload, chromium: ChromiumDownload | null): BegunDownload {
  const { id, url, fileName, contentType, headers, wifiOnly, isRepeatable, validator, storage, page = null } = download;
  // With a live Chromium download, a repeatable address isn't enough: without a validator this is
  // false. With only files left, it is true even then.
  const canWait = isRepeatable && (validator !== null || !chromium);
  return { id, url, fileName, contentType, headers, wifiOnly, canWait, storage, page };
}

/**
 * Null for any failure of stat, not just for a missing file.
 */
async function sizeOf(file: string): Promise<number | null> {
  return stat(file).then(
    ({ size }) => size,
    () => null,
  );
}
