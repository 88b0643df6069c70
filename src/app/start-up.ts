import { AccountManager } from "../account/account-manager.ts";
import { AgeGate, loadAgeGate } from "../account/age-gate.ts";
import { SecureAccountStore } from "../account/secure-account-store.ts";
import { type AnalyticsBridge, startAnalyticsBridge } from "../analytics/analytics-bridge.ts";
import type { DeviceFacilities } from "../analytics/device-facilities.ts";
import type { ArmorController } from "../armor/armor-controller.ts";
import { openArmorIfEnabled } from "../armor/open-armor.ts";
import { resolveApiEndpoint } from "../backend/api-endpoint.ts";
import { BackendClient } from "../backend/backend-client.ts";
import { publishAppForeground } from "../base/app-foreground.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import { apiLanguageCode, localeForLanguageTag } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { loadBrandPack } from "../brand/brand-pack-reader.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { AppDatabase } from "../data/app-database.ts";
import { AppServices, installAppServices } from "../data/app-services.ts";
import { openAppDatabaseConnection } from "../data/database-connection.ts";
import { initFaviconStore } from "../data/favicon-store.ts";
import { NetWorker } from "../data/net-worker.ts";
import { startDownloads } from "../downloads/open-downloads.ts";
import { DriveUploadManager } from "../drive/uploads/drive-upload-manager.ts";
import type { PageHosts } from "../extensions/page-hosts.ts";
import { restoreLocalPageOrigins, startExtensionsAtLaunch } from "../extensions/start-extensions.ts";
import { startFeed } from "../feed/feed.ts";
import { FeedCollections } from "../feed/feed-collections.ts";
import { HomeChannels } from "../feed/home-channels.ts";
import { type HomeParts, startHome } from "../home/start-home.ts";
import { HomeFeeds } from "../home/titles/home-feed.ts";
import { type Member, startMember } from "../member/start-member.ts";
import { appFilesDir, connectAppShell, fetchDeviceInfo } from "../platform/app-shell.ts";
import type { EngineCapabilities } from "../platform/engine/engine-messages.ts";
import type { Platform } from "../platform/platform.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { RecentSearchStore } from "../search/recent-searches.ts";
import { SettingsStore } from "../settings/settings-store.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { openSniffer } from "../sniffer/open-sniffer.ts";
import type { SnifferController } from "../sniffer/sniffer-controller.ts";
import { type Sync, startSync } from "../sync/start-sync.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { keepSiteIcons } from "../tabs/site-icons.ts";
import { TabThumbnails } from "../tabs/tab-thumbnails.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { RouteStack } from "../toolkit/route-stack.ts";
import { resolveLocale } from "./app-locale.ts";
import { firstTouchAttribution, reportInstallOnce } from "./install-attribution.ts";

/** What lives as long as the app and is handed to its screens. */
export interface AppParts {
  readonly platform: Platform;
  readonly database: AppDatabase;
  readonly settings: SettingsStore;
  readonly engine: EngineHost;
  readonly capabilities: EngineCapabilities;
  readonly thumbnails: TabThumbnails;
  readonly accounts: AccountManager;
  readonly sync: Sync;
  /** The screens, from the browser page up: observers join it before the first one is shown. */
  readonly routes: RouteStack;
  readonly home: HomeParts;
  readonly member: Member;
  readonly analytics: AnalyticsBridge;
  /** When the app's own web pages can be shown. */
  readonly pageHosts: PageHosts;
  readonly drive: DriveUploadManager;
  /** Null where the page engine can't tell what pages load. */
  readonly sniffer: SnifferController | null;
  /** Null where the brand has none. */
  readonly armor: ArmorController | null;
  /** The app's own files lie in here; null where the shell has no place for them. */
  readonly filesDir: string | null;
}

export interface StartUpOptions {
  readonly apiEnvironment: string;
  /** Where the ads of the brand's partner come from, or "". */
  readonly partnerAds: string;
  /** Whether bytes from the web are a picture that the app may show as an icon. */
  readonly isIcon: (bytes: Uint8Array) => Promise<boolean>;
  readonly device: DeviceFacilities;
  /** Settles when the first screen stands there: what it doesn't need begins only then. */
  readonly shown: Promise<void>;
}

/** Without this part the app can't run. */
export class StartUpError extends Error {
  override readonly name = "StartUpError";
  readonly part: "brand" | "data" | "engine";

  constructor(part: StartUpError["part"], cause: unknown) {
    super(errorText(cause), { cause });
    this.part = part;
  }
}

/**
 * Creates every long-lived service, in an order in which each finds what it needs.
 *
 * A service joins with one line at its place: `needed` when the app can't run without it, `optional` when it is
 * then left out, `logFailure` when nothing has to wait for it.
 */
export async function startUp(
  platform: Platform,
  { apiEnvironment, partnerAds, isIcon, device, shown }: StartUpOptions,
): Promise<AppParts> {
  publishAppForeground(appLifecycle);
  connectAppShell(platform.messenger);
  // These take their time on the host and need nothing from here: they run beside the first steps, which tell of
  // their failures where they wait for them.
  const connection = openAppDatabaseConnection(platform);
  const database = new AppDatabase(connection);
  const smallStores = [
    WatchProgressStore.instance,
    FeedCollections.shared,
    HomeChannels.shared,
    RecentSearchStore.instance,
  ];
  appLifecycle.onPause(() => WatchProgressStore.instance.saveWaiting());
  const storedSettings = SettingsStore.load(database, [
    loadAgeGate,
    restoreLocalPageOrigins,
    ...smallStores.map((store) => (table: SettingsTable) => store.load(table)),
  ]);
  storedSettings.catch(() => {});
  const engine = EngineHost.start(platform.messenger);
  engine.capabilities().catch(() => {});
  const deviceInfo = fetchDeviceInfo();

  await needed("brand", "brand pack", () => loadBrandPack(platform));
  const endpoint = await needed("brand", "server", () => resolveApiEndpoint(BrandPack.current, apiEnvironment));
  const accounts = new AccountManager({
    client: new BackendClient({ http: platform.http, endpoint, clock: systemClock }),
    store: new SecureAccountStore(platform.secureStore),
    clock: systemClock,
    deviceInfo: await deviceInfo,
    firstTouchSource: async () => firstTouchAttribution(database, (await member.events)?.installId ?? null),
    clearAccountBookmarks: (accountId) => database.clearAccountBookmarks(accountId),
  });
  const analytics = startAnalyticsBridge({
    platform,
    clock: systemClock,
    lifecycle: appLifecycle,
    network: engine,
    device,
    baseUri: endpoint.baseUri,
  });
  const session = accounts.restoreSession();
  const filesDir = await optional("files directory", appFilesDir);
  const hasAds = partnerAds !== "";
  const member = startMember({ platform, accounts, clock: systemClock, lifecycle: appLifecycle, filesDir, hasAds });
  const netWorker = new NetWorker(platform.workers, systemClock);
  const favicons = await optional("site icons", async () => {
    if (filesDir === null) return null;
    const options = { platform, netWorker, clock: systemClock, isDecodableImage: isIcon };
    return initFaviconStore(fileInDir(filesDir, "favicons"), options);
  });
  if (favicons) keepSiteIcons(engine, favicons);
  installAppServices(new AppServices(database, favicons, netWorker));
  const settings = await needed("data", "settings", () => storedSettings);
  accounts.client.language = () => languageOf(settings);
  const common = { platform, clock: systemClock, lifecycle: appLifecycle, filesDir, language: languageOf(settings) };
  const feed = startFeed({ ...common, netWorker });
  const feeds = feed && new HomeFeeds(feed, systemClock);
  const openingHome = startHome({ ...common, database, settings, accounts, member, feeds, partnerAds });
  const openingArmor = openArmorIfEnabled(BrandPack.current, platform, engine);
  const openingSniffer = openSniffer(platform, filesDir, engine, settings);
  if (settings.onboardingDone) void shown.then(() => analytics.start());
  logFailure(reportInstallOnce(database, settings.onboardingDone, analytics.ready), "install attribution: ");
  await timed("account", () => session);
  AgeGate.instance.followAccount(accounts);
  const drive = new DriveUploadManager({ platform, accounts, netWorker, clock: systemClock, network: engine });
  const capabilities = await needed("engine", "page engine", () => engine.capabilities());
  const pageHosts = startExtensionsAtLaunch({
    platform,
    engine,
    table: database,
    clock: systemClock,
    filesDir,
    hasExtensions: capabilities.extensions,
    begin: shown,
  });
  startDownloads(platform, filesDir, settings, engine);
  const sniffer = await timed("sniffer", () => openingSniffer);
  if (sniffer && BrandPack.current.isFeatureEnabled(FeatureFlags.drive)) sniffer.host.drive = drive;
  const armor = await timed("armor", () => openingArmor);
  const home = await timed("home page", () => openingHome);
  const thumbnails = new TabThumbnails(platform, connection, systemClock);
  const sync = await timed("sync", () => startSync({ accounts, database, settings, clock: systemClock }));
  const routes = new RouteStack({ homeName: "main" });
  routes.addObserver(analytics.pages);
  return {
    platform,
    database,
    settings,
    engine,
    capabilities,
    thumbnails,
    accounts,
    filesDir,
    sync,
    routes,
    armor,
    sniffer,
    home,
    member,
    analytics,
    pageHosts,
    drive,
  };
}

/** The language in which the servers are asked to answer. */
function languageOf({ effectiveLanguage }: SettingsStore): "zh-CN" | "en" {
  const locale = resolveLocale(effectiveLanguage && localeForLanguageTag(effectiveLanguage), deviceFacts.value.locales);
  return apiLanguageCode(locale.language);
}

async function needed<T>(part: StartUpError["part"], name: string, work: () => Promise<T> | T): Promise<T> {
  try {
    return await timed(name, work);
  } catch (error) {
    throw new StartUpError(part, error);
  }
}

/** Null when it fails. */
async function optional<T>(name: string, work: () => Promise<T>): Promise<T | null> {
  try {
    return await timed(name, work);
  } catch (error) {
    debugPrint(`started without ${name}: ${errorText(error)}`);
    return null;
  }
}

/** Leaves the time that a step takes in the browser's own performance timeline. */
export async function timed<T>(name: string, work: () => Promise<T> | T): Promise<T> {
  const start = performance.now();
  const result = await work();
  performance.measure(`start-up: ${name}`, { start, end: performance.now() });
  return result;
}
