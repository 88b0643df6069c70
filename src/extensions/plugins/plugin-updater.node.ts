import { mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { decodeUtf8 } from "../../formats/utf8.ts";
import { type HttpClient, headerOf } from "../../platform/http.ts";
import { hasCode, PlatformCallError } from "../../platform/platform-call-error.ts";
import { debugPrint, errorText } from "../../toolkit/error-reporter.ts";
import type { PluginBrand } from "../packages/plugin-brand.ts";
import { sha256Of } from "../packages/plugin-verifier.node.ts";
import {
  comparePluginVersions,
  newerPluginVersion,
  type PluginVersion,
  parsePluginVersion,
} from "../packages/plugin-version.ts";
import { installedVersion } from "./install-package.node.ts";
import type { PreinstalledExtensions } from "./preinstalled-extensions.node.ts";
import { kindOf, readJsonOrNull, writeWhole } from "./small-files.node.ts";
import {
  deleteStagedPair,
  MAX_PACKAGE_BYTES,
  MAX_TICKET_BYTES,
  pairNames,
  readStagedPair,
} from "./staged-updates.node.ts";
import { type PluginUpdateEntry, parseUpdateManifest } from "./update-manifest.ts";

/** "transient" may go better at the next start; what is "rejected" is only asked for again a day later. */
type Outcome = "ready" | "skipped" | "rejected" | "transient";

interface Limits {
  readonly bytes: number;
  readonly ms: number;
}

const limits = {
  manifest: { bytes: 256 * 1024, ms: 15_000 },
  ticket: { bytes: MAX_TICKET_BYTES, ms: 15_000 },
  package: { bytes: MAX_PACKAGE_BYTES, ms: 300_000 },
} as const;
const DAY_MS = 86_400_000;

export class HttpStatusError extends Error {
  override readonly name = "HttpStatusError";
  readonly status: number;

  constructor(status: number, address: string) {
    super(`status ${status}: ${address}`);
    this.status = status;
  }
}

export class ResponseTooLargeError extends Error {
  override readonly name = "ResponseTooLargeError";

  constructor(limit: number, address: string) {
    super(`too large (> ${limit} bytes): ${address}`);
  }
}

/** Fetches newer versions of the brand's plugins, once a day. The next start of the app installs them. */
export class PluginUpdater {
  readonly #preinstalled: PreinstalledExtensions;
  readonly #brand: PluginBrand;
  readonly #http: HttpClient;
  readonly #now: () => number;
  readonly #signal: AbortSignal;

  /** `signal` breaks a download off. */
  constructor(options: {
    preinstalled: PreinstalledExtensions;
    brand: PluginBrand;
    http: HttpClient;
    signal: AbortSignal;
    now?: () => number;
  }) {
    this.#preinstalled = options.preinstalled;
    this.#brand = options.brand;
    this.#http = options.http;
    this.#signal = options.signal;
    this.#now = options.now ?? Date.now;
  }

  /** Doesn't fail: without the mark of a finished check, the next start tries again. */
  async check(): Promise<void> {
    const { pluginIds, anchors, updateUrl } = this.#brand;
    if (updateUrl === null || anchors.length === 0 || pluginIds.length === 0) return;
    const { updatesChecked } = this.#preinstalled.roots;
    const now = this.#now();
    const sinceLast = now - checkedAt(updatesChecked);
    if (sinceLast >= 0 && sinceLast < DAY_MS) return;
    try {
      if (await this.#checkNow(updateUrl)) writeWhole(updatesChecked, JSON.stringify({ checked_at: now }));
    } catch (error) {
      debugPrint(`plugin updates: ${errorText(error)}`);
    }
  }

  /** Whether there is nothing that the next start could do better. */
  async #checkNow(updateUrl: string): Promise<boolean> {
    let manifest: Uint8Array;
    try {
      manifest = await this.#download(updateUrl, limits.manifest);
    } catch (error) {
      debugPrint(`plugin updates: manifest: ${errorText(error)}`);
      return false;
    }
    const text = decodeUtf8(manifest);
    if (text === null) debugPrint("plugin updates: manifest is not UTF-8");
    const entries = parseUpdateManifest(text ?? "", this.#brand.pluginIds);
    if (entries.length === 0) return true;
    if (!this.#prepareFolders()) {
      debugPrint("plugin updates: updates or tmp path is not a plain directory; skipped");
      return false;
    }
    const outcomes: Outcome[] = [];
    for (const entry of entries) outcomes.push(await this.#updateOne(entry));
    return !outcomes.includes("transient");
  }

  /** False when a link or a file stands in the way: nothing may be written to where that leads. */
  #prepareFolders(): boolean {
    const { updates, unfinishedUpdates } = this.#preinstalled.roots;
    for (const folder of [updates, unfinishedUpdates]) {
      if (kindOf(folder) === null) mkdirSync(folder, { recursive: true });
      if (kindOf(folder) !== "directory") return false;
    }
    // What an interrupted run has left.
    for (const name of readdirSync(unfinishedUpdates)) {
      rmSync(path.join(unfinishedUpdates, name), { recursive: true, force: true });
    }
    return true;
  }

  async #updateOne(entry: PluginUpdateEntry): Promise<Outcome> {
    const { id, version } = entry;
    const { roots, trustedIds } = this.#preinstalled;
    const log = (line: string) => debugPrint(`plugin updates: ${id}: ${line}`);
    const staged = this.#stagedVersion(id);
    const current = newerPluginVersion(installedVersion(roots, id), staged);
    const order = current ? comparePluginVersions(parsePluginVersion(version)!, current) : 1;
    // The same version is fetched again when what is installed isn't the brand's own.
    if (order < 0 || (order === 0 && (staged || trustedIds.has(id)))) return "skipped";

    let crx: Uint8Array;
    let ticket: Uint8Array;
    try {
      ticket = await this.#download(entry.ticket, limits.ticket);
      crx = await this.#download(entry.crx, limits.package);
    } catch (error) {
      log(`download: ${errorText(error)}`);
      return isFinal(error) ? "rejected" : "transient";
    }
    if (sha256Of(crx) !== entry.sha256) {
      log("sha256 differs from the manifest");
      return "rejected";
    }
    try {
      const { crxId, manifest } = this.#preinstalled.verifier.verify(crx, ticket);
      const told = manifest.get("version");
      if (crxId !== id) throw new Error(`package id ${crxId} is not ${id}`);
      if (told !== version) throw new Error(`package version ${told} is not ${version}`);
    } catch (error) {
      log(`rejected: ${errorText(error)}`);
      return "rejected";
    }
    try {
      this.#stage(id, crx, ticket);
    } catch (error) {
      log(`move: ${errorText(error)}`);
      return "transient";
    }
    log(`${version} ready for next start`);
    return "ready";
  }

  #stagedVersion(id: string): PluginVersion | null {
    const { roots, verifier } = this.#preinstalled;
    try {
      const pair = readStagedPair(roots.updates, id);
      const plugin = pair && verifier.verify(pair.crx, pair.ticket);
      return plugin?.crxId === id ? parsePluginVersion(plugin.manifest.get("version")) : null;
    } catch {
      // Whatever lies there is worth less than what the server has.
      return null;
    }
  }

  /** Wherever this is interrupted, no package ever lies beside the ticket of another one. */
  #stage(id: string, crx: Uint8Array, ticket: Uint8Array): void {
    const { updates, unfinishedUpdates } = this.#preinstalled.roots;
    const [crxName, ticketName] = pairNames(id);
    try {
      // Written elsewhere first: the old pair may be all that vouches for the installed version, and must
      // outlive a full disk.
      writeFileSync(path.join(unfinishedUpdates, ticketName), ticket, { flush: true });
      writeFileSync(path.join(unfinishedUpdates, crxName), crx, { flush: true });
      rmSync(path.join(updates, crxName), { force: true });
      renameSync(path.join(unfinishedUpdates, ticketName), path.join(updates, ticketName));
      renameSync(path.join(unfinishedUpdates, crxName), path.join(updates, crxName));
    } finally {
      deleteStagedPair(unfinishedUpdates, id);
    }
  }

  /** Follows no redirect: the packages come from where the list says, or not at all. */
  async #download(url: string, { bytes: limit, ms }: Limits): Promise<Uint8Array> {
    // Errors name the address without its query, which may hold secrets.
    const address = url.replace(/\?.*/s, "");
    const timeout = AbortSignal.timeout(ms);
    try {
      const response = await this.#http.send({ method: "GET", url }, AbortSignal.any([timeout, this.#signal]));
      const isTooLarge = Number(headerOf(response.headers, "content-length") ?? 0) > limit;
      if (response.status !== 200 || isTooLarge) response.close();
      if (response.status !== 200) throw new HttpStatusError(response.status, address);
      if (isTooLarge) throw new ResponseTooLargeError(limit, address);
      return await response.bytes(limit);
    } catch (error) {
      if (hasCode(error, "tooLarge")) throw new ResponseTooLargeError(limit, address);
      if (!(error instanceof PlatformCallError)) throw error;
      throw new Error(`${timeout.aborted ? `no answer within ${ms / 1000} s` : errorText(error)}: ${address}`);
    }
  }
}

/** Whether asking again soon would end in the same way. */
function isFinal(error: unknown): boolean {
  if (error instanceof ResponseTooLargeError) return true;
  if (!(error instanceof HttpStatusError)) return false;
  return error.status >= 400 && error.status < 500 && error.status !== 408 && error.status !== 429;
}

/** When updates were last looked for, in milliseconds since 1970; 0 when the file doesn't tell. */
function checkedAt(file: string): number {
  const json = readJsonOrNull(file) as { checked_at?: unknown } | null;
  return Number.isInteger(json?.checked_at) ? (json!.checked_at as number) : 0;
}
