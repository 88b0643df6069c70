import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import type { HttpClient } from "../../platform/http.ts";
import { type Clock, delay } from "../../toolkit/clock.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { ExtensionEngine, InstalledPlugins, PluginCalls, PluginOptions } from "./brand-plugins.ts";
import { ExtensionAdmin } from "./extension-admin.node.ts";
import { ExtensionRoots } from "./extension-roots.node.ts";
import { PluginUpdater } from "./plugin-updater.node.ts";
import { PreinstalledExtensions } from "./preinstalled-extensions.node.ts";
import { kindOf, writeWhole } from "./small-files.node.ts";

/** The files that ship with the app, by their paths. */
export interface ShippedAssets {
  list(): Promise<readonly string[]>;
  read(name: string): Promise<Uint8Array | null>;
}

const MAX_LOOKS = 20;
const LOOK_PAUSE_MS = 1_000;

/** One start of the app for the brand's plugins: install, retire, find the AI search; then look for newer ones. */
export class BrandPlugins implements PluginCalls {
  readonly #preinstalled: PreinstalledExtensions;
  readonly #assets: ShippedAssets;
  readonly #engine: ExtensionEngine;
  readonly #updater: PluginUpdater;
  readonly #clock: Clock;

  constructor(
    { appDirectory, brand }: PluginOptions,
    machine: {
      readonly assets: ShippedAssets;
      readonly engine: ExtensionEngine;
      readonly http: HttpClient;
      readonly clock: Clock;
      readonly signal: AbortSignal;
    },
  ) {
    const { assets, engine, http, clock, signal } = machine;
    this.#assets = assets;
    this.#engine = engine;
    this.#clock = clock;
    this.#preinstalled = new PreinstalledExtensions(new ExtensionRoots(appDirectory), brand);
    this.#updater = new PluginUpdater({
      preinstalled: this.#preinstalled,
      brand,
      http,
      signal,
      now: () => clock.now(),
    });
  }

  async install(): Promise<InstalledPlugins> {
    const preinstalled = this.#preinstalled;
    try {
      await this.#copyPackages();
      preinstalled.sync();
    } catch (error) {
      debugPrint(`brand plugins install failed: ${errorText(error)}`);
    }
    // The page engine loads its extensions only now: this must happen even after a failed installation.
    const admin = new ExtensionAdmin(preinstalled.roots, () => this.#engine.scanExtensions());
    await admin.reload();
    await preinstalled.retireStorage((id) => this.#engine.clearExtensionStorage(id));
    const { trustedIds } = preinstalled;
    if (trustedIds.size === 0 && this.#shipsPlugins()) {
      debugPrint("brand plugins: none trusted (ticket rejected or not in brand pack)");
    }
    return { trustedIds: [...trustedIds].sort(), aiSearchPageUrl: await this.#findAiSearchPage(admin) };
  }

  async fetchUpdates(): Promise<void> {
    if (this.#shipsPlugins()) await this.#updater.check();
  }

  /** Makes the folder of preinstalled packages hold exactly those that ship with the app. */
  async #copyPackages(): Promise<void> {
    const { preinstalled } = this.#preinstalled.roots;
    const names = (await this.#assets.list()).filter((name) => /^plugins\/.*(\.crx|\.ticket\.json)$/.test(name));
    const shipped = new Set(names.map((name) => path.basename(name)));
    mkdirSync(preinstalled, { recursive: true });
    for (const name of readdirSync(preinstalled)) {
      if (!shipped.has(name)) rmSync(path.join(preinstalled, name), { recursive: true });
    }
    for (const name of names) {
      const file = path.join(preinstalled, path.basename(name));
      const bytes = await this.#assets.read(name);
      if (!bytes) throw new Error(`${name} can't be read`);
      // A full disk is no reason to lose what is there.
      if (kindOf(file) !== "file" || !readFileSync(file).equals(bytes)) writeWhole(file, bytes);
    }
  }

  #shipsPlugins(): boolean {
    const { preinstalled } = this.#preinstalled.roots;
    return kindOf(preinstalled) === "directory" && readdirSync(preinstalled).length > 0;
  }

  /** Looks again while the engine is still loading trusted plugins: one of those may have the page. */
  async #findAiSearchPage(admin: ExtensionAdmin): Promise<string | null> {
    const { trustedIds } = this.#preinstalled;
    for (let looks = 1; ; looks++) {
      const { runningIds } = admin;
      const page = admin.findAiSearchPage(trustedIds.intersection(runningIds));
      if (page || trustedIds.isSubsetOf(runningIds) || looks === MAX_LOOKS) return page?.url ?? null;
      await delay(this.#clock, LOOK_PAUSE_MS);
      await admin.reload();
    }
  }
}
