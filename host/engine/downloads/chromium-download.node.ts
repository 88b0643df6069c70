import { statSync } from "node:fs";
import { link, rename, rm, stat, statfs, writeFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "../chromium/browser.node.ts";
import type { CdpEvent } from "../chromium/cdp-connection.node.ts";
import type { DownloadFolder } from "./download-folder.node.ts";

const PATIENCE_MS = 3000;
const FIRST_BYTES_MS = 50;
/** Files can be endless, and come before anybody has agreed: so much stays free for what the app and others save. */
const SPARED_BYTES = 512 * 1024 * 1024;
/** Small files may still come when there is less. */
const SMALL_BYTES = 32 * 1024 * 1024;

/**
 * A file that Chromium loads for a page, also one that no second request would give.
 *
 * When the connection breaks, Chromium asks again by itself, and takes whatever comes for the file: another version of
 * its rest, or a page that asks to sign in. The host goes on with more care, so the transfer ends there.
 *
 * Meanwhile these of its files lie in the `DownloadFolder`:
 *
 * | when                                | `ID.crdownload`     | `ID.part`           | `ID`                                |
 * | ----------------------------------- | ------------------- | ------------------- | ----------------------------------- |
 * | it begins                           | empty for a moment  |                     |                                     |
 * | it loads                            | what has come       |                     |                                     |
 * | … after `secure`                    | what has come       | the same file       |                                     |
 * | … after `setApart`                  | an empty file       | what has come       |                                     |
 * | … and Chromium asks again           | the second answer   | what came at first  | or here, when that has ended        |
 * | it is whole                         | maybe an empty file | maybe the same file | the file; for a moment an empty one |
 * | it has broken off or was left       |                     | what has come       |                                     |
 * | … and is of no use without the rest |                     |                     |                                     |
 *
 * Chromium deletes its own files when the transfer breaks off, when it is told to end it, and when the host has been
 * killed. When it is killed itself, the host does that.
 */
export class ChromiumDownload {
  readonly id: string;
  /** True when the whole file is there; else its part has what came. */
  readonly ended: Promise<boolean>;
  readonly #browser: Browser;
  readonly #contextId: string | null;
  readonly #folder: DownloadFolder;
  readonly #end = Promise.withResolvers<boolean>();
  readonly #begin = Promise.withResolvers<void>();
  #parting: Promise<void> | null = null;
  #length = 0;
  #received = 0;
  #hasEnded = false;
  #isApart = false;
  #hasBegunAnew = false;
  #isPartUseful = true;

  /** `contextId` names the storage that the page uses, null for the ordinary one. */
  constructor(browser: Browser, id: string, contextId: string | null, folder: DownloadFolder) {
    this.id = id;
    this.#browser = browser;
    this.#contextId = contextId;
    this.#folder = folder;
    const stopListening = browser.session.onEnd(() => {
      this.#begin.resolve();
      this.#end.resolve(false);
    });
    this.ended = this.#end.promise.then(async (isWhole) => {
      stopListening();
      await this.#parting;
      if (isWhole) await folder.settleWhole(id);
      else await this.#keepPart();
      this.#hasEnded = true;
      return isWhole;
    });
  }

  /** Settles when the length is known, if the server tells it. */
  get begun(): Promise<void> {
    return this.#begin.promise;
  }

  /** 0 when nobody knows. */
  get length(): number {
    return this.#length;
  }

  get received(): number {
    return this.#received;
  }

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  /** For whoever hears Chromium. */
  progress({ state, receivedBytes, totalBytes }: CdpEvent<"Browser.downloadProgress">): void {
    this.#begin.resolve();
    if (state === "canceled") return void this.#end.resolve(false);
    if (receivedBytes < this.#received && !this.#hasBegunAnew) {
      this.#hasBegunAnew = true;
      // It may have done so just before the part was set apart, which then holds the second answer.
      const part = statSync(this.#folder.path(this.id, ".part"), { throwIfNoEntry: false });
      void this.leave(this.#isApart && part !== undefined && part.size >= this.#received);
    }
    if (!this.#hasBegunAnew) {
      this.#length = totalBytes;
      this.#received = receivedBytes;
    }
    if (state === "completed") this.#end.resolve(!this.#hasBegunAnew);
    else if (receivedBytes > SMALL_BYTES) this.#spareDisk().catch(() => {});
  }

  async #spareDisk(): Promise<void> {
    const { bavail, bsize } = await statfs(this.#folder.arriving);
    if (bavail * bsize < SPARED_BYTES && !this.#hasEnded) await this.leave();
  }

  /** Gives what has come a second name, which Chromium doesn't delete. False when there is nothing yet. */
  async secure(): Promise<boolean> {
    const file = this.#folder.path(this.id, ".crdownload");
    try {
      // The empty file that holds the place at first is another one.
      if ((await stat(file)).size === 0) return false;
      await link(file, this.#folder.path(this.id, ".part"));
      return true;
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === "EEXIST";
    }
  }

  /**
   * Keeps what comes now apart from what Chromium gets when it asks again. To go on, it would open the file anew by its
   * name. An empty file gets that name here: Chromium has to begin from the start then, which `progress` notices.
   */
  setApart(): void {
    this.#parting ??= this.#setApart().catch(() => {});
  }

  async #setApart(): Promise<void> {
    const hasEnded = this.#end.promise.then(() => true);
    while (!(await this.secure()))
      if (await Promise.race([hasEnded, sleep(FIRST_BYTES_MS, false, { ref: false })])) return;
    const empty = this.#folder.path(this.id, ".empty");
    await writeFile(empty, "", { mode: 0o600 });
    await rename(empty, this.#folder.path(this.id, ".crdownload"));
    this.#isApart = true;
  }

  /** Ends the transfer early. What has come goes when it is of no use without the rest. */
  async leave(isPartUseful = true): Promise<boolean> {
    if (this.#hasEnded) return this.ended;
    this.#isPartUseful &&= isPartUseful;
    await this.secure();
    const { session } = this.#browser;
    session
      .send("Browser.cancelDownload", {
        guid: this.id,
        ...(this.#contextId && { browserContextId: this.#contextId }),
      })
      .catch(() => {});
    // Nothing may wait for ever for a browser that hangs.
    setTimeout(() => this.#end.resolve(false), PATIENCE_MS).unref();
    return this.ended;
  }

  async #keepPart(): Promise<void> {
    await this.secure();
    await rm(this.#folder.path(this.id, ".crdownload"), { force: true });
    // A short answer to Chromium's second request may have come to its end.
    await rm(this.#folder.path(this.id, ""), { force: true });
    if (this.#isPartUseful) return;
    await rm(this.#folder.path(this.id, ".part"), { force: true });
    this.#received = 0;
  }
}
