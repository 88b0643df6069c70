import { ApiException } from "../backend/api-exception.ts";
import { type Clock, within } from "../toolkit/clock.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { BridgeCallError, bridgeErrorCode, mentionsCode, outcomeUnknown } from "./bridge-errors.ts";
import type { ExchangeStatus, MemberApi } from "./member-api.ts";
import type { MemberReward, WelfareItem } from "./member-records.ts";
import type { ActivityRedeemRecords, RedeemAttempt, RedeemRecords } from "./redeem-records.ts";

export interface ExchangeRequest {
  readonly itemId: string;
  /** The idempotency key that the page has chosen for this exchange. */
  readonly key: string;
  /** Whether the page has sent this request before. */
  readonly retry: boolean;
  /** The price that the person has been shown. */
  readonly price: unknown;
}

/** How long an attempt that the server doesn't know is sent again; afterwards it counts as never made. */
const RESEND_MS = 10 * 60 * 1000;
const DAY_MS = 24 * 60 * 60 * 1000;
const FILE_MS = 5_000;

/**
 * Exchanges points, each time once, whatever breaks off on the way.
 *
 * An attempt is written down before it is sent, and stays open until the page has told the person its outcome. While it
 * is open, the same item can't be exchanged anew. When the page sends it again, the server says what became of it.
 *
 * Everything that uses the records runs one after the other, the exchange itself included. `user` is always whoever was
 * signed in when the call came.
 */
export class PointsExchange {
  readonly #api: Pick<MemberApi, "exchange" | "exchangeStatus">;
  readonly #records: ActivityRedeemRecords;
  readonly #clock: Clock;
  readonly #currentUser: () => string | null;
  readonly #onExchanged: () => void;
  readonly #operations = new JobLimit(1);
  /** A write that took too long and may still arrive. */
  #lateSave: Promise<unknown> = Promise.resolve();
  /** The offers that were last shown, and to whom. */
  #prices: { readonly user: string; readonly items: readonly WelfareItem[] } | null = null;

  constructor(options: {
    readonly api: Pick<MemberApi, "exchange" | "exchangeStatus">;
    readonly records: ActivityRedeemRecords;
    readonly clock: Clock;
    readonly currentUser: () => string | null;
    /** Called when an exchange has given the member something. */
    readonly onExchanged: () => void;
  }) {
    this.#api = options.api;
    this.#records = options.records;
    this.#clock = options.clock;
    this.#currentUser = options.currentUser;
    this.#onExchanged = options.onExchanged;
  }

  rememberPrices(user: string, items: readonly WelfareItem[]): void {
    this.#prices = { user, items };
  }

  /** The keys of the open attempts, by item. */
  pendingKeys(user: string): Promise<ReadonlyMap<string, string>> {
    return this.#inTurn(async () => pendingKeysOf((await this.#load()).get(user)));
  }

  async pendingKey(user: string, itemId: string): Promise<string | null> {
    const keys = await this.pendingKeys(user).catch(() => {
      throw new BridgeCallError("server_error", "cannot read the records");
    });
    return keys.get(itemId) ?? null;
  }

  /** Closes an attempt: the person knows its outcome. */
  acknowledge(user: string, key: string): Promise<void> {
    return this.#inTurn(async () => {
      const records = await this.#load().catch(() => null);
      const attempt = records?.get(user)?.get(key);
      if (records && attempt && !attempt.done) await this.#close(records, user, key, attempt);
    });
  }

  redeem(user: string, request: ExchangeRequest): Promise<MemberReward> {
    return this.#inTurn(async () => {
      const { itemId, key } = request;
      const records = await this.#load().catch(() => {
        throw new BridgeCallError("server_error", "cannot read the records", request.retry ? "doubtful" : null);
      });
      const known = records.get(user)?.get(key) ?? null;
      if (known && known.item !== itemId) {
        throw new BridgeCallError("invalid_args", "this key belongs to another item", "doubtful");
      }
      if (known || request.retry) {
        const reward = await this.#settle(records, user, request, known);
        if (reward) return reward;
      }
      const attempt = known ? { ...known, at: this.#clock.now() } : this.#newAttempt(records, user, request);
      const outcome = known ? "doubtful" : null;
      const attempts = records.get(user) ?? new Map<string, RedeemAttempt>();
      records.set(user, attempts.set(key, attempt));
      await this.#save(records).catch(() => {
        throw new BridgeCallError("server_error", "cannot record the attempt", outcome);
      });
      if (this.#currentUser() !== user) {
        if (!known) {
          attempts.delete(key);
          await this.#save(records).catch(() => {});
        }
        throw new BridgeCallError("server_error", "the account changed", outcome);
      }
      return this.#send(user, request, attempt, known !== null);
    });
  }

  /** What an earlier attempt has brought; null when it should be sent again. */
  async #settle(
    records: RedeemRecords,
    user: string,
    request: ExchangeRequest,
    known: RedeemAttempt | null,
  ): Promise<MemberReward | null> {
    const answer = await this.#askServer(user, request);
    if (answer.status === "done") {
      this.#onExchanged();
      return answer.claim.reward;
    }
    if (!known) throw new BridgeCallError("server_error", "the result of the earlier attempt is unknown", "doubtful");
    const isRecent = !known.done && this.#clock.now() - known.at < RESEND_MS;
    if (answer.status === "pending" || isRecent) return null;
    if (!known.done) await this.#close(records, user, request.key, known);
    const message = "the earlier attempt did not go through; nothing was charged";
    throw new BridgeCallError("not_charged", message, "settled");
  }

  #newAttempt(records: RedeemRecords, user: string, { itemId, price }: ExchangeRequest): RedeemAttempt {
    if (pendingKeysOf(records.get(user)).has(itemId)) {
      throw new BridgeCallError("price_changed", "an earlier attempt is pending; ask again");
    }
    const items = this.#prices?.user === user ? this.#prices.items : [];
    const shown = items.find(({ id }) => id === itemId);
    if (!shown || shown.price !== price) {
      throw new BridgeCallError("price_changed", "load the list again and confirm");
    }
    return { item: itemId, version: shown.priceVersion, at: this.#clock.now(), done: false };
  }

  async #askServer(user: string, { itemId, key }: ExchangeRequest): Promise<ExchangeStatus> {
    this.#expectUser(user);
    const answer = await this.#api.exchangeStatus(itemId, key).catch((error: unknown) => {
      if (!(error instanceof ApiException)) throw error;
      const code = bridgeErrorCode(error);
      throw new BridgeCallError(code, code, "doubtful");
    });
    this.#expectUser(user);
    return answer;
  }

  async #send(
    user: string,
    { itemId, key }: ExchangeRequest,
    { version }: RedeemAttempt,
    isRetry: boolean,
  ): Promise<MemberReward> {
    try {
      const { reward } = await this.#api.exchange(itemId, key, version);
      this.#onExchanged();
      this.#expectUser(user);
      return reward;
    } catch (error) {
      if (!(error instanceof ApiException) || outcomeUnknown(error)) throw error;
      const code = bridgeErrorCode(error);
      // Such a refusal says nothing of the attempt before.
      if (isRetry && (code === "unauthenticated" || code === "rate_limited")) {
        throw new BridgeCallError(code, code, "doubtful");
      }
      if (error.httpStatus === 404 && mentionsCode(error, "not_found")) {
        throw new BridgeCallError("gone", "this item is no longer offered", "settled");
      }
      throw error;
    }
  }

  /** Whoever is signed in now must not be told what somebody else has exchanged. */
  #expectUser(user: string): void {
    if (this.#currentUser() !== user) throw new BridgeCallError("server_error", "the account changed", "doubtful");
  }

  /** Marks an attempt as done. If that can't be written, it stays open, and the page asks for it again. */
  async #close(records: RedeemRecords, user: string, key: string, attempt: RedeemAttempt): Promise<void> {
    records.get(user)!.set(key, { ...attempt, done: true });
    await this.#save(records).catch(() => {});
  }

  async #load(): Promise<RedeemRecords> {
    const records = await this.#inTime(this.#records.load());
    const now = this.#clock.now();
    for (const attempts of records.values()) {
      for (const [key, { at, done }] of attempts) if (now - at > (done ? 2 : 30) * DAY_MS) attempts.delete(key);
    }
    return records;
  }

  async #save(records: RedeemRecords): Promise<void> {
    const writing = this.#records.save(records);
    this.#lateSave = writing.catch(() => {});
    await this.#inTime(writing);
  }

  /** No page waits longer for a disk. */
  #inTime<T>(work: Promise<T>): Promise<T> {
    return within(this.#clock, FILE_MS, work, () => {
      throw new Error("the disk takes too long");
    });
  }

  #inTurn<T>(operation: () => Promise<T>): Promise<T> {
    return this.#operations.run(async () => {
      await this.#lateSave;
      return operation();
    });
  }
}

/** The keys of open attempts, by item. If there are two for one item, the older counts. */
function pendingKeysOf(attempts: ReadonlyMap<string, RedeemAttempt> = new Map()): ReadonlyMap<string, string> {
  const open = [...attempts].filter(([, { done }]) => !done).sort(([, a], [, b]) => b.at - a.at);
  return new Map(open.map(([key, { item }]) => [item, key]));
}
