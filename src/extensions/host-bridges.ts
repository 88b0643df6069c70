import type { AccountManager } from "../account/account-manager.ts";
import { AgeGate } from "../account/age-gate.ts";
import { activityHubUrl } from "../addresses/activity-section.ts";
import { aiSearchOrigins, aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { originTextOf } from "../addresses/bridge-origins.ts";
import { sameOrigin } from "../addresses/page-kinds.ts";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import type { HostFeedMode } from "../feed/open-content-request.ts";
import type { HomeParts } from "../home/start-home.ts";
import { ActivityBridge, buildActivityReplyScript, type HostThemeInfo } from "../member/activity-bridge.ts";
import { MemberPageBridge } from "../member/member-page-bridge.ts";
import { type Member, userKeyOf } from "../member/start-member.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserPageLink, PageCompanion } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { PageCall } from "../tabs/page-bridge.ts";
import { themeOf } from "../theme/app-theme.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { handleBridgeReport, openReportBridge } from "./bridge-report.ts";
import { FeedPageBridge } from "./feed-page-bridge.ts";
import type { PageHosts } from "./page-hosts.ts";
import { renewAiSearch } from "./renew-ai-search.ts";
import { skinForAiSearch } from "./skin-for-ai-search.ts";

export interface ExtensionPages {
  readonly accounts: AccountManager;
  readonly member: Member;
  readonly home: Pick<HomeParts, "feeds">;
  readonly settings: Pick<SettingsStore, "effectiveLanguage" | "skin" | "subscribe">;
  readonly pageHosts: PageHosts;
  /** Opens a title that a page has asked for. */
  openFeedDetail(page: BrowserPageLink, feed: Feed, item: FeedItem, mode: HostFeedMode): Promise<void>;
}

/** Lets the tabs of the browser page show the app's own pages, and those pages call the app. */
export function extensionsCompanion(services: ExtensionPages): PageCompanion {
  const { accounts, member, home, settings, pageHosts } = services;
  return (page) => {
    const { tabs } = page;
    const activity = new ActivityBridge(member, {
      hostTheme: () => hostThemeOf(page.context),
      currentUserKey: () => userKeyOf(accounts),
      openSignIn: () => page.ensureSignedIn(),
    });
    const memberPages = new MemberPageBridge(AgeGate.instance, member.clock);
    const feedPages = new FeedPageBridge(member.clock);
    const reports = openReportBridge(member.clock);

    /** Runs for every tab before its first page. What is installed later can be called from the next tab on. */
    async function attachHostBridges(tab: BrowserTab): Promise<void> {
      const activityOrigin = originTextOf(activityHubUrl.value);
      if (activityOrigin !== null) activity.setAllowedOrigins([activityOrigin]);
      memberPages.gate.origins.update(aiSearchOrigins());
      feedPages.gate.origins.update(aiSearchOrigins());
      reports.origins.update(analyticsBridgeOrigins(pageHosts.trustedPluginIds));

      await activity.gate.offerTo(tab, (call) => {
        if (call.method === "call") void answerActivityCall(activity, page, tab, call);
      });
      if (!tab.incognito) {
        const reply = (script: string) => runScript(tab, script);
        await memberPages.gate.offerTo(tab, (call) => void memberPages.handle({ ...call, incognito: false, reply }));
      }
      await feedPages.gate.offerTo(tab, (call) => {
        feedPages.handleFeedOpen(call, (item, mode) => {
          const feed = home.feeds?.feed;
          // Opened over another tab or screen, the title would seem to belong there.
          if (!feed || tab !== tabs.current || !page.context.route?.isCurrent) return;
          logFailure(services.openFeedDetail(page, feed, item, mode), "title of a page not opened: ");
        });
      });
      await reports.offerTo(tab, (call) => void handleBridgeReport(reports, call));
    }

    /**
     * Tells the page of the activity centre that it is in front again. It can't notice that another screen was over it,
     * which may have changed who is signed in or how the app looks.
     */
    function tellOfReturn(): void {
      const tab = tabs.current;
      const origin = originTextOf(activityHubUrl.value);
      if (origin === null || !page.context.route?.isCurrent || !tab || !sameOrigin(tab.state.value.url, origin)) return;
      runScript(tab, `if(location.origin===${JSON.stringify(origin)})dispatchEvent(new Event("hostactivityreturn"))`);
    }

    const releases = [
      page.context.navigator.addObserver({ didPop: tellOfReturn }),
      // Language and look also come with the account, a moment after the sign-in.
      settings.subscribe(tellOfReturn),
      renewAiSearch(tabs, settings),
      skinForAiSearch(tabs, settings),
      tabs.awaitPageHostReady.install((url) => pageHosts.awaitPageHostReady(url)),
      tabs.pendingPageHostReady.install((url) => pageHosts.pendingPageHostReady(url)),
      tabs.prepareTab.install(attachHostBridges),
    ];
    return () => {
      for (const release of releases) release();
    };
  };
}

/** Who may report what is done on its pages: the trusted plugins and the AI search, which may be one of them. */
function analyticsBridgeOrigins(trustedPluginIds: ReadonlySet<string>): ReadonlyMap<string, string> {
  const plugins = [...trustedPluginIds].map((id) => `chrome-extension://${id}`);
  const aiSearch = originTextOf(aiSearchPageUrl.value);
  return new Map([...plugins, ...(aiSearch === null ? [] : [aiSearch])].map((origin) => [origin, origin]));
}

async function answerActivityCall(
  bridge: ActivityBridge,
  { tabs }: BrowserPageLink,
  tab: BrowserTab,
  { origin, payload }: PageCall,
): Promise<void> {
  // The page that asks: by now another tab may be in front.
  const close = () => (tab.state.value.canGoBack ? tab.goBack() : tabs.closeTab(tab));
  const reply = await bridge.handleCall({ origin, payload, close });
  if (reply === null || origin === null || tab.closed || !sameOrigin(tab.state.value.url, origin)) return;
  runScript(tab, buildActivityReplyScript(reply, origin));
}

/** The page may have gone: nobody misses the answer then. */
function runScript(tab: BrowserTab, script: string): void {
  tab.api.evaluateJavascript(script).catch(() => {});
}

function hostThemeOf(context: UiContext): HostThemeInfo {
  const { brightness, skinId } = themeOf(context);
  return {
    dark: brightness === "dark",
    reducedMotion: deviceFacts.value.reducedMotion,
    brandName: BrandPack.current.appTitleFor(context.read(appLocale).language),
    locale: pagesLocalizationsOf(context).pick("zh-Hans", "zh-Hant", "en"),
    skin: skinId,
  };
}
