import type { AnalyticsSettings } from "../platform/analytics-settings.ts";
import { remoteService } from "../platform/remote-service.ts";
import { type BrandEvent, BrandEventSink } from "../reporting/brand-events.ts";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";
import { type AnalyticsOptions, AnalyticsSdk } from "./analytics-sdk.ts";
import type { LibraryEvent } from "./library-event.ts";
import { AnalyticsPageContext, type LibraryEventRequest, mapBrandEvent, requestedEvents } from "./map-brand-event.ts";

const MAX_PENDING = 200;

/** Events that hold the words of a search. */
const searchEvents: ReadonlySet<string> = new Set(["keyword_search", "keyword_click"]);

/**
 * Takes what the app reports and hands it to the event library.
 *
 * It is there from the beginning, but the library starts only when the person has agreed. Until then events wait.
 */
export class AnalyticsBridge {
  /** Settles when events are taken, which may be never. */
  readonly ready: Promise<void>;
  readonly #sdk: AnalyticsSdk;
  readonly #settings: AnalyticsSettings;
  readonly #context = new AnalyticsPageContext();
  readonly #setReady: () => void;
  #state: "pending" | "ready" | "disabled" = "pending";
  #pending: LibraryEventRequest[] = [];
  #hasStarted = false;

  constructor(options: AnalyticsOptions) {
    this.#sdk = new AnalyticsSdk(options);
    this.#settings = remoteService<AnalyticsSettings>(options.platform.messenger, "analytics");
    const { promise, resolve } = Promise.withResolvers<void>();
    this.ready = promise;
    this.#setReady = resolve;
  }

  /** Follows the app's screens. */
  get pages() {
    return this.#sdk.pages;
  }

  /** To be called as soon as the person agrees to what the app says about their data. Later calls do nothing. */
  start(): void {
    if (this.#hasStarted) return;
    this.#hasStarted = true;
    void this.#start();
  }

  receive(event: BrandEvent): void {
    if (this.#state === "disabled") return;
    this.#guard(() => {
      const request = mapBrandEvent(event, this.#context);
      if (!request) return;
      if (this.#state === "ready") this.#dispatchLibraryEvent(request);
      else this.#keep(request);
    });
  }

  /** Deletes the events that hold searches. Called when the person clears the history. */
  async forgetSearches(): Promise<void> {
    this.#pending = this.#pending.filter(({ name }) => !searchEvents.has(name));
    await this.#sdk.forget(searchEvents);
  }

  async #start(): Promise<void> {
    try {
      const account = await this.#settings.account();
      const isReady = account !== null && (await this.#sdk.start(account, this.#settings));
      this.#state = isReady ? "ready" : "disabled";
      if (!isReady) debugPrint("analytics sdk not ready, events disabled");
    } catch (error) {
      this.#state = "disabled";
      debugPrint(`analytics init failed: ${errorName(error)}`);
    }
    const pending = this.#pending.splice(0);
    if (this.#state !== "ready") return;
    for (const request of pending) this.#guard(() => this.#dispatchLibraryEvent(request));
    this.#setReady();
  }

  /** Who is signed in counts for all events to come, so that is dropped last. */
  #keep(request: LibraryEventRequest): void {
    if (this.#pending.length >= MAX_PENDING) {
      const oldest = this.#pending.findIndex(({ name }) => !name.startsWith("@"));
      if (oldest < 0) return;
      this.#pending.splice(oldest, 1);
    }
    this.#pending.push(request);
  }

  #dispatchLibraryEvent(request: LibraryEventRequest): void {
    if (request.name === "@logout") this.#sdk.clearUser();
    else if (request.name === "@login") {
      this.#sdk.setUser(request.parameters.uid, request.parameters.vip ? "vip" : "normal");
    } else {
      // The compiler can't see that name and parameters belong together, although their type says so.
      const Event = requestedEvents[request.name] as new (...args: [unknown, unknown]) => LibraryEvent;
      this.#sdk.track(new Event(this.#sdk.identity, request.parameters));
    }
  }

  #guard(step: () => void): void {
    try {
      step();
    } catch (error) {
      debugPrint(`analytics event dropped: ${errorName(error)}`);
    }
  }
}

/** From now on the app's reports are taken. Call it before anything is reported that must not be lost. */
export function startAnalyticsBridge(options: AnalyticsOptions): AnalyticsBridge {
  const bridge = new AnalyticsBridge(options);
  BrandEventSink.install((event) => bridge.receive(event));
  return bridge;
}
