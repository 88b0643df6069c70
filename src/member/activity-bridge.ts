import { parseAllowedOrigins } from "../addresses/bridge-origins.ts";
import { ApiException } from "../backend/api-exception.ts";
import { type JsonMembers, membersOf, stringifyJson } from "../formats/json.ts";
import { argumentOf, PageBridge, type PageCall } from "../tabs/page-bridge.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { claimResultPageJson, claimsPageJson, hubPageJson, welfarePageJson } from "./activity-page-json.ts";
import type { AppLook, Hub, Welfare } from "./activity-pages/bridge-methods.ts";
import type { BenefitApi } from "./benefit-api.ts";
import { BridgeCallError, bridgeErrorCode, outcomeUnknown } from "./bridge-errors.ts";
import type { MemberApi } from "./member-api.ts";
import type { PointsExchange } from "./points-exchange.ts";

/** How the app looks around the pages. */
export interface HostThemeInfo {
  readonly dark: boolean;
  readonly reducedMotion: boolean;
  readonly brandName: string;
  /** "zh-Hans", "zh-Hant" or "en". */
  readonly locale: string;
  /** The skin's id. */
  readonly skin: string;
}

/** What the browser page does for the activity pages. */
export interface ActivityHost {
  hostTheme(): HostThemeInfo;
  /** The id of the signed-in account; null without one. */
  currentUserKey(): string | null;
  /** Settles when the sign-in is closed again. */
  openSignIn(): Promise<unknown>;
}

export interface ActivityServices {
  readonly api: MemberApi;
  readonly benefits: BenefitApi;
  /** Null where the app has no files of its own: without a record nothing is exchanged. */
  readonly exchange: PointsExchange | null;
  readonly clock: Clock;
}

export interface ActivityCall extends Pick<PageCall, "origin" | "payload"> {
  /** Closes the calling page. */
  close(): Promise<unknown>;
}

interface Request {
  readonly id: string;
  readonly method: string;
  readonly args: readonly unknown[];
}

const methods = [
  ...(["env", "login", "close", "getHub", "checkin", "makeup", "claimTask", "getWelfare"] as const),
  ...(["redeem", "getWelfareClaims", "getPendingRedeem", "ackRedeem"] as const),
];
const bookingMethods = ["checkin", "makeup", "claimTask", "redeem"];

const MAX_RUNNING = 4;

/**
 * Answers the calls of the activity pages: `hostActivity.call({ id, method, args })`.
 *
 * Whoever runs a script in these pages can do all of this, so only calls from their own origin count, and what can't be
 * answered gets no answer. Each failure says whether something may have been booked all the same.
 */
export class ActivityBridge {
  readonly gate: PageBridge;
  readonly #services: ActivityServices;
  readonly #host: ActivityHost;
  #running = 0;
  #signIn: Promise<unknown> | null = null;

  constructor(services: ActivityServices, host: ActivityHost) {
    this.#services = services;
    this.#host = host;
    const { clock } = services;
    const methods = { call: { perSecond: 10 } };
    this.gate = new PageBridge("hostActivity", { clock, longest: { bytes: 16_384 }, methods });
  }

  setAllowedOrigins(origins: readonly string[]): void {
    this.gate.origins.update(new Map([...parseAllowedOrigins(origins)].map((origin) => [origin, origin])));
    this.warnIfNoAllowedOrigins();
  }

  warnIfNoAllowedOrigins(): void {
    if (!this.gate.origins.isEmpty) return;
    debugPrint(
      "!!! ActivityBridge: allowedOrigins is EMPTY — every call from activity pages will be ignored. Pass the activity page origin (e.g. the local-pages origin) when creating the bridge.",
    );
  }

  /** The reply as JSON; null when there is none. */
  async handleCall({ origin, payload, close }: ActivityCall): Promise<string | null> {
    if (this.gate.labelOf(origin) === null) return null;
    if (this.gate.isTooLong(payload)) return tooLargeReply(payload);
    const call = { method: "call", origin, payload };
    const request = parseRequest(call);
    if (request === null) return null;
    const { id, method, args } = request;
    const isRetry = method === "redeem" && args[2] === true;
    if (this.#running >= MAX_RUNNING || this.gate.isTooSoon(call))
      return errorReply(request, new BridgeCallError("rate_limited", "too many calls"), isRetry);
    // A sign-in may take as long as the person likes, so it doesn't count as running.
    const takesPlace = method !== "login";
    if (takesPlace) this.#running++;
    try {
      return stringifyJson({ id, ok: true, result: await this.#dispatch(request, close) });
    } catch (error) {
      return errorReply(request, error, isRetry);
    } finally {
      if (takesPlace) this.#running--;
    }
  }

  async #dispatch({ method, args }: Request, close: ActivityCall["close"]): Promise<unknown> {
    const { api } = this.#services;
    const user = this.#host.currentUserKey();
    const known = methods.find((name) => name === method);
    switch (known) {
      case undefined:
        throw new BridgeCallError("not_open", "not available yet");
      case "env":
        return { ...themeJson(this.#host.hostTheme()), methods };
      case "login":
        if (user === null) await this.#waitForSignIn();
        return { loggedIn: this.#host.currentUserKey() !== null };
      case "close":
        await close();
        return null;
      case "getHub":
        return this.#hub(user !== null);
      case "getWelfare":
        return this.#welfare(user);
    }
    if (user === null) throw new BridgeCallError("unauthenticated", "sign in required");
    switch (known) {
      case "checkin":
        return claimResultPageJson(await api.checkin(keyOf(args[0])));
      case "makeup":
        return claimResultPageJson(await api.makeup(dayOf(args[0]), keyOf(args[1])));
      case "claimTask":
        return claimResultPageJson(await api.claimTask(idOf(args[0]), keyOf(args[1])));
      case "getWelfareClaims":
        return claimsPageJson(await api.welfareClaims(cursorOf(args[0])));
      case "redeem": {
        const [itemId, key] = [idOf(args[0]), keyOf(args[1])];
        const request = { itemId, key, retry: args[2] === true, price: args[3] };
        return { reward: await this.#exchange.redeem(user, request) };
      }
      case "getPendingRedeem": {
        const itemId = idOf(args[0]);
        const key = await this.#exchange.pendingKey(user, itemId);
        return key && { key };
      }
      case "ackRedeem":
        await this.#exchange.acknowledge(user, keyOf(args[0]));
        return null;
    }
  }

  /** One sign-in serves all who wait for it. */
  async #waitForSignIn(): Promise<void> {
    this.#signIn ??= this.#host.openSignIn().finally(() => {
      this.#signIn = null;
    });
    await this.#signIn;
  }

  async #hub(isSignedIn: boolean): Promise<Hub> {
    const { api, benefits, clock } = this.#services;
    const rules = this.#rules();
    const entitlements = isSignedIn ? benefits.entitlements().catch(() => null) : null;
    const hub = await (isSignedIn ? api.hub() : api.publicHub());
    const rights = (await entitlements)?.rightsSummary(clock.now()) ?? null;
    return { ...hubPageJson(hub, isSignedIn, rights), ...(await rules) };
  }

  async #welfare(user: string | null): Promise<Welfare> {
    const { api, exchange } = this.#services;
    const rules = this.#rules();
    if (user === null) return { ...welfarePageJson(await api.publicWelfare(), null), ...(await rules) };
    const [items, { points }] = await Promise.all([api.welfare(), api.summary()]);
    exchange?.rememberPrices(user, items);
    // Unreadable records don't hide the offers: the person hears of them when exchanging something.
    const pendingKeys = (await exchange?.pendingKeys(user).catch(() => null)) ?? new Map<string, string>();
    return { ...welfarePageJson(items, { points, pendingKeys }), ...(await rules) };
  }

  /** The rules in the server's words; none after a failure, since the pages work without them. */
  #rules(): Promise<{ rules?: JsonMembers }> {
    return this.#services.api.publicRules().then(
      (rules) => ({ rules }),
      () => ({}),
    );
  }

  get #exchange(): PointsExchange {
    const { exchange } = this.#services;
    if (exchange === null) throw new BridgeCallError("not_open", "redeem needs persistent records");
    return exchange;
  }
}

/**
 * Hands a reply to the page that has asked. By the time the script runs, the tab may show another page: what a member
 * has earned is nothing to that.
 */
export function buildActivityReplyScript(reply: string, origin: string): string {
  const deliver = `window.__hostActivityReply&&window.__hostActivityReply(${JSON.stringify(reply)})`;
  return `(function(){if(location.origin===${JSON.stringify(origin)})${deliver}})()`;
}

function themeJson({ dark, reducedMotion, brandName, locale, skin }: HostThemeInfo): AppLook {
  return { theme: dark ? "dark" : "light", reducedMotion, deviceTier: "standard", brandName, locale, skin };
}

/** Null without a valid id: nobody could tell what an answer belongs to. */
function parseRequest(call: PageCall): Request | null {
  const { id, method, args } = membersOf(argumentOf(call)) ?? {};
  if (typeof id !== "string" || !/^[\w-]{8,64}$/.test(id)) return null;
  return { id, method: typeof method === "string" ? method : "", args: Array.isArray(args) ? args : [] };
}

/** Refuses a call that is too long to be parsed; null when its id doesn't stand near the beginning. */
function tooLargeReply(payload: string): string | null {
  const id = /\\?"id\\?"\s*:\s*\\?"([\w-]{8,64})\\?"/.exec(payload.slice(0, 256))?.[1];
  return id ? stringifyJson({ id, ok: false, code: "invalid_args", message: "request too large" }) : null;
}

function errorReply({ id, method }: Request, error: unknown, isRetry: boolean): string {
  const reply = (code: string, message: string, isUnknown: boolean) =>
    stringifyJson({ id, ok: false, code, message, ...(isUnknown && { unknown: true }) });
  if (error instanceof BridgeCallError) {
    const { code, message, outcome } = error;
    return reply(code, message, outcome === null ? isRetry : outcome === "doubtful");
  }
  const books = bookingMethods.includes(method);
  if (!(error instanceof ApiException)) return reply("server_error", "server_error", books);
  const code = bridgeErrorCode(error);
  return reply(code, code, books && outcomeUnknown(error));
}

function keyOf(value: unknown): string {
  if (typeof value === "string" && /^[\w-]{8,128}$/.test(value)) return value;
  throw new BridgeCallError("invalid_args", "bad idempotency key");
}

function dayOf(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= 31) return value;
  throw new BridgeCallError("invalid_args", "bad argument");
}

/** "." and ".." name another part of a path. */
function idOf(value: unknown): string {
  const isPlain = typeof value === "string" && value.length >= 1 && value.length <= 200;
  if (isPlain && value !== "." && value !== "..") return value;
  throw new BridgeCallError("invalid_args", "bad argument");
}

function cursorOf(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  if (typeof value === "string" && value.length >= 1 && value.length <= 500) return value;
  throw new BridgeCallError("invalid_args", "bad cursor");
}
