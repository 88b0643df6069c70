import { chmod, rename, stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { BegunDownload, BegunProgress } from "../../../src/platform/engine/begun-downloads.ts";
import type { DownloadRequest } from "../../../src/platform/engine/engine-messages.ts";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { isInside } from "../../../src/platform/is-inside.node.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import { reportError } from "../../../src/toolkit/error-reporter.ts";
import { cookieHeader } from "../headers/browser-cookies.ts";
import type { BrowserCookies } from "../media/gateway-calls.ts";
import type { CookiesFor } from "../media/upstream.node.ts";
import type { NetworkState } from "../network-state.node.ts";
import type { ChromiumDownload } from "./chromium-download.node.ts";
import type { BegunFile, DownloadFolder } from "./download-folder.node.ts";
import { loadRest } from "./load-rest.node.ts";

const REPORT_MS = 250;
/** How long a transfer of Chromium's may stand still after the network has changed. */
const STILL_MS = 1500;

export interface BegunFilesOptions {
  readonly http: NodeHttpClient;
  readonly network: NetworkState;
  cookies(storage: string): Promise<BrowserCookies>;
}

interface Begun {
  file: BegunFile;
  /** Null when nothing has been loaded yet, or only by an earlier run of the host. */
  readonly chromium: ChromiumDownload | null;
  /** Set while the engine loads it to its end by itself. */
  run: {
    readonly request: DownloadRequest | null;
    readonly abort: AbortController;
    readonly ended: Promise<void>;
  } | null;
}

/**
 * The downloads that the person wants, until the app's own ones take them or the engine has loaded them to their end.
 *
 * Chromium goes on with what it has begun. All else is loaded by the host itself, which can wait for Wi-Fi and go on after
 * a restart: what never was a page's download, and what Chromium was left with half of it.
 */
export class BegunFiles {
  readonly #folder: DownloadFolder;
  readonly #options: BegunFilesOptions;
  readonly #all = new Map<string, Begun>();

  constructor(folder: DownloadFolder, options: BegunFilesOptions) {
    this.#folder = folder;
    this.#options = options;
    options.network.onChange(() => void this.#leaveDeadConnections());
  }

  /** Goes on with what the last run of the host has left. */
  async restore(): Promise<void> {
    for (const file of await this.#folder.restore()) {
      if (file.isKept) this.#all.set(file.id, { file, chromium: null, run: null });
      else void this.load(file, null, null);
    }
  }

  /** Keeps a download for the app. */
  async keep(file: BegunFile, chromium: ChromiumDownload | null): Promise<BegunDownload> {
    const kept = { ...file, isKept: true };
    this.#all.set(file.id, { file: kept, chromium, run: null });
    await this.#folder.remember(kept);
    return kept;
  }

  /** Leaves everything to the app, also what the engine loads by itself. */
  async keepAll(): Promise<BegunDownload[]> {
    for (const [id, begun] of Array.from(this.#all)) {
      if (!begun.run) continue;
      await this.stop(id);
      // It may have come to its end right now.
      if (this.#all.has(id)) await this.keep({ ...begun.file, canWait: begun.file.isRepeatable }, null);
    }
    return Array.from(this.#all.values(), ({ file }) => file);
  }

  async follow(id: string): Promise<BegunProgress | null> {
    const chromium = this.#all.get(id)?.chromium;
    await chromium?.secure();
    if (chromium) await Promise.race([chromium.ended, sleep(REPORT_MS, null, { ref: false })]);
    return this.#progress(id);
  }

  async stop(id: string): Promise<void> {
    const { run, chromium } = this.#all.get(id) ?? {};
    run?.abort.abort();
    await chromium?.leave();
    await run?.ended;
  }

  async take(id: string, file: string): Promise<boolean> {
    if (!isInside(this.#folder.root, path.resolve(file)))
      throw new PlatformCallError("denied", "no place for downloads");
    await this.stop(id);
    const end = (await this.#progress(id))?.end;
    if (!end) return false;
    const found = this.#folder.path(id, end === "whole" ? "" : ".part");
    try {
      // Whatever it is, nobody runs it by a mere click.
      await chmod(found, 0o600);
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
    if (!this.#all.has(id)) return;
    await this.stop(id);
    this.#all.delete(id);
    await this.#folder.drop(id);
  }

  /** Drops what the engine loads by itself for this request. */
  async cancel(request: DownloadRequest): Promise<void> {
    const begun = this.#all.values().find(({ run }) => run?.request?.equals(request));
    if (begun) await this.drop(begun.file.id);
  }

  /** Ends what Chromium loads for incognito tabs, while their storage is still there. */
  async stopIncognito(): Promise<void> {
    await Promise.all(this.#incognito().map(({ chromium }) => chromium?.leave()));
  }

  async dropIncognito(): Promise<void> {
    await Promise.all(this.#incognito().map(({ file }) => this.drop(file.id)));
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#all.keys()].map((id) => this.stop(id)));
  }

  /**
   * Loads a file to its end and gives it its name, without the app. Answers as soon as it is clear whether it comes, or
   * when that takes its time.
   */
  load(file: BegunFile, request: DownloadRequest | null, chromium: ChromiumDownload | null): Promise<boolean> {
    const abort = new AbortController();
    const accepted = Promise.withResolvers<boolean>();
    const begun: Begun = { file, chromium, run: null };
    const ended = this.#load(begun, () => accepted.resolve(true), abort.signal).then(
      (isWhole) => {
        this.#all.delete(file.id);
        accepted.resolve(isWhole);
      },
      (error: unknown) => {
        accepted.resolve(false);
        if (!abort.signal.aborted) reportError(error, "download");
      },
    );
    begun.run = { request, abort, ended };
    this.#all.set(file.id, begun);
    return accepted.promise;
  }

  async #load(begun: Begun, onAccepted: () => void, signal: AbortSignal): Promise<boolean> {
    const { file, chromium } = begun;
    const { id, isRepeatable, wifiOnly } = file;
    const cookiesFor = await this.cookiesFor(file);
    if (chromium) {
      if (!chromium.hasEnded) onAccepted();
      await (wifiOnly && isRepeatable ? chromium.leave() : chromium.ended);
      signal.throwIfAborted();
    }
    if (await this.#folder.isWhole(id)) {
      await this.#folder.finish(file, "");
      return true;
    }
    const onAnswer = async (news: BegunFile) => {
      begun.file = news;
      await this.#folder.remember(news);
      onAccepted();
    };
    const part = this.#folder.path(id, ".part");
    const options = { ...this.#options, file: part, cookiesFor, onWait: onAccepted, onAnswer };
    const isWhole = isRepeatable && (await loadRest(file, options, signal));
    if (isWhole) await this.#folder.finish(begun.file, ".part");
    else await this.#folder.drop(id);
    return isWhole;
  }

  /** Those of incognito tabs are gone with the last tab, so they are taken now. */
  async cookiesFor({ storage, page, url: first }: BegunFile): Promise<CookiesFor> {
    const read = () => this.#options.cookies(storage);
    const taken = storage === "incognito" ? await read() : null;
    return async (url, via) => cookieHeader(taken ?? (await read()), url, null, [page ?? first, ...via]);
  }

  /** Chromium doesn't notice that a connection has died with its network. The rest comes through a new one. */
  async #leaveDeadConnections(): Promise<void> {
    // What came before may still be reported.
    await sleep(STILL_MS, null, { ref: false });
    const before = [...this.#all.values()].map(({ file, chromium }) => ({ file, chromium, had: chromium?.received }));
    await sleep(STILL_MS, null, { ref: false });
    for (const { file, chromium, had } of before)
      if (file.canWait && chromium?.received === had) void chromium?.leave();
  }

  #incognito(): Begun[] {
    return [...this.#all.values()].filter(({ file }) => file.storage === "incognito");
  }

  async #progress(id: string): Promise<BegunProgress | null> {
    const begun = this.#all.get(id);
    if (!begun) return null;
    const { chromium, file } = begun;
    const { validator } = file;
    const total = chromium?.length || null;
    if (chromium && !chromium.hasEnded) return { received: chromium.received, total, end: null, validator };
    const whole = await sizeOf(this.#folder.path(id, ""));
    if (whole !== null) return { received: whole, total: whole, end: "whole", validator };
    return { received: (await sizeOf(this.#folder.path(id, ".part"))) ?? 0, total, end: "part", validator };
  }
}

async function sizeOf(file: string): Promise<number | null> {
  return stat(file).then(
    ({ size }) => size,
    () => null,
  );
}
