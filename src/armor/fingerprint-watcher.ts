import { formatIsoDate } from "../formats/dates.ts";
import { sha256Hex } from "../formats/hashes.ts";
import { readJson } from "../formats/json.ts";
import { parseUri } from "../formats/uri.ts";
import type { RegionSpec } from "../platform/engine/regions.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { BroadcastStream, type EventStream } from "../toolkit/event-stream.ts";
import type { IdentityValues } from "./armor-identity.ts";
import type { ArmorSettings } from "./armor-settings.ts";
import type { FpItem } from "./armor-vocabulary.ts";
import { buildIdentityDocument } from "./identity-document.ts";

/** What the armor must know of a tab. An ordinary one is neither incognito nor asks for desktop pages. */
export interface TabKind {
  /** Sites that are allowed in an incognito tab are allowed in such tabs only. */
  readonly incognito?: boolean;
  /** Sites take the phone for a computer, and see the screen that belongs to that. */
  readonly isDesktop?: boolean;
}

/** A site has read something that tells devices apart. */
export class FingerprintRead {
  /** The host of the page in the tab, even when a frame of another site has read. */
  readonly host: string;
  readonly item: FpItem;
  readonly time: number;
  /** Reads in incognito tabs are never stored, and forgotten with the last such tab. */
  readonly incognito: boolean;
  readonly isDesktop: boolean;

  constructor(host: string, item: FpItem, time: number, { incognito = false, isDesktop = false }: TabKind = {}) {
    this.host = host;
    this.item = item;
    this.time = time;
    this.incognito = incognito;
    this.isDesktop = isDesktop;
  }

  toJson(): Record<string, unknown> {
    return { host: this.host, item: this.item, at: formatIsoDate(this.time, "local") };
  }
}

/** The armor's link with the page engine: it says what sites shall see, and hears what they read. */
export class FingerprintWatcher extends ChangeNotifier {
  readonly #engine: EngineHost;
  readonly #now: () => number;
  readonly #reads = new BroadcastStream<FingerprintRead>();
  #connected = false;

  constructor(engine: EngineHost, now: () => number) {
    super();
    this.#engine = engine;
    this.#now = now;
  }

  get reads(): EventStream<FingerprintRead> {
    return this.#reads;
  }

  /** Whether the engine reports reads. */
  get connected(): boolean {
    return this.#connected;
  }

  listen(): void {
    this.#engine.fingerprintBatches.listen((batch) => {
      const tabs = [...this.#engine.tabs.values()];
      const hasIncognito = tabs.some((tab) => tab.incognito);
      const desktopTabs = tabs.filter((tab) => tab.desktopMode.value);
      const desktopHosts = new Set(desktopTabs.map((tab) => parseUri(tab.state.value.url)?.host));
      for (const read of decodeFingerprintBatch(batch, this.#now(), desktopHosts)) {
        // A report may come after the last incognito tab has gone.
        if (hasIncognito || !read.incognito) this.#reads.add(read);
      }
    });
  }

  async connect(): Promise<void> {
    const { api } = this.#engine;
    try {
      const connected = (await api.isHostTrusted()) && (await api.watchFingerprints());
      if (connected === this.#connected) return;
      this.#connected = connected;
      this.notify();
    } catch (error) {
      debugPrint(`the page engine tells nothing of fingerprints: ${errorText(error)}`);
    }
  }

  pushIdentity(settings: ArmorSettings): void {
    const { kind, id, values } = settings.activeIdentity;
    // First the cookies: no site shall see two devices with the same ones.
    this.#push(kind === "fixed" ? this.#engine.moveTo(storageOf(id), regionOf(values)) : this.#engine.moveTo(""));
    this.#push(this.#engine.api.setIdentity(buildIdentityDocument(settings)));
  }

  /** The sites that see the real device. */
  pushAllowedSites(hosts: Iterable<string>, incognito: boolean): void {
    this.#push(this.#engine.api.setAllowedSites([...hosts], incognito));
  }

  /** Whether something that a person has written would be lost if sites of ordinary tabs kept other cookies. */
  hasDrafts(): Promise<boolean> {
    return this.#engine.hasDrafts();
  }

  /** Whether any site can know a fixed identity from before. */
  isKnownToSites(id: string): Promise<boolean> {
    return this.#engine.hasStorage(storageOf(id));
  }

  /** Deletes what sites have stored with a fixed identity. */
  forgetIdentity(id: string): void {
    this.#push(this.#engine.removeStorage(storageOf(id)));
  }

  #push(call: Promise<void>): void {
    // Not tried again: the next change sends everything anew.
    call.catch((error: unknown) => debugPrint(`the page engine doesn't know the armor: ${errorText(error)}`));
  }
}

/** Where the sites of a fixed identity keep cookies and all else. Ids are read from a file, and can be any text. */
function storageOf(id: string): string {
  return sha256Hex(id);
}

/** Null when time zone or languages are missing. */
function regionOf(values: IdentityValues | null): RegionSpec | null {
  return values?.timezone && values.languages ? { tz: values.timezone, languages: values.languages } : null;
}

/** Lets the watcher hear the engine from now on. */
export function initFingerprintWatcher(watcher: FingerprintWatcher): void {
  watcher.listen();
  void watcher.connect();
}

/** The item that each of the engine's names for a read belongs to. */
export const fingerprintSurfaceItems: ReadonlyMap<unknown, FpItem> = new Map([
  ["canvas_readback", "canvas"],
  ["webgl_vendor", "webgl"],
  ["webgl_params", "webgl"],
  ["webgpu_adapter", "webgl"],
  ["audio", "audio"],
  ["fonts", "fonts"],
  ["hardware_concurrency", "hw"],
  ["device_memory", "hw"],
  ["ua_high_entropy", "hints"],
  ["screen", "screen"],
  ["timezone", "tz"],
  ["languages", "lang"],
  ["webrtc", "rtc"],
  ["media_devices", "media"],
]);

/** Reads a report of the engine, without the entries that are no reads of a site. */
export function decodeFingerprintBatch(
  batch: string,
  now: number,
  desktopHosts: ReadonlySet<string | undefined> = new Set(),
): FingerprintRead[] {
  const list = readJson(batch);
  const hosts = new Map<string, string>();
  const hostOf = (origin: string) => {
    const host = hosts.get(origin) ?? parseUri(origin)?.host ?? "";
    hosts.set(origin, host);
    return host;
  };
  return (Array.isArray(list) ? list : []).flatMap((entry) => {
    const { surface, top_origin: origin, last_ms: time, incognito } = (entry ?? {}) as Record<string, unknown>;
    const item = fingerprintSurfaceItems.get(surface);
    const host = typeof origin === "string" ? hostOf(origin) : "";
    if (!item || host === "") return [];
    // JavaScript has no dates beyond this.
    const isTime = typeof time === "number" && Math.abs(time) <= 8.64e15;
    const tab = { incognito: incognito === true, isDesktop: desktopHosts.has(host) };
    return [new FingerprintRead(host, item, isTime ? Math.trunc(time) : now, tab)];
  });
}
