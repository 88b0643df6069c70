/*
 * Shows visited pages under headings for their days, searches them, and deletes one or, once
 * confirmed, all. The database does the searching: each new text makes another live query, and its
 * results carry the text that they answer. Deleting only writes to the database, and the list is
 * drawn from what the query gives. A tap on a row pops the route with its address, which the
 * opener's promise gives back.
 */
import { useMemo, useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { HistoryEntry } from "../data/history-entry.ts";
import { useLiveQueryState } from "../data/use-live-query.tsx";
import { daysBetween, formatYearMonthDay } from "../formats/dates.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { GrowingList } from "../kit/content/lists/growing-list.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NSectionLabel } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import { SiteIcon } from "../tabs/site-icon.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { deleteLabel, LibraryScreen } from "./library-screen.tsx";

/** Shows what was visited. Answers the address of the entry that the person has chosen. */
export function openHistoryPage(context: UiContext, database: AppDatabase): Promise<string | undefined> {
  return pushPage<string>(context, {
    name: "library/history",
    build: () => (
      <TrackedPage pageName="library/history">
        <HistoryRoutePage database={database} />
      </TrackedPage>
    ),
  });
}

function HistoryRoutePage({ database }: { database: AppDatabase }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { onSurfaceVariant } = useTheme().colors;
  const [search, setSearch] = useState("");
  // The text travels with its entries because `search` may be ahead of the result that is on the
  // screen. The list's key and the empty text read `result.search`, so they fit the entries they
  // are shown with.
  const query = useMemo(
    () => database.searchHistory(search).map((entries) => ({ entries, search })),
    [database, search],
  );
  const { result, failed, retry } = useLiveQueryState(query);

  // Empties the whole history, also when a search shows just a part of it: `clearHistory` is given
  // no text.
  const clear = async () => {
    const message = texts.pick(
      "所有浏览历史将被删除, 无法恢复。",
      "所有瀏覽歷史將被刪除, 無法恢復。",
      "All browsing history will be deleted. This can't be undone.",
    );
    const confirmed = await showConfirmDialog(context, message, {
      title: texts.pick("清空历史记录?", "清空歷史記錄?", "Clear browsing history?"),
      confirmLabel: texts.pick("清空", "清空", "Clear"),
      countdownSeconds: 5,
      countingLabel: (seconds) => texts.availableIn(seconds),
    });
    if (confirmed) await database.clearHistory();
  };
  // Keyed by the answered search, the list starts anew when entries for another text arrive, but
  // keeps its state when one entry is deleted under the same text. A day's heading is drawn within
  // the row of its first entry, so it moves to the next entry when that one is deleted.
  return (
    <LibraryScreen
      title={texts.pick("历史记录", "歷史記錄", "History")}
      actions={<NToolbarButton icon={glyphs.trash2} label={texts.pick("清空", "清空", "Clear")} onPressed={clear} />}
      searchHint={texts.pick("搜索历史", "搜尋歷史", "Search history")}
      onSearch={setSearch}
      items={result?.entries ?? null}
      failed={failed}
      onRetry={retry}
      emptyIcon={glyphs.history}
      emptyText={
        result?.search === ""
          ? texts.pick("还没有浏览记录", "還沒有瀏覽記錄", "No history yet")
          : texts.pick("没有匹配的记录", "沒有匹配的記錄", "No matching history")
      }
      listOf={(entries) => (
        <GrowingList
          key={result?.search}
          items={entries}
          keyOf={({ id }) => String(id)}
          rowOf={({ id, title, url, lastVisitedAt }, index) => (
            <>
              {startsDay(entries, index) && <NSectionLabel text={dayHeading(context, lastVisitedAt)} />}
              <NInfoRow
                leading={<SiteIcon url={url} fallback={glyphs.globe} />}
                title={title || url}
                subtitle={url}
                subtitleLines={1}
                trailing={
                  <NToolbarButton
                    icon={glyphs.x}
                    color={onSurfaceVariant}
                    label={deleteLabel(texts)}
                    onPressed={() => database.deleteHistoryEntry(id)}
                  />
                }
                onTap={() => context.navigator.pop(url)}
              />
            </>
          )}
        />
      )}
    />
  );
}

/**
 * Looks just at the entry above, so the entries have to be sorted by time; otherwise a day would
 * get several headings. `index` must be the place in the whole list. With visits today at 10:00
 * and 9:00 and yesterday at 23:00, the indexes 0 and 2 start a day; index 0 has nothing above it.
 */
function startsDay(entries: readonly HistoryEntry[], index: number): boolean {
  const before = entries[index - 1];
  return !before || daysBetween(before.lastVisitedAt, entries[index]!.lastVisitedAt) !== 0;
}

/**
 * Reads the clock when it is drawn, so "Today" stays on a page left open past midnight until the
 * next drawing. Distances other than 0 and 1 get the date in the app's language.
 */
function dayHeading(context: UiContext, time: number): string {
  const texts = pagesLocalizationsOf(context);
  const days = daysBetween(time, Date.now());
  if (days === 0) return texts.pick("今天", "今天", "Today");
  if (days === 1) return texts.pick("昨天", "昨天", "Yesterday");
  return formatYearMonthDay(time, context.read(appLocale).toString());
}
