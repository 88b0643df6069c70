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
import { WebEventRateLimiter } from "../reporting/brand-events.ts";
import type { BrowserPageLink, PageCompanion } from "../tabs/browser-page-link.ts";
import type { BrowserTab, HostBridgeHandler } from "../tabs/browser-tab.ts";
import { themeOf } from "../theme/app-theme.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { debugPrint, logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { handleBridgeReport } from "./bridge-report.ts";
import { FeedPageBridge } from "./feed-page-bridge.ts";
import type { PageHosts } from "./page-hosts.ts";

export interface ExtensionPages {
  readonly accounts: AccountManager;
  readonly member: Member;
  readonly home: Pick<HomeParts, "feeds">;
  readonly pageHosts: PageHosts;
  /** Opens a title that a page has asked for. */
  openFeedDetail(page: BrowserPageLink, feed: Feed, item: FeedItem, mode: HostFeedMode): Promise<void>;
}

/** Lets the tabs of the browser page show the app's own pages, and those pages call the app. */
export function extensionsCompanion(services: ExtensionPages): PageCompanion {
  const { accounts, member, home, pageHosts } = services;
  return (page) => {
    const { tabs } = page;
    const activity = new ActivityBridge(member, {
      hostTheme: () => hostThemeOf(page.context),
      currentUserKey: () => userKeyOf(accounts),
      openSignIn: () => page.ensureSignedIn(),
    });
    const memberPages = new MemberPageBridge(AgeGate.instance, member.clock);
    const feedPages = new FeedPageBridge(member.clock);
    const reporters = new WebEventRateLimiter(() => Math.floor(member.clock.now() / 1000));

    /** Runs for every tab before its first page. What is installed later can be called from the next tab on. */
    async function attachHostBridges(tab: BrowserTab): Promise<void> {
      const activityOrigin = originTextOf(activityHubUrl.value);
      if (activityOrigin !== null) {
        activity.setAllowedOrigins([activityOrigin]);
        await attachHostBridge(tab, "hostActivity", [activityOrigin], (method, origin, payload) => {
          if (method === "call") void answerActivityCall(activity, page, tab, origin, payload);
        });
      }
      memberPages.origins.update(aiSearchOrigins());
      if (!tab.incognito && !memberPages.origins.isEmpty) {
        await attachHostBridge(tab, "hostMember", [...memberPages.origins.origins], (method, origin, payload) => {
          const reply = (script: string) => runScript(tab, script);
          memberPages.handle({ method, origin, payload, incognito: tab.incognito, reply });
        });
      }
      feedPages.origins.update(aiSearchOrigins());
      if (!feedPages.origins.isEmpty) {
        await attachHostBridge(tab, "hostFeed", [...feedPages.origins.origins], (method, origin, payload) => {
          feedPages.handleFeedOpen({ method, origin, payload }, (item, mode) => {
            const feed = home.feeds?.feed;
            // Over what another tab shows, it would belong to that.
            if (!feed || tab !== tabs.current || !page.context.mounted) return;
            logFailure(services.openFeedDetail(page, feed, item, mode), "title of a page not opened: ");
          });
        });
      }
      const reporting = analyticsBridgeOrigins(pageHosts.trustedPluginIds);
      if (reporting.length > 0) {
        reporters.origins = new Set(reporting);
        await attachHostBridge(tab, "hostAnalytics", reporting, (method, origin, payload) => {
          handleBridgeReport(reporters, { method, origin, payload });
        });
      }
    }

    /** Other screens lie over a page without its noticing, and may have changed who is signed in or how the app looks. */
    function tellOfReturn(): void {
      const tab = tabs.current;
      const origin = originTextOf(activityHubUrl.value);
      if (origin === null || !page.context.route?.isCurrent || !tab || !sameOrigin(tab.state.value.url, origin)) return;
      runScript(tab, `if(location.origin===${JSON.stringify(origin)})dispatchEvent(new Event("hostactivityreturn"))`);
    }

    const releases = [
      page.context.navigator.addObserver({ didPop: tellOfReturn }),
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
function analyticsBridgeOrigins(trustedPluginIds: ReadonlySet<string>): readonly string[] {
  const plugins = [...trustedPluginIds].map((id) => `chrome-extension://${id}`);
  const aiSearch = originTextOf(aiSearchPageUrl.value);
  return [...new Set(aiSearch === null ? plugins : [...plugins, aiSearch])];
}

async function attachHostBridge(
  tab: BrowserTab,
  name: string,
  origins: readonly string[],
  handler: HostBridgeHandler,
): Promise<void> {
  if (await tab.setHostBridge(name, origins, handler)) return;
  debugPrint(`host bridge ${name} not attached: tab ${tab.id}, incognito ${tab.incognito}`);
}

async function answerActivityCall(
  bridge: ActivityBridge,
  { tabs }: BrowserPageLink,
  tab: BrowserTab,
  origin: string | null,
  payload: string,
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
