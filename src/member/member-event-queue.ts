import { ApiException } from "../backend/api-exception.ts";
import { randomHexId } from "../backend/request-ids.ts";
import { type MemberEventName, memberEventRecorder } from "../base/member-events.ts";
import { JsonFileStore, readJsonFile } from "../data/json-file-store.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { sha256Hex } from "../formats/hashes.ts";
import { membersOf } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import { Retry } from "../sync/retry.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

/** Something that a member has done and may be rewarded for. */
interface MemberEvent {
  readonly event: string;
  readonly id: string;
}

export interface MemberEventServices {
  readonly files: Files;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  /** Nothing is recorded or sent while it is null. */
  readonly currentUser: ValueListenable<unknown>;
  send(event: string, id: string): Promise<void>;
}

const MOST_KEPT = 200;

/**
 * Tells the server what members do elsewhere in the app: searches, films, the drive.
 *
 * Events wait in a file until the server has taken them, however long there is no network. An id counts once: the last
 * ones that were sent are remembered, and the server knows them too, in case an answer gets lost.
 */
export class MemberEventQueue {
  readonly #services: MemberEventServices;
  readonly #file: JsonFileStore;
  /** The id of this installation. */
  #install = randomHexId().slice(0, 16);
  /** The oldest first, like `#sent`. */
  #queue: readonly MemberEvent[] = [];
  #sent: readonly string[] = [];
  /** The day of the counters. */
  #date = "";
  #counters = new Map<string, number>();
  readonly #retry: Retry;
  #sending: Promise<void> | null = null;

  private constructor(path: string, services: MemberEventServices) {
    this.#services = services;
    this.#file = new JsonFileStore(path, services);
    this.#retry = new Retry(services.clock, () => this.flush());
  }

  /** Reads what the last run has left. */
  static async open(path: string, services: MemberEventServices): Promise<MemberEventQueue> {
    const queue = new MemberEventQueue(path, services);
    queue.#adopt(await readJsonFile(services.files, path));
    await queue.#save();
    services.currentUser.subscribe(() => queue.flush());
    return queue;
  }

  get installId(): string {
    return this.#install;
  }

  /** Takes the events of the whole app, and sends what has waited when the app comes to the front. */
  installInApp(): void {
    const { clock, lifecycle } = this.#services;
    memberEventRecorder.install((name, subject) => {
      const id = subject === null ? this.makeId(name) : idOfSubject(name, subject, clock.now());
      logFailure(this.add(name, id), "member event: ");
    });
    lifecycle.onResume(() => this.flush());
    this.flush();
  }

  /** An id for something that counts each time. */
  makeId(event: string): string {
    const today = dayKey(this.#services.clock.now());
    if (today !== this.#date) {
      this.#date = today;
      this.#counters.clear();
    }
    const number = (this.#counters.get(event) ?? 0) + 1;
    this.#counters.set(event, number);
    return normaliseEventId(`${today}_${this.#install}_${number}`);
  }

  async add(event: string, id: string): Promise<void> {
    const isKnown =
      this.#sent.includes(sentKey({ event, id })) || this.#queue.some((one) => isSame(one, { event, id }));
    if (!this.#isEnabled || isKnown) return;
    this.#queue = [...this.#queue, { event, id }].slice(-MOST_KEPT);
    await this.#save();
    await this.sendOnce();
  }

  /** Sends the waiting events. Whoever calls meanwhile waits for the same run. */
  sendOnce(): Promise<void> {
    this.#sending ??= this.#send().finally(() => {
      this.#sending = null;
      // An event may have been added just after the last one was sent.
      if (this.#queue.length > 0 && this.#isEnabled && !this.#retry.isWaiting) this.flush();
    });
    return this.#sending.then(() => this.#save());
  }

  flush(): void {
    logFailure(this.sendOnce(), "member events: ");
  }

  get #isEnabled(): boolean {
    return this.#services.currentUser.value !== null;
  }

  async #send(): Promise<void> {
    while (this.#queue[0] && this.#isEnabled) {
      const next = this.#queue[0];
      try {
        await this.#services.send(next.event, next.id);
        this.#sent = [...this.#sent, sentKey(next)].slice(-MOST_KEPT);
      } catch (error) {
        // The session has ended meanwhile: the event is sent after the next sign-in.
        if (!this.#isEnabled) break;
        if (!isRefusal(error)) {
          this.#retry.schedule();
          return;
        }
      }
      // Not simply the first: a full queue may have dropped the event meanwhile.
      this.#queue = this.#queue.filter((one) => one !== next);
    }
    this.#retry.reset();
  }

  #save(): Promise<void> {
    return this.#file.flush(() => ({
      queue: this.#queue,
      install: this.#install,
      sent: this.#sent,
      counter: { date: this.#date, ...Object.fromEntries(this.#counters) },
    }));
  }

  #adopt(json: unknown): void {
    const { install, queue, sent, counter } = membersOf(json) ?? {};
    if (typeof install === "string" && install !== "") this.#install = install;
    const isEvent = (one: unknown): one is MemberEvent =>
      typeof membersOf(one)?.event === "string" && typeof membersOf(one)?.id === "string";
    if (Array.isArray(queue)) this.#queue = queue.filter(isEvent).map(({ event, id }) => ({ event, id }));
    if (Array.isArray(sent)) this.#sent = sent.filter((key) => typeof key === "string");
    const { date, ...counters } = membersOf(counter) ?? {};
    if (typeof date !== "string") return;
    this.#date = date;
    this.#counters = new Map(
      Object.entries(counters).filter((entry): entry is [string, number] => Number.isInteger(entry[1])),
    );
  }
}

/** The form that the server takes; any other text becomes a hash of it. */
export function normaliseEventId(text: string): string {
  return /^[\w-]{8,64}$/.test(text) ? text : sha256Hex(text).slice(0, 32);
}

/** The local day, as 2026-01-02. */
export function dayKey(time: number): string {
  return formatIsoDate(time, "date");
}

/** The same for all times that a content is shared on one day: it counts once. */
export function shareEventId(content: string, time: number): string {
  return normaliseEventId(`${sha256Hex(content).slice(0, 16)}_${dayKey(time)}`);
}

/** What is shared gets the day of today in its id; the id of a played film has its day already. */
function idOfSubject(name: MemberEventName, subject: string, now: number): string {
  return name === "content_shared" ? shareEventId(subject, now) : normaliseEventId(subject);
}

function sentKey({ event, id }: MemberEvent): string {
  return `${event}:${id}`;
}

function isSame(a: MemberEvent, b: MemberEvent): boolean {
  return a.event === b.event && a.id === b.id;
}

/** Whether the server will never take the event. A 401 is about the session, which may only need to be renewed. */
function isRefusal(error: unknown): boolean {
  const status = error instanceof ApiException ? (error.httpStatus ?? 0) : 0;
  return status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}
