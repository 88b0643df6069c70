/*
 * Turns state changes of the app into `app_lifecycle` events for a sink. `attach` starts the time
 * in front and subscribes. After that a pause and the next resume work as a pair: the pause notes
 * when the app went out of sight, and the resume measures from there. Both also tell the session
 * manager, and the order of telling and reporting settles which session gets an event.
 */
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { AnalyticsSessionManager } from "./analytics-session-manager.ts";
import { intField } from "./device-environment.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import { type EventJson, type EventSink, LibraryEvent, sortedJson } from "./library-event.ts";
import type { RuntimeObservations } from "./runtime-observations.ts";

export class AppLifecycleEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, key: string, details: EventJson) {
    super(identity, "app_lifecycle", { lifecycle_event_key: key, ...details }, [key, sortedJson(details)]);
  }
}

export interface LifecycleOptions {
  readonly lifecycle: AppLifecycle;
  readonly clock: Clock;
  readonly identity: EnvelopeIdentity;
  readonly sessions: AnalyticsSessionManager;
  readonly runtime: RuntimeObservations;
  readonly currentPageKey: () => string;
  readonly sink: EventSink;
}

/** Reports that the app starts, comes to the front, rests and ends. */
export class AnalyticsLifecycleObserver {
  readonly #options: LifecycleOptions;
  #inFrontSince = 0;
  #hiddenSince: number | null = null;
  #foregrounds = { sessionId: "", count: 0 };

  constructor(options: LifecycleOptions) {
    this.#options = options;
  }

  attach(): void {
    const { lifecycle, clock } = this.#options;
    // Set before the subscription, as the first pause may come without a resume before it:
    // attached at 1_000 and paused at 6_000 gives 5_000 ms in front.
    this.#inFrontSince = clock.now();
    lifecycle.subscribe(() => {
      if (lifecycle.state === "resumed") this.#onResumed();
      else if (lifecycle.state === "paused") this.#onPaused();
      else if (lifecycle.state === "detached") this.#onDetached();
    });
  }

  reportColdStart(durationMs: number, { last_exit_type: lastExit, boot_time: bootTime }: EventJson): void {
    const exit = String(lastExit ?? "").trim();
    this.#report("cold_start", {
      cold_start_duration_ms: Math.max(Math.round(durationMs), 0),
      last_exit_type: ["normal", "killed", "crash"].includes(exit) ? exit : "unknown",
      boot_time: Math.max(intField(bootTime, 0), 0),
    });
  }

  #onResumed(): void {
    const { clock, sessions, runtime } = this.#options;
    const now = clock.now();
    // Comes before the reports: after more than half an hour out of sight it begins a new session,
    // and `warm_start` then belongs to that one. The hidden time isn't lost by this, as
    // `#hiddenSince` is kept here, too.
    sessions.resumeFromBackground();
    // Null before the first pause, so a resume right after the start isn't reported as a return.
    if (this.#hiddenSince !== null) {
      const hiddenMs = Math.max(now - this.#hiddenSince, 0);
      this.#report("warm_start", { background_duration_ms: hiddenMs, resume_reason: "unknown" });
      this.#report("foreground", { foreground_count_in_sid: this.#foregroundCountInSession(), is_foreground: 1 });
    }
    this.#hiddenSince = null;
    this.#inFrontSince = now;
    runtime.refreshBatteryLevel({ force: true });
    runtime.refreshRuntime();
  }

  #onPaused(): void {
    const { clock, sessions, currentPageKey } = this.#options;
    const now = clock.now();
    this.#report("background", {
      is_foreground: 0,
      foreground_duration_ms: Math.max(now - this.#inFrontSince, 0),
      last_active_page_key: currentPageKey(),
    });
    sessions.markBackground();
    this.#hiddenSince = now;
  }

  #onDetached(): void {
    const { clock, sessions, currentPageKey } = this.#options;
    // `terminate_ts` is in whole seconds, unlike the durations, which are in ms.
    this.#report("terminate", {
      last_active_page_key: currentPageKey(),
      terminate_type: "unknown",
      session_duration_ms: sessions.sessionDurationMs,
      terminate_ts: Math.floor(clock.now() / 1000),
    });
  }

  #foregroundCountInSession(): number {
    const { id } = this.#options.sessions;
    // A changed id begins again at 1; a third return in the same session gives 3.
    const count = this.#foregrounds.sessionId === id ? this.#foregrounds.count + 1 : 1;
    this.#foregrounds = { sessionId: id, count };
    return count;
  }

  #report(key: string, details: EventJson): void {
    const { identity, sink } = this.#options;
    sink.track(new AppLifecycleEvent(identity, key, details));
  }
}
