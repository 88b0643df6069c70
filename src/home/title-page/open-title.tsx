import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedAction, FeedItem } from "../../feed/feed-item.ts";
import type { FeedEpisode } from "../../feed/feed-page.ts";
import type { HostFeedMode } from "../../feed/open-content-request.ts";
import { isHttpUrlWithHost } from "../../formats/web-addresses.ts";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { playTitle } from "../../player/play-media.tsx";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import type { BrowserPageLink } from "../../tabs/browser-page-link.ts";
import type { BrowserTab } from "../../tabs/browser-tab.ts";
import { contextOfNow } from "../../tabs/context-of-now.ts";
import { systemClock, within } from "../../toolkit/clock.ts";
import { openTitlePage, type TitleServices } from "./title-page.tsx";

/** How long somebody waits for the newest address; then the one that came with the title must do. */
const PATIENCE_MS = 2000;

/** Opens a title of the feed from the browser page: something to read in the current tab, all others on their page. */
export async function openTitle(page: BrowserPageLink, feed: Feed, item: FeedItem): Promise<void> {
  const services = titleServicesOf(page, feed);
  if (item.kind === "article" && item.action) await services.read(item);
  else await openTitlePage(page.context, services, item);
}

/** Opens what one of the app's own pages asks for. */
export function openFeedDetail(page: BrowserPageLink, feed: Feed, item: FeedItem, mode: HostFeedMode): Promise<void> {
  return mode === "play" ? playTitleFrom(page, feed, item) : openTitle(page, feed, item);
}

/** Plays a title at once: of a series the given episode, or the one that is next for this person. */
export async function playTitleFrom(
  page: BrowserPageLink,
  feed: Feed,
  item: FeedItem,
  episode: FeedEpisode | number | null = null,
): Promise<void> {
  const context = contextOfNow(page);
  const tab = page.tabs.current;
  const incognito = tab?.incognito ?? false;
  if (!incognito) WatchProgressStore.instance.rememberItem(item);
  const language = apiLanguageCode(context.read(appLocale).language);
  const openPage = (url: string) => tab && followAction(page, tab, { kind: "url", target: url });
  await playTitle({ context, incognito, client: feed.client, language, openPage }, item, episode);
}

function titleServicesOf(page: BrowserPageLink, feed: Feed): TitleServices {
  const language = apiLanguageCode(page.context.read(appLocale).language);
  const incognito = page.tabs.current?.incognito ?? false;
  const read = async (title: FeedItem) => {
    const tab = page.tabs.current;
    const context = contextOfNow(page);
    const resolved = feed.client.resolve(title, language).catch(() => title.action);
    const action = await within(systemClock, PATIENCE_MS, resolved, () => title.action);
    if (!tab || !context.mounted) return;
    if (action) return followAction(page, tab, action);
    const texts = pagesLocalizationsOf(context);
    const notice = texts.pick("暂时打不开", "暫時打不開", "This can't be opened right now");
    showToast(context, notice, { tone: "error" });
  };
  const play = (title: FeedItem, episode: FeedEpisode | null) => playTitleFrom(page, feed, title, episode);
  return { feed, language, incognito, read, play };
}

/** Actions come from a server: of all that they may name, only web pages are opened here. */
async function followAction(
  { context, tabs }: BrowserPageLink,
  tab: BrowserTab,
  { kind, target }: Pick<FeedAction, "kind" | "target">,
) {
  if (!["url", "read"].includes(kind) || !isHttpUrlWithHost(target)) return;
  context.navigator.popUntil((route) => route.isFirst);
  await tabs.load(tab, target);
}
