import { apiLanguageCode, appLocale } from "../base/localizations.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedAction, FeedItem } from "../feed/feed-item.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { openTitlePage, type TitleServices } from "./title-page.tsx";

/** Opens a title of the feed from the browser page: something to read in the current tab, all others on their page. */
export async function openTitle(page: BrowserPageLink, feed: Feed, item: FeedItem): Promise<void> {
  const language = apiLanguageCode(page.context.read(appLocale).language);
  const services: TitleServices = {
    feed,
    language,
    incognito: page.tabs.current?.incognito ?? false,
    follow: (action) => followAction(page, action),
    play: null,
  };
  if (item.kind !== "article" || !item.action) return openTitlePage(page.context, services, item);
  const action = await feed.client.resolve(item, language).catch((error: unknown) => {
    debugPrint(`feed resolve: ${errorText(error)}`);
    return item.action;
  });
  if (action) await followAction(page, action);
}

/** Actions come from a server: of all that they may name, only web pages are opened here. */
async function followAction({ context, tabs }: BrowserPageLink, { kind, target }: FeedAction): Promise<void> {
  const { current } = tabs;
  if (!context.mounted || !current || !["url", "read"].includes(kind) || !isHttpUrlWithHost(target)) return;
  context.navigator.popUntil((route) => route.isFirst);
  await tabs.load(current, target);
}
