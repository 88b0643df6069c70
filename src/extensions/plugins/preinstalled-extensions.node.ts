import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { membersOf } from "../../formats/json.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { PluginBrand } from "../packages/plugin-brand.ts";
import { PluginRejected } from "../packages/plugin-rejected.ts";
import { BrandPluginVerifier } from "./brand-plugin-verifier.node.ts";
import type { ExtensionRoots } from "./extension-roots.node.ts";
import {
  installPackage,
  isInstalled,
  type PackageIndex,
  type PackageInstallResult,
  releaseExtension,
} from "./install-package.node.ts";
import { forgetRetirement, retireDirectories, retireStorage } from "./retirement.node.ts";
import { kindOf, readJsonOrNull, writeWhole } from "./small-files.node.ts";
import { applyStagedUpdates, deleteStagedPair } from "./staged-updates.node.ts";

/**
 * Brings the page engine's extensions in line with the packages that ship with the app, the updates that have been
 * fetched, and the brand's list of withdrawn ones. It runs before the engine looks at them.
 */
export class PreinstalledExtensions {
  readonly roots: ExtensionRoots;
  readonly verifier: BrandPluginVerifier;
  readonly #retiredIds: readonly string[];
  #trustedIds: ReadonlySet<string> = new Set();

  constructor(roots: ExtensionRoots, brand: PluginBrand) {
    this.roots = roots;
    this.verifier = new BrandPluginVerifier(brand);
    this.#retiredIds = brand.retiredIds;
  }

  /** The brand's own plugins, as the last `sync` has found them. */
  get trustedIds(): ReadonlySet<string> {
    return this.#trustedIds;
  }

  /** Doesn't fail: what can't be done today is said in the log and tried again at the next start. */
  sync(): void {
    this.#trustedIds = new Set();
    try {
      this.#sync();
    } catch (error) {
      debugPrint(`preinstalled extensions: ${errorText(error)}`);
    }
  }

  async retireStorage(clear: (id: string) => Promise<boolean>): Promise<void> {
    const keptIds = idsOf(readIndex(this.roots.index));
    await retireStorage(this.roots, { retiredIds: this.#retiredIds, keptIds }, clear);
  }

  #sync(): void {
    const { roots } = this;
    mkdirSync(roots.plugins, { recursive: true });
    const known = readIndex(roots.index);
    const seen = new Map<string, PackageInstallResult>();
    const updates = applyStagedUpdates(roots, known, this.verifier);
    let hasFailed = updates.hasFailed;
    for (const name of readdirSync(roots.preinstalled)) {
      if (!name.endsWith(".crx")) continue;
      const result = this.#installShippedPackage(path.join(roots.preinstalled, name), known);
      if (result) seen.set(result.sha256, result);
      else hasFailed = true;
    }
    for (const update of updates.applied) {
      if (isInstalled(roots, update)) seen.set(update.sha256, update);
      // What the app brings along, or what was there, is newer.
      else deleteStagedPair(roots.updates, update.id);
    }
    const trusted = [...seen.values()].filter((result) => result.trusted && isInstalled(roots, result));
    this.#trustedIds = new Set(trusted.map(({ id }) => id));

    const keptIds = idsOf(seen);
    forgetRetirement(roots, keptIds);
    retireDirectories(roots, { retiredIds: this.#retiredIds, keptIds, isAllowed: !hasFailed });
    if (hasFailed) {
      debugPrint(
        "preinstalled extensions: a bundled crx failed to install; keeping bundled marks as they are this run",
      );
    } else this.#releaseAllBut(keptIds);
    const missed = hasFailed ? [...known].filter(([, { id }]) => !keptIds.has(id)) : [];
    writeIndex(roots.index, new Map([...missed, ...seen]));
  }

  /** Null when it can't be installed. Without a valid ticket it becomes an extension like any other. */
  #installShippedPackage(file: string, known: PackageIndex): PackageInstallResult | null {
    try {
      const crx = readFileSync(file);
      return installPackage(crx, { roots: this.roots, known, trustedId: this.#vouchedId(file, crx) });
    } catch (error) {
      debugPrint(`preinstalled extensions: ${file}: ${errorText(error)}`);
      return null;
    }
  }

  #vouchedId(file: string, crx: Uint8Array): string | null {
    const ticket = file.replace(/\.crx$/, ".ticket.json");
    if (kindOf(ticket) === null) return null;
    try {
      return this.verifier.verify(crx, readFileSync(ticket)).crxId;
    } catch (error) {
      if (!(error instanceof PluginRejected)) throw error;
      debugPrint(`preinstalled extensions: ${file}: brand ticket rejected: ${errorText(error)}`);
      return null;
    }
  }

  #releaseAllBut(keptIds: ReadonlySet<string>): void {
    for (const entry of readdirSync(this.roots.plugins, { withFileTypes: true })) {
      if (!entry.isDirectory() || keptIds.has(entry.name)) continue;
      const folder = this.roots.folderOf(entry.name);
      try {
        // Half unpacked when the app ended, and its package hasn't come again.
        if (entry.name.endsWith(".new")) rmSync(folder, { recursive: true });
        else releaseExtension(folder);
      } catch (error) {
        debugPrint(`preinstalled extensions: release ${folder}: ${errorText(error)}`);
      }
    }
  }
}

function idsOf(index: PackageIndex): ReadonlySet<string> {
  return new Set([...index.values()].map(({ id }) => id));
}

function readIndex(file: string): PackageIndex {
  const entries = Object.entries(membersOf(readJsonOrNull(file)) ?? {});
  return new Map(
    entries.flatMap(([sha256, value]) => {
      // Older versions of the app have written the bare id.
      const { id, trusted } = typeof value === "string" ? { id: value } : (membersOf(value) ?? {});
      return typeof id === "string" ? [[sha256, { id, trusted: trusted === true }] as const] : [];
    }),
  );
}

function writeIndex(file: string, index: PackageIndex): void {
  const entries = [...index].map(([sha256, { id, trusted }]) => [sha256, { id, trusted }]);
  try {
    writeWhole(file, JSON.stringify(Object.fromEntries(entries)));
  } catch (error) {
    debugPrint(`preinstalled extensions: index: ${errorText(error)}`);
  }
}
