import type { HttpClient } from "../platform/http.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import type { EventCacheStore } from "./event-cache-store.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import type { EventTypeFilter } from "./event-type-filter.ts";
import type { EventJson, EventObserver } from "./library-event.ts";
import { type QueuedEvent, queuedEventOf } from "./queued-event.ts";

const MAX_QUEUED = 5_000;
const UPLOAD_AT = 10;
const UPLOAD_EVERY_MS = 5_000;
const BATCH = 500;
const MAX_EVENT_BYTES = 300 * 1024;
const MAX_BODY_BYTES = 5 * 1024 * 1024;
const ANSWER_LIMIT_MS = 50_000;
const SAME_ID_MS = 1_100;
const [FIRST_RETRY_MS, LAST_RETRY_MS, MAX_RETRY_STEPS] = [2_000, 60_000, 5];

export interface EventReporterOptions {
  readonly http: Pick<HttpClient, "send">;
  readonly clock: Clock;
  readonly identity: EnvelopeIdentity;
  readonly store: EventCacheStore;
  readonly filter: EventTypeFilter;
  /** Hear of each event that is taken, in this order. */
  readonly observers: readonly EventObserver[];
}

/**
 * Sends events to the server, in batches and in their order, and again until the server has confirmed them.
 *
 * The queue holds what is still to be sent; the store has the same on disk.
 */
export class EventReporter {
  /** Where events go; null until a server has been chosen. */
  reportUrl: string | null = null;
  readonly #options: EventReporterOptions;
  #queue: QueuedEvent[] = [];
  /** When each event was taken, by its id. Old ones are dropped now and then: doing it each time would take long. */
  #recentIds = new Map<string, number>();
  #recentSince = 0;
  #running: Promise<void> = Promise.resolve();
  #next: Promise<void> | null = null;
  #batchSize = BATCH;
  #retries = 0;
  #retryTimer: Timer | null = null;
  /** The last request was sent and failed. Requests cost data, so only the retry timer sends the next one. */
  #mustWait = false;

  constructor(options: EventReporterOptions) {
    this.#options = options;
  }

  get queueLength(): number {
    return this.#queue.length;
  }

  /** Takes an event that has passed its checks; false when it is dropped. */
  enqueue(json: EventJson): boolean {
    const { clock, store, filter, observers } = this.#options;
    const event = queuedEventOf(json);
    if (event.bytes > MAX_EVENT_BYTES) return false;
    if (!filter.isEnabled(event.name)) return false;
    if (this.#queue.length >= MAX_QUEUED) {
      void this.uploadPending();
      return false;
    }
    const now = clock.elapsed();
    const isRecent = (takenAt: number | undefined) => takenAt !== undefined && now - takenAt <= SAME_ID_MS;
    if (isRecent(this.#recentIds.get(event.id))) return false;
    if (!isRecent(this.#recentSince)) {
      this.#recentIds = new Map([...this.#recentIds].filter(([, takenAt]) => isRecent(takenAt)));
      this.#recentSince = now;
    }
    this.#recentIds.set(event.id, now);
    this.#queue.push(event);
    for (const observer of observers) observer.observeEvent(json);
    // At once: the session that it sums up has ended, so nobody could make it again.
    if (event.name === "app_session_summary") void store.appendSync(event);
    else store.append(event);
    this.#uploadWhenMany();
    return true;
  }

  /**
   * Goes on with what earlier runs have left. By now it must be known which events are wanted: until then all are taken,
   * and here the others are dropped.
   */
  async restoreFromCache(): Promise<void> {
    const { store, filter } = this.#options;
    const unwanted = this.#queue.filter(({ name }) => !filter.isEnabled(name));
    this.#queue = this.#queue.filter(({ name }) => filter.isEnabled(name));
    await store.addTombstones(unwanted.map(({ id }) => id));
    const events = await store.load((name) => filter.isEnabled(name));
    const queued = new Set(this.#queue.map(({ id }) => id));
    // A damaged file may hold one that no request can carry: it would be tried for ever.
    const missing = events.filter(({ id, bytes }) => !queued.has(id) && bytes <= MAX_EVENT_BYTES);
    this.#queue = [...missing.slice(0, MAX_QUEUED - this.#queue.length), ...this.#queue];
  }

  startUploadTimer(): void {
    this.#options.clock.every(UPLOAD_EVERY_MS, () => void this.uploadPending());
  }

  /** Sends the oldest events. One upload runs at a time, and all who ask for another meanwhile share it. */
  uploadPending(): Promise<void> {
    if (this.#queue.length === 0 || this.reportUrl === null) return Promise.resolve();
    this.#next ??= this.#running.then(() => {
      this.#next = null;
      this.#running = this.#upload().catch(() => {});
      return this.#running;
    });
    return this.#next;
  }

  /** Takes events out that aren't to be sent any more, from the disk as well. */
  async forget(names: ReadonlySet<string>): Promise<void> {
    const drop = () => {
      this.#queue = this.#queue.filter(({ name }) => !names.has(name));
    };
    drop();
    await this.#options.store.forget(names);
    // Events of earlier runs may just have been on their way from the disk.
    drop();
  }

  #uploadWhenMany(): void {
    if (this.#queue.length >= UPLOAD_AT) void this.uploadPending();
  }

  async #upload(): Promise<void> {
    if (this.#mustWait) return;
    const { store } = this.#options;
    const chosen = this.#nextBatch();
    await store.flush();
    // `forget` may have taken some of them back meanwhile.
    const queued = new Set(this.#queue);
    const batch = chosen.filter((event) => queued.has(event));
    if (batch.length === 0 || this.reportUrl === null) return;
    try {
      const status = await this.#send(this.reportUrl, `[${batch.map(({ text }) => text).join(",")}]`);
      if (status !== 200) throw new Error(`status ${status}`);
    } catch (error) {
      this.#mustWait = !hasCode(error, "unreachable");
      this.#retryLater();
      return;
    }
    const ids = new Set(batch.map(({ id }) => id));
    this.#queue = this.#queue.filter(({ id }) => !ids.has(id));
    this.#batchSize = BATCH;
    this.#retries = 0;
    this.#retryTimer?.cancel();
    await store.addTombstones([...ids]);
  }

  /** As many of the oldest events as one request may carry. */
  #nextBatch(): readonly QueuedEvent[] {
    this.#signIfMissing();
    for (;;) {
      const batch = this.#queue.slice(0, this.#batchSize);
      const bytes = batch.reduce((sum, event) => sum + event.bytes + 1, 1);
      if (bytes <= MAX_BODY_BYTES) return batch;
      this.#batchSize = Math.ceil(batch.length / 2);
    }
  }

  /** Events from before there was a key get their signature now. */
  #signIfMissing(): void {
    const { identity } = this.#options;
    if (identity.signingKey === "") return;
    for (const [place, event] of this.#queue.slice(0, this.#batchSize).entries()) {
      if (!event.isSigned) this.#queue[place] = queuedEventOf(identity.prepareEnvelope(JSON.parse(event.text)));
    }
  }

  async #send(url: string, body: string): Promise<number> {
    const response = await this.#options.http.send({
      method: "POST",
      url,
      headers: [["Content-Type", "application/json; charset=utf-8"]],
      body,
      headTimeoutMs: ANSWER_LIMIT_MS,
    });
    // Only the status counts, and an answer that is left open would keep its connection.
    response.close();
    return response.status;
  }

  #retryLater(): void {
    this.#retries = Math.min(this.#retries + 1, MAX_RETRY_STEPS);
    this.#retryTimer?.cancel();
    const delay = Math.min(FIRST_RETRY_MS * 2 ** this.#retries, LAST_RETRY_MS);
    this.#retryTimer = this.#options.clock.after(delay, () => {
      this.#mustWait = false;
      void this.uploadPending();
    });
  }
}
