import type { Clock } from "../toolkit/clock.ts";
import type { EventJson, EventObserver } from "./library-event.ts";

const IDLE_LIMIT_MS = 30 * 60_000;

/** Events that come without the person doing anything. */
const idleEvents = new Set(["sdk_init", "network_state_change", "app_session_summary", "navigation", "page_lifecycle"]);
const activeLifecycleKeys = new Set(["cold_start", "web_load", "warm_start", "foreground"]);

/**
 * Says to which session an event belongs. A session is over when nothing has happened, or the app was out of sight, for
 * more than half an hour. No timer watches that: whoever asks for the id next begins the new session.
 */
export class AnalyticsSessionManager implements EventObserver {
  /** Called in the middle of the change, while the old session is still the current one. */
  onSessionEnded: () => void = () => {};
  /** Called when the new one has begun. */
  onSessionStarted: () => void = () => {};
  readonly #clock: Clock;
  #id = "";
  #startedAt = 0;
  #lastActivity = 0;
  #hiddenSince: number | null = null;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** The current session; "" before the first one. Unlike `currentSessionId`, this never begins a session. */
  get id(): string {
    return this.#id;
  }

  get startedAt(): number {
    return this.#startedAt;
  }

  /** How long the current session has lasted. */
  get sessionDurationMs(): number {
    return this.#id === "" ? 0 : Math.max(this.#clock.now() - this.#startedAt, 0);
  }

  /** The id for an event that is made now. */
  currentSessionId(): string {
    if (this.#isNewSessionDue()) this.startNewSession();
    return this.#id;
  }

  startNewSession(): void {
    if (this.#id !== "") this.onSessionEnded();
    const now = this.#clock.now();
    this.#id = crypto.randomUUID().replaceAll("-", "");
    this.#startedAt = this.#lastActivity = now;
    this.onSessionStarted();
  }

  /** When a session that ends now has really ended. */
  get sessionEndTime(): number {
    return Math.min(Math.max(this.#startedAt, this.#lastActivity) + IDLE_LIMIT_MS, this.#clock.now());
  }

  markBackground(): void {
    this.#hiddenSince = this.#clock.now();
  }

  resumeFromBackground(): void {
    const now = this.#clock.now();
    if (this.#hiddenSince !== null && now - this.#hiddenSince > IDLE_LIMIT_MS) this.startNewSession();
    else this.#lastActivity = now;
    this.#hiddenSince = null;
  }

  /** Whatever a person does keeps the session alive. */
  observeEvent({ event, payload }: EventJson): void {
    const isActivity =
      event === "app_lifecycle"
        ? activeLifecycleKeys.has(String((payload as EventJson).lifecycle_event_key))
        : !idleEvents.has(String(event));
    if (isActivity) this.#lastActivity = this.#clock.now();
  }

  #isNewSessionDue(): boolean {
    if (this.#id === "") return true;
    const now = this.#clock.now();
    if (this.#hiddenSince !== null && now - this.#hiddenSince > IDLE_LIMIT_MS) {
      this.#hiddenSince = null;
      return true;
    }
    return now - this.#lastActivity > IDLE_LIMIT_MS;
  }
}
