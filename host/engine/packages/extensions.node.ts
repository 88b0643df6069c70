import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { readZip } from "../../../src/platform/zip-archive.node.ts";
import { debugPrint, errorText } from "../../../src/toolkit/error-reporter.ts";
import { JobLimit } from "../../../src/toolkit/job-limit.ts";
import type { Browser } from "../chromium/browser.node.ts";
import type { Storages } from "../storages.node.ts";

interface Loaded {
  readonly id: string;
  /** What the folder held when Chromium read it. */
  readonly state: string;
}

/** In an extension's folder: the checksum of the archive from which it was unpacked. */
const MARK = ".archive-sha256";

/**
 * Keeps Chromium's extensions as they lie in one folder, each in a folder of its own.
 *
 * Chromium forgets them when it ends, but not what they have stored. Reloading one closes its pages, so only those are
 * reloaded that have changed. Each storage has a Chromium of its own, and all that run have the same extensions.
 */
export class Extensions {
  readonly #root: string;
  readonly #storages: Storages;
  /** The extensions that each browser has, by their folders. */
  readonly #loaded = new Map<Browser, Map<string, Loaded>>();
  /** Whether the app has already asked for the extensions in the folder. */
  #hasBegun = false;
  readonly #jobs = new JobLimit(1);

  constructor(root: string, storages: Storages) {
    this.#root = root;
    this.#storages = storages;
  }

  async areSupported(): Promise<boolean> {
    const { session } = await this.#storages.main.browser();
    return session.send("Extensions.getExtensions").then(
      () => true,
      () => false,
    );
  }

  /**
   * Loads the extensions into a new browser that takes the place of a crashed one. The very first browser waits for the
   * app, which may have to take withdrawn extensions out of the folder before any of them runs.
   */
  async loadAgain(): Promise<void> {
    if (this.#hasBegun) await this.scan();
  }

  /** Gives another storage's browser the extensions that the main one has. */
  join(browser: Browser): Promise<void> {
    return this.#inTurn(async (main) => {
      const loaded = this.#loadedIn(browser);
      for (const [folder, { state }] of this.#loadedIn(main)) await this.#load(browser, loaded, folder, state);
    });
  }

  /** Brings Chromium in line with the folder; answers all extensions that are there as JSON. */
  scan(): Promise<string> {
    return this.#inTurn(async (main) => {
      const folders = await this.#folders();
      for (const [browser, loaded] of this.#loaded) {
        for (const [folder, { id }] of loaded) {
          if (!folders.includes(folder)) await this.#unload(browser, folder, id);
        }
      }
      for (const folder of folders) await this.#loadEverywhere(folder);
      return this.#describe(main, folders);
    });
  }

  /** Unpacks an extension into a folder of that name. Answers a list with this one as JSON. */
  install(key: string, archive: Uint8Array): Promise<string> {
    return this.#inTurn(async (main) => {
      const folder = this.#folderOf(key);
      const mark = createHash("sha256").update(archive).digest("hex");
      if ((await readFile(path.join(folder, MARK), "utf8").catch(() => "")) !== mark) {
        await unpack(archive, `${folder}.new`);
        await writeFile(path.join(`${folder}.new`, MARK), mark);
        await rm(folder, { recursive: true, force: true });
        await rename(`${folder}.new`, folder);
      }
      await this.#loadEverywhere(folder);
      return this.#describe(main, [folder]);
    });
  }

  remove(key: string): Promise<void> {
    return this.#inTurn(async () => {
      const folder = this.#folderOf(key);
      for (const [browser, loaded] of this.#loaded) {
        const id = loaded.get(folder)?.id;
        if (id) await this.#unload(browser, folder, id);
      }
      await rm(folder, { recursive: true, force: true });
    });
  }

  /** Forgets all that an extension has stored, whether it is still there or not. */
  async clearStorage(id: string): Promise<boolean> {
    if (!/^[a-p]{32}$/.test(id)) return false;
    for (const storage of await this.#storages.all()) {
      const profile = this.#storages.folderOf(storage);
      // Its browser may have to start for this, and `join` then needs a turn of its own.
      await this.#storages.home(storage).use((browser) => this.#inTurn(() => this.#clear(browser, profile, id)));
    }
    return true;
  }

  async #clear(browser: Browser, profile: string, id: string): Promise<void> {
    const loaded = this.#loadedIn(browser);
    const [folder, { state }] = [...loaded].find(([, one]) => one.id === id) ?? ["", { state: "" }];
    if (folder) await this.#unload(browser, folder, id);
    // With an extension goes all that it has stored, but Chromium doesn't say when that is done.
    await browser.withPage((session) =>
      session.send("Storage.clearDataForOrigin", { origin: `chrome-extension://${id}`, storageTypes: "all" }),
    );
    // Nobody has these files open, and no command of Chromium's reaches them.
    for (const name of ["Local Extension Settings", "Sync Extension Settings"]) {
      await rm(path.join(profile, "Default", name, id), { recursive: true, force: true });
    }
    if (folder) await this.#load(browser, loaded, folder, state);
  }

  async #loadEverywhere(folder: string): Promise<void> {
    this.#hasBegun = true;
    const state = await stateOf(folder);
    for (const [browser, loaded] of this.#loaded) await this.#load(browser, loaded, folder, state);
  }

  async #load(browser: Browser, loaded: Map<string, Loaded>, folder: string, state: string): Promise<void> {
    if (loaded.get(folder)?.state === state) return;
    try {
      const manifest = JSON.parse(await readFile(path.join(folder, "manifest.json"), "utf8")) as {
        incognito?: unknown;
      };
      const { id } = await browser.session.send("Extensions.loadUnpacked", {
        path: folder,
        // Other extensions would share data between ordinary and incognito pages.
        enableInIncognito: manifest.incognito === "split",
      });
      loaded.set(folder, { id, state });
    } catch (error) {
      loaded.delete(folder);
      debugPrint(`extension ${path.basename(folder)} not loaded: ${errorText(error)}`);
    }
  }

  async #unload(browser: Browser, folder: string, id: string): Promise<void> {
    this.#loadedIn(browser).delete(folder);
    await browser.session.send("Extensions.uninstall", { id }).catch((error: unknown) => {
      // A browser that has ended in the meantime has no extensions any more.
      if (!browser.session.ended) throw error;
    });
  }

  #describe(browser: Browser, folders: readonly string[]): string {
    const described = folders.flatMap((folder) => {
      const id = this.#loadedIn(browser).get(folder)?.id;
      return id ? [{ id, dir: folder, retired: false }] : [];
    });
    return JSON.stringify(described);
  }

  /** The folders of all extensions, without hidden ones and those that are being unpacked. */
  async #folders(): Promise<string[]> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch(() => []);
    const folders = entries.filter((entry) => entry.isDirectory() && !/^\.|\.new$/.test(entry.name));
    return folders.map(({ name }) => path.join(this.#root, name)).sort();
  }

  #folderOf(key: string): string {
    if (!/^[a-z0-9-]+$/.test(key)) throw new Error(`no name for an extension: ${key}`);
    return path.join(this.#root, key);
  }

  #loadedIn(browser: Browser): Map<string, Loaded> {
    let loaded = this.#loaded.get(browser);
    if (!loaded) {
      loaded = new Map();
      this.#loaded.set(browser, loaded);
      browser.session.onEnd(() => this.#loaded.delete(browser));
    }
    return loaded;
  }

  /** `work` gets the browser that always runs. */
  #inTurn<T>(work: (main: Browser) => Promise<T>): Promise<T> {
    return this.#jobs.run(async () => {
      const main = await this.#storages.main.browser();
      this.#loadedIn(main);
      return work(main);
    });
  }
}

async function unpack(archive: Uint8Array, folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  for (const [name, file] of readZip(archive)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true });
    await writeFile(path.join(folder, name), file.read());
  }
}

/** Another text for each state of a folder. The app's own marks in it, which are hidden, don't count. */
async function stateOf(folder: string): Promise<string> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  const states = names
    .filter((name) => !name.startsWith("."))
    .sort()
    .map(async (name) => {
      const { size, mtimeMs } = await stat(path.join(folder, name));
      return `${name} ${size} ${mtimeMs}`;
    });
  return (await Promise.all(states)).join("\n");
}
