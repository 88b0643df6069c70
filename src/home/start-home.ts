import type { AccountManager } from "../account/account-manager.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { createPlacementManager } from "../feed/ads/placements.ts";
import type { MemberSnapshot } from "../member/member-snapshot.ts";
import type { Member } from "../member/start-member.ts";
import type { Platform } from "../platform/platform.ts";
import { HotSearchService } from "../search/hot-searches.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { HomeAds } from "./ad-host-state.ts";
import { HomeConfigService } from "./home-config.ts";
import { HomeLayout } from "./home-layout.ts";
import { HomeShortcuts } from "./shortcuts/home-shortcuts.ts";
import type { HomeFeeds } from "./titles/home-feed.ts";

/** What lives as long as the app and stands behind every home page. */
export interface HomeParts {
  /** Null when the brand has no content feed. */
  readonly feeds: HomeFeeds | null;
  /** Null when the brand has no source of hot searches. */
  readonly hotSearches: HotSearchService | null;
  readonly layout: ValueListenable<HomeLayout>;
  readonly shortcuts: HomeShortcuts;
  readonly ads: HomeAds;
  /** What there is to say of the member's points. */
  readonly member: ValueListenable<MemberSnapshot | null>;
  /** The person wants to be at the top of the home page that they are looking at. */
  readonly returnsToTop: BroadcastStream<void>;
}

export interface HomeOptions {
  readonly platform: Platform;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  readonly database: AppDatabase;
  readonly settings: SettingsStore;
  readonly accounts: AccountManager;
  readonly member: Pick<Member, "benefits" | "entitlementChanges" | "snapshot">;
  readonly feeds: HomeFeeds | null;
  /** For the app's own files. */
  readonly filesDir: string | null;
  /** "zh-CN" or "en": what the first page will want is asked for at once. */
  readonly language: string;
  /** Where the ads of the brand's partner come from, or "". */
  readonly partnerAds: string;
}

/** Settles when the first page has all that it begins with; the servers answer later. */
export async function startHome(options: HomeOptions): Promise<HomeParts> {
  const { platform, clock, database, accounts, member, feeds, partnerAds } = options;
  const builtIn = HomeLayout.builtIn(BrandPack.current.homeTemplate, feeds !== null);
  const config = new HomeConfigService(accounts.client, database, builtIn);
  const shortcuts = new HomeShortcuts(database);
  const feed = feeds?.feed ?? null;
  const { http } = platform;
  const ads = new HomeAds(createPlacementManager({ accounts, member, http, clock, partnerAddress: partnerAds, feed }));
  const hotSearches = startHotSearch(options);
  const tell = (error: unknown) => debugPrint(`home page not read: ${errorText(error)}`);
  await Promise.all([config.load().catch(tell), shortcuts.load(database).catch(tell)]);
  void config.fetch();
  const { layout } = config;
  return { feeds, hotSearches, layout, shortcuts, ads, member: member.snapshot, returnsToTop: new BroadcastStream() };
}

function startHotSearch(options: HomeOptions): HotSearchService | null {
  const { platform, clock, lifecycle, settings, filesDir, language } = options;
  const { current: brand } = BrandPack;
  if (brand.hotSearchUrl === null) return null;
  const service = new HotSearchService(brand.hotSearchUrl, {
    http: platform.http,
    files: platform.files,
    clock,
    lifecycle,
  });
  if (filesDir !== null) service.attachDiskCache(fileInDir(filesDir, "hot_search.json"));
  const engine = settings.searchConfig.defaultEngine(brand);
  if (engine && !engine.isCustom) void service.hotList(engine.id, language);
  return service;
}
