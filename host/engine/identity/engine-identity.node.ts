import { randomInt } from "node:crypto";
import { commonRegionFor } from "../../../src/platform/engine/regions.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { type Disguise, type Identity, noDisguise, parseIdentity, type ToldDevice } from "./identity-document.ts";
import { siteOf } from "./site-of.injected.ts";
import type { DisguiseSettings } from "./wear-disguise.injected.ts";

/** How often at most the app hears that a site goes on reading the same trait. */
const REPEAT_MS = 1000;

/** The kinds of reads. Whatever else a page reports is its own invention. */
const surfaces = new Set([
  "canvas_readback",
  "webgl_vendor",
  "webgl_params",
  "webgpu_adapter",
  "audio",
  "fonts",
  "hardware_concurrency",
  "device_memory",
  "ua_high_entropy",
  "screen",
  "timezone",
  "languages",
  "webrtc",
  "media_devices",
]);

interface Read {
  readonly surface: string;
  readonly top_origin: string;
  readonly last_ms: number;
  /** The app keeps reads of incognito tabs no longer than the tabs last. */
  readonly incognito?: true;
}

/** What a page is shown. Without an identity all is the real device. */
export interface Look {
  /** What the script in its documents is given. */
  readonly script: DisguiseSettings;
  /** Whether the site at an address sees the real device, whatever others see. */
  isAllowed(address: string): boolean;
  /** What Chromium itself tells while the page is at an address. */
  at(address: string): ToldDevice;
}

/** Which device the engine shows to pages, and what pages read of it. One for all tabs. */
export class EngineIdentity {
  readonly #listeners = new Set<() => void>();
  /** The reads that the app has heard of lately, each with the last one of its kind since then. */
  readonly #reads = new Map<string, Read | null>();
  #identity: Identity | null = null;
  #languages: readonly string[] = [];
  /** The sites that see the real device, in ordinary tabs and in incognito ones. */
  readonly #allowed: Record<"ordinary" | "incognito", readonly string[]> = { ordinary: [], incognito: [] };
  /**
   * These change the noise. If it stayed the same, a site could know the person again by it: so it lasts no longer than
   * the host, or the incognito tabs.
   */
  readonly #runSalt = newSalt();
  #incognitoSalt = newSalt();
  #report: ((batch: string) => void) | null = null;
  #timer: NodeJS.Timeout | null = null;

  /** What a page is shown, as things are now. */
  look({ incognito, browser }: PageTarget): Look {
    const identity = this.#identity;
    const allowed = this.#allowed[incognito ? "incognito" : "ordinary"];
    // Several pages may share a process. Where others are shown another zone, the person's own has to be named, too.
    const isNamed = browser.isElsewhere || identity?.timezone;
    const timezone = isNamed ? Intl.DateTimeFormat().resolvedOptions().timeZone : "";
    const real = { timezone, languages: this.#languages, hints: null };
    const shown = identity && {
      timezone: identity.timezone ?? timezone,
      languages: identity.languages ?? this.#languages,
      hints: identity.hints,
    };
    const isAllowed = (address: string) => {
      const site = siteOf(address);
      return site === null || allowed.includes(site);
    };
    return {
      script: { disguise: this.#disguise(incognito), allowed, watched: this.#report !== null },
      isAllowed,
      at: (address) => (shown && !isAllowed(address) ? shown : real),
    };
  }

  #disguise(incognito: boolean): Disguise {
    if (!this.#identity) return noDisguise;
    const { isAutomatic, disguise } = this.#identity;
    const salt = (isAutomatic ? this.#runSalt : 0) ^ (incognito ? this.#incognitoSalt : 0);
    const salted = (seed: number | null) => (seed === null ? null : seed ^ salt);
    return { ...disguise, canvas: salted(disguise.canvas), audio: salted(disguise.audio) };
  }

  /** The identity that sites see, except for the allowed ones; null for the real device. */
  get shown(): Identity | null {
    return this.#identity;
  }

  /** The person's own languages. */
  get languages(): readonly string[] {
    return this.#languages;
  }

  /** Another run of the app begins, for a person with these languages: sites see the real device until it says more. */
  begin(languages: readonly string[]): void {
    this.#languages = languages;
    this.#allowed.ordinary = this.#allowed.incognito = [];
    this.show(null);
  }

  /** Null shows the real device again. */
  show(document: string | null): void {
    this.#identity = inReadableRegion(parseIdentity(document), this.#languages);
    this.#changed();
  }

  /** Shows the real device to these sites alone, named as `siteOf` does it. */
  allow(sites: readonly string[], incognito: boolean): void {
    this.#allowed[incognito ? "incognito" : "ordinary"] = sites;
    this.#changed();
  }

  /** From now on batches of reads go to `report`; null ends that. */
  watch(report: ((batch: string) => void) | null): void {
    this.#report = report;
    this.#changed();
  }

  /** The last incognito tab has gone: nobody shall know the next one by what this one has read. */
  endIncognito(): void {
    this.#incognitoSalt = newSalt();
    for (const [key, read] of this.#reads) if (read?.incognito) this.#reads.delete(key);
    this.#changed();
  }

  /** Runs when identity or watching change. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** A page has read something that tells devices apart. `topOrigin` is what the browser says of its tab. */
  addRead(surface: string, topOrigin: string, incognito: boolean): void {
    if (!this.#report || !surfaces.has(surface) || !siteOf(topOrigin)) return;
    const read: Read = { surface, top_origin: topOrigin, last_ms: Date.now(), ...(incognito && { incognito }) };
    const key = `${surface} ${topOrigin} ${incognito}`;
    // The first read of a kind is told at once, all later ones together after a while: so a flood of reads costs
    // little.
    const isNews = !this.#reads.has(key);
    this.#reads.set(key, isNews ? null : read);
    if (isNews) this.#tell([read]);
    this.#timer ??= setTimeout(() => this.#tellRepeated(), REPEAT_MS).unref();
  }

  #tellRepeated(): void {
    this.#timer = null;
    const reads = [...this.#reads.values()].filter((read) => read !== null);
    this.#reads.clear();
    if (reads.length > 0) this.#tell(reads);
  }

  #tell(reads: readonly Read[]): void {
    this.#report?.(JSON.stringify(reads));
  }

  #changed(): void {
    for (const listener of Array.from(this.#listeners)) listener();
  }
}

/**
 * Puts the automatic identity into a region whose language the person reads: its document names the same one for
 * everybody.
 */
function inReadableRegion(identity: Identity | null, languages: readonly string[]): Identity | null {
  if (!identity?.isAutomatic || identity.timezone === null) return identity;
  const region = commonRegionFor(languages);
  return { ...identity, timezone: region.tz, languages: region.languages };
}

function newSalt(): number {
  return randomInt(2 ** 32);
}
