import { resolveUri } from "../formats/uri.ts";
import type { AnalyticsAccount, AnalyticsSettings } from "../platform/analytics-settings.ts";
import { fetchTextWithTimeout } from "../platform/fetch-text.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock } from "../toolkit/clock.ts";
import { AdImpressionDedupe } from "./ad-impressions.ts";
import { AnalyticsLifecycleObserver } from "./analytics-lifecycle-observer.ts";
import { AnalyticsSessionManager } from "./analytics-session-manager.ts";
import { DeviceEnvironment } from "./device-environment.ts";
import type { DeviceFacilities } from "./device-facilities.ts";
import { DeviceIdentity } from "./device-identity.ts";
import { EventCacheStore } from "./event-cache-store.ts";
import { EnvelopeIdentity } from "./event-envelope.ts";
import { EventReporter } from "./event-reporter.ts";
import { EventTypeFilter } from "./event-type-filter.ts";
import { SdkInitEvent } from "./event-types.ts";
import { guardedCollect } from "./guarded-collect.ts";
import type { EventJson, EventSink, LibraryEvent } from "./library-event.ts";
import { PageRouteObserver } from "./page-route-observer.ts";
import { PageStayTracker } from "./page-stay-tracker.ts";
import { type RemoteConfig, RemoteConfigKeeper, readRemoteConfig } from "./remote-config.ts";
import { ReportDomainManager } from "./report-domain-manager.ts";
import { type NetworkNews, RuntimeObservations } from "./runtime-observations.ts";
import { reportSessionSummary } from "./session-summary.ts";
import { SessionSummaryCollector } from "./session-summary-collector.ts";
import { validateEvent } from "./validate-event.ts";

export interface AnalyticsOptions {
  readonly platform: Pick<Platform, "messenger" | "files" | "http" | "directories">;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  readonly network: NetworkNews;
  readonly device: DeviceFacilities;
  /** The server that has the configuration. */
  readonly baseUri: string;
}

/**
 * The event library: its parts, and the way of an event through them.
 *
 * Until `start` it asks nothing, writes nothing and sends nothing; only the screens are followed.
 */
export class AnalyticsSdk implements EventSink {
  readonly identity: EnvelopeIdentity;
  readonly pages: PageRouteObserver;
  readonly #options: AnalyticsOptions;
  readonly #ads: AdImpressionDedupe;
  readonly #sessions: AnalyticsSessionManager;
  readonly #environment = new DeviceEnvironment();
  readonly #filter = new EventTypeFilter();
  readonly #device: DeviceIdentity;
  readonly #reporter: EventReporter;
  readonly #runtime: RuntimeObservations;
  readonly #lifecycle: AnalyticsLifecycleObserver;
  readonly #store: EventCacheStore;

  constructor(options: AnalyticsOptions) {
    const { platform, clock, lifecycle, network, device } = options;
    const { files, http, messenger } = platform;
    const { documents } = platform.directories;
    this.#options = options;
    const identity = new EnvelopeIdentity(clock);
    const stays = new PageStayTracker();
    const collector = new SessionSummaryCollector(device, clock);
    const sessions = new AnalyticsSessionManager(clock);
    const environment = this.#environment;
    this.identity = identity;
    this.#sessions = sessions;
    this.#ads = new AdImpressionDedupe(identity);
    this.pages = new PageRouteObserver(clock, stays, (pageKey) => this.#ads.clearAdDedupeForPage(pageKey));
    this.#device = new DeviceIdentity(files, clock, documents, messenger);
    this.#store = new EventCacheStore(files, clock, documents);
    const observers = [sessions, stays, collector];
    this.#reporter = new EventReporter({ http, clock, identity, store: this.#store, filter: this.#filter, observers });
    const common = { clock, identity, sink: this };
    this.#runtime = new RuntimeObservations({
      ...common,
      environment,
      device,
      network,
      sessionId: () => sessions.id,
    });
    this.#lifecycle = new AnalyticsLifecycleObserver({
      ...common,
      lifecycle,
      sessions,
      runtime: this.#runtime,
      currentPageKey: () => this.pages.currentPageKey,
    });

    identity.sessionId = () => sessions.currentSessionId();
    sessions.onSessionEnded = () => {
      const sources = { identity, sessions, stays, collector, environment };
      reportSessionSummary(sources, (event) => this.#send(event));
    };
    sessions.onSessionStarted = () => {
      this.#ads.clearAdDedupe();
      stays.resetForSession(sessions.id);
      this.pages.carryOver(sessions.startedAt);
      collector.resetForSession(sessions.id);
    };
  }

  /**
   * Begins to take events; false when the device can't be told from others: then nothing is reported.
   *
   * Events are stored from the first moment, but sent only when the configuration is there or took too long. Otherwise
   * a short visit while its server hangs would never be reported.
   */
  async start(account: AnalyticsAccount, settings: AnalyticsSettings): Promise<boolean> {
    const { clock, lifecycle } = this.#options;
    const { identity } = this;
    const startedAt = clock.elapsed();
    const fetching = account.hasKey ? this.#fetchPartnerAnalyticsConfig(settings) : Promise.resolve(null);
    identity.appId = account.appId;
    // However long it takes: without it nothing can be reported, and on a slow device all else waits, too.
    identity.deviceId = await this.#device.resolveDeviceId().catch(() => "");
    if (identity.deviceId === "") return false;
    identity.deviceFingerprint = await guardedCollect(clock, "", () => this.#device.readPersistedFingerprint());
    this.#sessions.startNewSession();
    this.#lifecycle.attach();
    // Otherwise the events of the last seconds would be lost with the app.
    lifecycle.onPause(() => this.#store.flush());
    lifecycle.onDetach(() => this.#store.flush());
    await this.#runtime.start();
    await this.#reportStart(startedAt);
    fetching.then((config) => this.#applyRemoteConfig(config, account)).catch(() => {});
    return true;
  }

  /** Takes an event on its way to the server. It never throws: what can't be sent is dropped. */
  track(event: LibraryEvent): void {
    try {
      this.#runtime.refreshBatteryLevel();
      const ads = this.#ads.filterReportedAdIds(event);
      if (ads && this.#send(ads.event)) this.#ads.parseReportedAdIds(ads);
    } catch {
      // A person's tap must not fail because it can't be reported.
    }
  }

  setUser(uid: string, userType: EnvelopeIdentity["userType"]): void {
    this.identity.uid = uid;
    this.identity.userType = userType;
  }

  clearUser(): void {
    this.setUser("", "normal");
  }

  /** Takes back events that haven't been sent, and deletes what the disk has of them. */
  forget(names: ReadonlySet<string>): Promise<void> {
    return this.#reporter.forget(names);
  }

  #send(event: LibraryEvent): boolean {
    const valid = validateEvent(this.identity.prepareEnvelope(event.toJson()), this.identity);
    return valid !== null && this.#reporter.enqueue(valid);
  }

  /** Null when there is none that can be read. */
  async #fetchPartnerAnalyticsConfig(settings: AnalyticsSettings): Promise<RemoteConfig | null> {
    const { platform, clock, baseUri } = this.#options;
    const url = resolveUri(baseUri, "/partner/analytics/config");
    const text = url && (await fetchTextWithTimeout(platform.http, clock, url.text));
    if (!text) return null;
    try {
      return readRemoteConfig(await settings.decryptRemoteConfig(text));
    } catch {
      return null;
    }
  }

  /** Begins to send events: those that the configuration wants, to the fastest of its servers. */
  async #applyRemoteConfig(config: RemoteConfig | null, account: AnalyticsAccount): Promise<void> {
    const { platform, clock } = this.#options;
    const { files, http } = platform;
    const common = { files, clock, directory: platform.directories.documents };
    await new RemoteConfigKeeper(files, clock, common.directory).apply(config, this.identity, this.#filter);
    await this.#reporter.restoreFromCache();
    this.#reporter.startUploadTimer();
    const onChosen = (url: string) => {
      this.#reporter.reportUrl = url;
    };
    const domains = new ReportDomainManager({ ...common, http, account, onChosen });
    await (config && config.domains.length > 0 ? domains.runSpeedTest(config.domains) : domains.runCachedSpeedTest());
  }

  /** Reports the device, and that the app has started. */
  async #reportStart(startedAt: number): Promise<void> {
    const { clock } = this.#options;
    const { identity } = this;
    const native = await guardedCollect<EventJson>(clock, {}, () => this.#device.fetchPlatformFields());
    const activationTime = await guardedCollect(clock, 0, () => this.#device.resolveActivationTime());
    this.#environment.seedDeviceEnvBase(native);
    const environment = this.#environment.buildDeviceEnv({ ...native, activation_time: activationTime });
    identity.deviceFingerprint = await guardedCollect(clock, identity.deviceFingerprint, () =>
      this.#device.resolveDeviceFingerprint(environment),
    );
    this.track(new SdkInitEvent(identity, environment));
    this.#lifecycle.reportColdStart(clock.elapsed() - startedAt, native);
  }
}
