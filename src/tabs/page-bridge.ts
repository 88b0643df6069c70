import { BridgeOriginRegistry, bridgeOriginOf } from "../addresses/bridge-origins.ts";
import { encodeUtf8 } from "../formats/utf8.ts";
import { WebEventRateLimiter } from "../reporting/brand-events.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import type { BrowserTab } from "./browser-tab.ts";

/** One call, as the page engine hands it over. */
export interface PageCall {
  readonly method: string;
  /** The origin of the calling page; null when the engine doesn't know it. */
  readonly origin: string | null;
  readonly payload: string;
}

/** How often a page may call a method: only calls that were let through begin a new pause. */
export type CallLimit = { readonly pauseMs: number } | { readonly perSecond: number };

export interface PageBridgeRules {
  readonly clock: Clock;
  /** The labels of the pages that may use the bridge; without this list, all pages that `origins.update` is given. */
  readonly labels?: readonly string[];
  readonly longest: { readonly characters: number } | { readonly bytes: number };
  readonly methods: Readonly<Record<string, CallLimit>>;
}

/**
 * Checks the calls that the app's own web pages make: `hostMember.profile(request)` in such a page is a call of the
 * bridge "hostMember". The bridge knows which pages may call which methods, how long the payload may be and how often
 * calls may come. Its owner answers them.
 */
export class PageBridge {
  /** The name under which pages find the bridge. */
  readonly name: string;
  /** The pages that may call. */
  readonly origins: BridgeOriginRegistry;
  readonly #rules: PageBridgeRules;
  /** When each method was last called, by the page's origin and the method. */
  readonly #lastCallAt = new Map<string, number>();
  readonly #counts = new Map<string, WebEventRateLimiter>();

  constructor(name: string, rules: PageBridgeRules) {
    this.name = name;
    this.#rules = rules;
    this.origins = new BridgeOriginRegistry(rules.labels ?? null, (origin) => this.#forget(origin));
  }

  /** Lets the pages of a tab call, from its next document on. Their calls still have to pass `takes`. */
  async offerTo(tab: BrowserTab, answer: (call: PageCall) => void): Promise<void> {
    if (this.origins.isEmpty) return;
    const handler = (method: string, origin: string | null, payload: string) => answer({ method, origin, payload });
    if (await tab.setHostBridge(this.name, [...this.origins.origins], handler)) return;
    debugPrint(`host bridge ${this.name} not attached: tab ${tab.id}, incognito ${tab.incognito}`);
  }

  /** Whether the page may call the method, and the payload isn't too long. */
  takes({ method, origin, payload }: PageCall): boolean {
    return this.labelOf(origin) !== null && Object.hasOwn(this.#rules.methods, method) && !this.isTooLong(payload);
  }

  /** The label of a page that may use the bridge; null for all others. */
  labelOf(origin: string | null): string | null {
    return origin === null ? null : this.origins.labelForOrigin(origin);
  }

  isTooLong(payload: string): boolean {
    const { longest } = this.#rules;
    if ("characters" in longest) return payload.length > longest.characters;
    // No character takes less than a byte.
    return payload.length > longest.bytes || encodeUtf8(payload).length > longest.bytes;
  }

  /**
   * Whether the page calls the method too often. Counts the call, so ask only once for each that `takes` has let
   * through.
   */
  isTooSoon({ method, origin }: PageCall): boolean {
    const { clock, methods } = this.#rules;
    const limit = methods[method]!;
    const page = bridgeOriginOf(origin!);
    if ("perSecond" in limit) {
      const second = () => Math.floor(clock.now() / 1000);
      const counter = this.#counts.get(method) ?? new WebEventRateLimiter(second, limit.perSecond);
      this.#counts.set(method, counter);
      return !counter.allow(page);
    }
    const key = `${page}|${method}`;
    const now = clock.elapsed();
    const last = this.#lastCallAt.get(key);
    if (last !== undefined && now - last < limit.pauseMs) return true;
    this.#lastCallAt.set(key, now);
    return false;
  }

  #forget(origin: string): void {
    for (const key of this.#lastCallAt.keys()) if (key.startsWith(`${origin}|`)) this.#lastCallAt.delete(key);
  }
}

/** The first argument of a call; some pages write it as JSON themselves. Null when there is none. */
export function argumentOf({ payload }: Pick<PageCall, "payload">): unknown {
  try {
    const list: unknown = JSON.parse(payload);
    const first: unknown = Array.isArray(list) ? list[0] : null;
    return typeof first === "string" ? JSON.parse(first) : (first ?? null);
  } catch {
    return null;
  }
}
