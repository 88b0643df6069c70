import { existsSync } from "node:fs";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Protocol } from "devtools-protocol";
import type { RegionSpec } from "../../src/platform/engine/regions.ts";
import { debugPrint, errorText } from "../../src/toolkit/error-reporter.ts";
import type { Browser } from "./chromium/browser.node.ts";
import { BrowserHome } from "./chromium/browser-home.node.ts";
import { lastRegion } from "./identity/last-region.node.ts";

/**
 * The ending of a file that marks the storage beside it for removal: a download may still need the storage, and the
 * host may end before the download does.
 */
const LEAVING = ".leaving";
const STORAGE = /^[0-9a-f]{32,}$/;

type StartBrowser = (storage: string, folder: string, region: RegionSpec | null) => Promise<Browser>;

/**
 * Where pages keep what sites store.
 *
 * "" is the ordinary storage and "incognito" that of incognito tabs; both are with the Chromium that always runs. Every
 * other one belongs to an identity of the person's, has a folder of its own, and a Chromium only while it is needed.
 */
export class Storages {
  readonly main: BrowserHome;
  readonly #profile: string;
  readonly #root: string;
  readonly #start: StartBrowser;
  readonly #others = new Map<string, BrowserHome>();
  readonly #regions = new Map<string, RegionSpec | null>();

  /** `profile` is the folder of the ordinary storage; the others are in one beside it. */
  constructor(profile: string, start: StartBrowser) {
    this.#profile = profile;
    this.#root = `${profile}-identities`;
    this.#start = start;
    this.main = new BrowserHome(() => start("", profile, lastRegion(profile)));
    this.main.keep(new Promise(() => {}));
  }

  /** The Chromium that has this storage. */
  home(storage: string): BrowserHome {
    if (storage === "" || storage === "incognito") return this.main;
    let home = this.#others.get(storage);
    if (!home) {
      const folder = this.#folderOf(storage);
      home = new BrowserHome(() => this.#start(storage, folder, this.#regions.get(storage) ?? null));
      this.#others.set(storage, home);
    }
    return home;
  }

  /**
   * Sets the region in which an identity's device seems to be. The storage's Chromium takes it over with its next
   * start.
   */
  place(storage: string, region: RegionSpec | null): void {
    this.#regions.set(storage, region);
  }

  /** All storages that are on the disk, the ordinary one first. */
  async all(): Promise<string[]> {
    return ["", ...(await this.#names()).filter((name) => STORAGE.test(name))];
  }

  /** All cookies; none of a storage that has been removed. */
  async cookies(storage: string): Promise<Protocol.Network.Cookie[]> {
    const home = this.home(storage);
    const folder = home === this.main ? null : this.#folderOf(storage);
    if (folder && (!existsSync(folder) || existsSync(folder + LEAVING))) return [];
    return home.use((browser) => browser.cookies(storage === "incognito"));
  }

  /** Deletes what an identity has stored, once its last download has ended. */
  async remove(storage: string): Promise<void> {
    const folder = this.#folderOf(storage);
    if (!this.#others.has(storage) && !existsSync(folder)) return;
    await mkdir(this.#root, { recursive: true });
    // On a full disk there is no mark: then this run has to remove the storage.
    await writeFile(folder + LEAVING, "").catch(() => {});
    await this.home(storage).afterLast(() => removeFolder(folder));
  }

  /**
   * Removes the storages that the last run of the host had no time for. To be called before the first Chromium starts.
   */
  async finishRemovals(): Promise<void> {
    for (const name of await this.#names()) {
      const storage = name.slice(0, -LEAVING.length);
      if (!name.endsWith(LEAVING) || !STORAGE.test(storage)) continue;
      await removeFolder(this.#folderOf(storage)).catch((error: unknown) => {
        debugPrint(`an identity's data not removed: ${errorText(error)}`);
      });
    }
  }

  async stop(): Promise<void> {
    await Promise.all([this.main, ...this.#others.values()].map((home) => home.stop()));
  }

  /** The folder in which Chromium keeps this storage. */
  folderOf(storage: string): string {
    return this.home(storage) === this.main ? this.#profile : this.#folderOf(storage);
  }

  async #names(): Promise<string[]> {
    return readdir(this.#root).catch(() => []);
  }

  #folderOf(storage: string): string {
    if (!STORAGE.test(storage)) throw new Error(`no name of a storage: ${storage}`);
    return path.join(this.#root, storage);
  }
}

async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await rm(folder + LEAVING, { force: true });
}
