/*
 * Builds the two app sections that list watched titles. They share one builder and differ in id,
 * name and the page they open. Opening one hands that page a host, whose `onOpen` sends an item
 * either to the feed's player or to the drive.
 */
import { apiLanguageCode, appLocale, appLocalizationsOf } from "../base/localizations.ts";
import { openWatchedFile } from "../drive/open-drive-file.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { playTitle } from "../player/play-media.tsx";
import { openWatchHistoryPage, openWatchingPage, type WatchListHost } from "../player/watch-history-page.tsx";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import type { AppSection } from "../tabs/browser-page-link.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { AppParts } from "./start-up.ts";

/** What has been watched, and what one can go on with. */
export function watchSections({ home, drive }: AppParts): readonly AppSection[] {
  const feed = home.feeds?.feed ?? null;
  const section = (
    id: string,
    names: readonly [chinese: string, english: string],
    show: (context: UiContext, host: WatchListHost) => Promise<void>,
  ): AppSection => ({
    id,
    icon: glyphs.tv,
    name: (context) => appLocalizationsOf(context).pick(...names),
    async open(page) {
      const { context, tabs } = page;
      // Read once on opening and kept for whatever is played from the list; without a current tab
      // it is false.
      const incognito = tabs.current?.incognito ?? false;
      const language = apiLanguageCode(context.read(appLocale).language);
      const openPage = (url: string) => page.openPageUrl(url);
      await show(context, {
        feed,
        incognito,
        onOpen(item, { episode }) {
          // Only titles of the feed are remembered with what one sees of them: all else is a film of the drive.
          const isTitle = WatchProgressStore.instance.itemOf(item.id) !== null;
          // Comes before the check for a feed, so drive films open even without one, while a feed
          // title then does nothing.
          if (!isTitle) return openWatchedFile(context, drive, item.id, item.title);
          if (!feed) return;
          // The context is asked for at the moment of playing, not taken from when the section was
          // opened.
          const playback = { context: contextOfNow(page), incognito, client: feed.client, language, openPage };
          return playTitle(playback, item, episode);
        },
      });
      return undefined;
    },
  });
  return [
    section("watch-history", ["观看历史", "Watch history"], openWatchHistoryPage),
    section("watching", ["继续观看", "Continue watching"], openWatchingPage),
  ];
}
