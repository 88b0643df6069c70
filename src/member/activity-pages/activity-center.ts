import { newRequestId } from "../../backend/request-ids.ts";
import { ChangeNotifier, ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { Clock } from "../../toolkit/clock.ts";
import { debugPrint } from "../../toolkit/error-reporter.ts";
import type { MemberReward } from "../member-records.ts";
import { type BridgeClient, BridgeError } from "./bridge-client.ts";
import type { Booking, Hub, Month, Task, Welfare, WelfareOffer } from "./bridge-methods.ts";

/** The part of the browser's storage that is needed here. */
interface KeyStorage {
  getItem(name: string): string | null;
  setItem(name: string, value: string): void;
  removeItem(name: string): void;
}

/** What became of an exchange. All but "changed" and "elsewhere" name the attempt. */
export type ExchangeOutcome =
  | { readonly kind: "done"; readonly key: string; readonly reward: MemberReward }
  | { readonly kind: "notCharged"; readonly key: string; readonly code: string }
  | { readonly kind: "unknown"; readonly key: string }
  /** Nothing was sent: what was offered isn't what is offered now. */
  | { readonly kind: "changed"; readonly offer: WelfareOffer }
  /** The attempt belongs to an account that isn't signed in any more. */
  | { readonly kind: "elsewhere" };

const CHANGES_MS = 2000;

/**
 * What the pages know of the member, and everything that is booked.
 *
 * Each action has a key of its own, by which the servers recognise it. When an answer got lost, the next try takes the
 * same key, also after the page was closed: so nothing is booked twice.
 */
export class ActivityCenter {
  readonly hub: Answer<Hub>;
  readonly welfare: Answer<Welfare>;
  /** Null for people who aren't signed in, undefined while it isn't known. */
  readonly balance = new ValueNotifier<number | null | undefined>(undefined);
  /** The rewards and costs that were booked a moment ago. */
  readonly changes = new ValueNotifier<readonly MemberReward[]>([]);
  readonly client: BridgeClient;
  readonly #storage: KeyStorage;
  readonly #clock: Clock;

  constructor(client: BridgeClient, storage: KeyStorage, clock: Clock) {
    this.client = client;
    this.#storage = storage;
    this.#clock = clock;
    const showBalance = ({ points }: Hub | Welfare) => {
      this.balance.value = points;
    };
    this.hub = new Answer(() => client.call("getHub"), showBalance);
    this.welfare = new Answer(() => this.#readWelfare(), showBalance);
  }

  /** Shows the app's sign-in when nobody is signed in. Answers whether somebody is then. */
  async signIn(): Promise<boolean> {
    const { loggedIn } = await this.client.call("login");
    if (loggedIn) await Promise.all([this.hub.value && this.hub.load(), this.welfare.value && this.welfare.load()]);
    return loggedIn;
  }

  /** Today's check-in. Like all that is booked, it is done when this succeeds, whoever did it. */
  checkIn(): Promise<void> {
    const { today } = this.#month;
    const send = (key: string) => this.client.call("checkin", key);
    return this.#book("checkin", send, (hub) => withSigned(hub, today), 0);
  }

  makeUp(day: number): Promise<void> {
    const send = (key: string) => this.client.call("makeup", day, key);
    return this.#book(`makeup ${day}`, send, (hub) => withSigned(hub, day), this.#month.makeupCost);
  }

  claim(taskId: string): Promise<void> {
    const send = (key: string) => this.client.call("claimTask", taskId, key);
    return this.#book(`claim ${taskId}`, send, (hub) => withClaimed(hub, taskId), 0);
  }

  /**
   * Exchanges points, or finds out what became of the attempt with `openKey`. The outcome counts as told only after
   * `acknowledge`; until then the list offers to ask for it.
   */
  async exchange(offer: WelfareOffer, openKey: string | null): Promise<ExchangeOutcome> {
    const key = openKey ?? newRequestId();
    try {
      const { reward } = await this.client.call("redeem", offer.id, key, openKey !== null, offer.cost);
      // An earlier attempt may have been paid then or only now: the next answer tells what is left.
      this.#count(openKey === null ? -offer.cost : null);
      return { kind: "done", key, reward };
    } catch (error) {
      if (!(error instanceof BridgeError)) throw error;
      if (error.isDoubtful) return this.#findAttempt(offer, key);
      if (error.code === "price_changed") return this.#findOffer(offer, key);
      // The points were spent elsewhere, so the shown balance is wrong.
      if (error.code === "insufficient_points") this.#count(null);
      return { kind: "notCharged", key, code: error.code };
    }
  }

  /** The person knows what became of the attempt. Answers whether the list could be read anew. */
  async acknowledge(key: string): Promise<boolean> {
    // If the app can't be told now, it is with the next list.
    this.#storage.setItem(toldName(key), "");
    await this.#close(key);
    return this.welfare.load();
  }

  get #month(): Month {
    return this.hub.value!.sign;
  }

  async #book(
    action: string,
    send: (key: string) => Promise<Booking>,
    whenDone: (hub: Hub) => Hub,
    cost: number,
  ): Promise<void> {
    const { year, month, today } = this.#month;
    const name = `key ${year}-${month}-${today} ${action}`;
    const key = this.#storage.getItem(name) ?? newRequestId();
    this.#storage.setItem(name, key);
    try {
      const { reward, milestone } = await send(key);
      this.#storage.removeItem(name);
      const price = { kind: "points", amount: -cost, label: "" };
      const changes = [...(cost > 0 ? [price] : []), reward, ...(milestone ? [milestone] : [])];
      const points = changes.reduce((sum, { kind, amount }) => sum + (kind === "points" ? amount : 0), 0);
      this.hub.change(whenDone);
      this.#count(points);
      this.#showChanges(changes);
      void this.hub.load();
    } catch (error) {
      if (!(error instanceof BridgeError && error.isDoubtful)) this.#storage.removeItem(name);
      const isKnown = await this.hub.load();
      const hub = this.hub.value!;
      // Only the answer got lost, or it was done on another device.
      if (isKnown && whenDone(hub) === hub) return;
      throw error;
    }
  }

  /** The balance has changed by so many points; null when nobody can say by how many. */
  #count(points: number | null): void {
    const { value } = this.balance;
    if (typeof value === "number") this.balance.value = points === null ? undefined : value + points;
    this.hub.outdate();
    this.welfare.outdate();
  }

  #showChanges(changes: readonly MemberReward[]): void {
    this.changes.value = changes;
    this.#clock.after(CHANGES_MS, () => {
      if (this.changes.value === changes) this.changes.value = [];
    });
  }

  async #findAttempt({ id }: WelfareOffer, key: string): Promise<ExchangeOutcome> {
    try {
      const open = await this.client.call("getPendingRedeem", id);
      // The app writes down each attempt before it sends it, for the account that makes it.
      return open ? { kind: "unknown", key: open.key } : { kind: "elsewhere" };
    } catch (failure) {
      return (failure as BridgeError).code === "unauthenticated" ? { kind: "elsewhere" } : { kind: "unknown", key };
    }
  }

  /** The app may have lost the list that the person has seen, the price may be another one, or an attempt is open. */
  async #findOffer({ id }: WelfareOffer, key: string): Promise<ExchangeOutcome> {
    const isKnown = await this.acknowledge(key);
    const offer = isKnown && this.welfare.value!.items.find((other) => other.id === id);
    if (!offer) return { kind: "notCharged", key, code: isKnown ? "gone" : "network" };
    return offer.pendingKey ? { kind: "unknown", key: offer.pendingKey } : { kind: "changed", offer };
  }

  async #readWelfare(): Promise<Welfare> {
    const welfare = await this.client.call("getWelfare");
    const isTold = (key: string | null | undefined) => Boolean(key) && this.#storage.getItem(toldName(key!)) !== null;
    const items = welfare.items.map((offer) => {
      if (!isTold(offer.pendingKey)) return offer;
      void this.#close(offer.pendingKey!);
      return { ...offer, pendingKey: null };
    });
    return { ...welfare, items };
  }

  async #close(key: string): Promise<void> {
    try {
      await this.client.call("ackRedeem", key);
      this.#storage.removeItem(toldName(key));
    } catch (error) {
      debugPrint(`activity pages: the app holds an exchange for open: ${error}`);
    }
  }
}

/** The app's latest answer to a question that the pages ask again and again. */
export class Answer<T> extends ChangeNotifier {
  #value: T | null = null;
  #hasFailed = false;
  #asked = 0;
  #heard = 0;
  readonly #ask: () => Promise<T>;
  readonly #onHeard: (value: T) => void;

  constructor(ask: () => Promise<T>, onHeard: (value: T) => void) {
    super();
    this.#ask = ask;
    this.#onHeard = onHeard;
  }

  get value(): T | null {
    return this.#value;
  }

  get hasFailed(): boolean {
    return this.#hasFailed;
  }

  /** Asks anew; what is known stays until then, and also after a failure. Answers whether it succeeded. */
  async load(): Promise<boolean> {
    const question = ++this.#asked;
    try {
      const value = await this.#ask();
      // Answers can overtake each other, and one that is outdated calls for another.
      if (question < this.#heard) return question < this.#asked || this.load();
      this.#heard = question;
      this.#value = value;
      this.#hasFailed = false;
      this.#onHeard(value);
    } catch (error) {
      debugPrint(`activity pages: ${error}`);
      this.#hasFailed = true;
    }
    this.notify();
    return !this.#hasFailed;
  }

  /** Called when something was booked: answers to earlier questions don't know of it, and no longer count. */
  outdate(): void {
    this.#heard = this.#asked + 1;
  }

  /** Changes the shown value at once, without waiting for the next answer. */
  change(changed: (value: T) => T): void {
    if (this.#value) this.#value = changed(this.#value);
    this.notify();
  }
}

function toldName(key: string): string {
  return `told ${key}`;
}

/** The hub with that day signed; the same object when it was signed before. */
function withSigned(hub: Hub, day: number): Hub {
  const { signed } = hub.sign;
  return signed.includes(day) ? hub : { ...hub, sign: { ...hub.sign, signed: [...signed, day] } };
}

/** The hub with that task claimed; the same object when it was claimed before. */
function withClaimed(hub: Hub, id: string): Hub {
  const { daily, grow, new: first } = hub.tasks;
  const isOpen = (task: Task) => task.id === id && task.state !== "claimed";
  if (![...daily, ...grow, ...first].some(isOpen)) return hub;
  const claimed = (tasks: readonly Task[]) =>
    tasks.map((task) => (isOpen(task) ? { ...task, state: "claimed" } : task));
  return { ...hub, tasks: { daily: claimed(daily), grow: claimed(grow), new: claimed(first) } };
}
