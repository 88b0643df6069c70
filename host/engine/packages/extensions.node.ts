import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { readZip } from "../../../src/platform/zip-archive.node.ts";
import { debugPrint, errorText } from "../../../src/toolkit/error-reporter.ts";
import type { Browser } from "../chromium/browser.node.ts";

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
 * reloaded that have changed.
 */
export class Extensions {
  readonly #root: string;
  readonly #profile: string;
  readonly #browser: () => Promise<Browser>;
  /** The extensions that this browser has, by their folders. */
  readonly #loaded = new Map<string, Loaded>();
  #loadedInto: Browser | null = null;
  #turn: Promise<unknown> = Promise.resolve();

  /** `profile` is the folder in which Chromium keeps what extensions store. */
  constructor(root: string, profile: string, browser: () => Promise<Browser>) {
    this.#root = root;
    this.#profile = profile;
    this.#browser = browser;
  }

  async areSupported(): Promise<boolean> {
    const { session } = await this.#browser();
    return session.send("Extensions.getExtensions").then(
      () => true,
      () => false,
    );
  }

  /**
   * For a new browser in the place of one that has crashed. The first one waits for the app, which may have to take
   * withdrawn extensions out of the folder before any of them runs.
   */
  async loadAgain(): Promise<void> {
    if (this.#loadedInto) await this.scan();
  }

  /** Brings Chromium in line with the folder; answers all extensions that are there as JSON. */
  scan(): Promise<string> {
    return this.#inTurn(async (browser) => {
      const folders = await this.#folders();
      for (const [folder, { id }] of this.#loaded) {
        if (!folders.includes(folder)) await this.#unload(browser, folder, id);
      }
      for (const folder of folders) await this.#load(browser, folder);
      return this.#describe(folders);
    });
  }

  /** Unpacks an extension into a folder of that name. Answers a list with this one as JSON. */
  install(key: string, archive: Uint8Array): Promise<string> {
    return this.#inTurn(async (browser) => {
      const folder = this.#folderOf(key);
      const mark = createHash("sha256").update(archive).digest("hex");
      if ((await readFile(path.join(folder, MARK), "utf8").catch(() => "")) !== mark) {
        await unpack(archive, `${folder}.new`);
        await writeFile(path.join(`${folder}.new`, MARK), mark);
        await rm(folder, { recursive: true, force: true });
        await rename(`${folder}.new`, folder);
      }
      await this.#load(browser, folder);
      return this.#describe([folder]);
    });
  }

  remove(key: string): Promise<void> {
    return this.#inTurn(async (browser) => {
      const folder = this.#folderOf(key);
      const loaded = this.#loaded.get(folder);
      if (loaded) await this.#unload(browser, folder, loaded.id);
      await rm(folder, { recursive: true, force: true });
    });
  }

  /** Forgets all that an extension has stored, whether it is still there or not. */
  clearStorage(id: string): Promise<boolean> {
    return this.#inTurn(async (browser) => {
      if (!/^[a-p]{32}$/.test(id)) return false;
      const folder = [...this.#loaded.keys()].find((key) => this.#loaded.get(key)!.id === id);
      if (folder) await this.#unload(browser, folder, id);
      // With an extension goes all that it has stored, but Chromium doesn't say when that is done.
      await browser.withPage((session) =>
        session.send("Storage.clearDataForOrigin", { origin: `chrome-extension://${id}`, storageTypes: "all" }),
      );
      // Nobody has these files open, and no command of Chromium's reaches them.
      for (const name of ["Local Extension Settings", "Sync Extension Settings"]) {
        await rm(path.join(this.#profile, "Default", name, id), { recursive: true, force: true });
      }
      if (folder) await this.#load(browser, folder);
      return true;
    });
  }

  async #load(browser: Browser, folder: string): Promise<void> {
    const state = await stateOf(folder);
    if (this.#loaded.get(folder)?.state === state) return;
    try {
      const manifest = JSON.parse(await readFile(path.join(folder, "manifest.json"), "utf8")) as {
        incognito?: unknown;
      };
      const { id } = await browser.session.send("Extensions.loadUnpacked", {
        path: folder,
        // Others share their data with their ordinary pages.
        enableInIncognito: manifest.incognito === "split",
      });
      this.#loaded.set(folder, { id, state });
    } catch (error) {
      this.#loaded.delete(folder);
      debugPrint(`extension ${path.basename(folder)} not loaded: ${errorText(error)}`);
    }
  }

  async #unload(browser: Browser, folder: string, id: string): Promise<void> {
    this.#loaded.delete(folder);
    await browser.session.send("Extensions.uninstall", { id });
  }

  #describe(folders: readonly string[]): string {
    const loaded = folders.flatMap((folder) => {
      const id = this.#loaded.get(folder)?.id;
      return id ? [{ id, dir: folder, retired: false }] : [];
    });
    return JSON.stringify(loaded);
  }

  /** What is being unpacked or hidden isn't meant. */
  async #folders(): Promise<string[]> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch(() => []);
    const folders = entries.filter((entry) => entry.isDirectory() && !/^\.|\.new$/.test(entry.name));
    return folders.map(({ name }) => path.join(this.#root, name)).sort();
  }

  #folderOf(key: string): string {
    if (!/^[a-z0-9-]+$/.test(key)) throw new Error(`no name for an extension: ${key}`);
    return path.join(this.#root, key);
  }

  #inTurn<T>(work: (browser: Browser) => Promise<T>): Promise<T> {
    const result = this.#turn.then(async () => {
      const browser = await this.#browser();
      if (browser !== this.#loadedInto) this.#loaded.clear();
      this.#loadedInto = browser;
      return work(browser);
    });
    this.#turn = result.catch(() => {});
    return result;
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
