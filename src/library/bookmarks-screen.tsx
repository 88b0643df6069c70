/*
 * Lists the bookmarks of one owner, narrows them to a search text, and lets each be edited,
 * removed or chosen. The rows come from a live query on the database, so edits and removals write
 * there and nothing here changes the list by hand. After a write has gone through, the caller's
 * `onChanged` is called. A tap on a row pops the route with that row's address, which is what the
 * opener's promise gives back.
 */
import { useMemo, useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { Bookmark, BookmarkEdit } from "../data/bookmark.ts";
import { useLiveQueryState } from "../data/use-live-query.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { GrowingList } from "../kit/content/lists/growing-list.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { promptForTexts } from "../kit/overlays/prompts.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { deleteLabel, LibraryScreen } from "./library-screen.tsx";

interface BookmarksProps {
  readonly database: AppDatabase;
  /** The account's id; 0 without one. */
  readonly owner: bigint;
  /** Hears of every edit and removal; null while there is no sync that would send them. */
  readonly onChanged: (() => void) | null;
}

/** Shows a person's bookmarks. Answers the address of the one that they have chosen. */
export function openBookmarksPage(context: UiContext, props: BookmarksProps): Promise<string | undefined> {
  return pushPage<string>(context, {
    name: "library/bookmarks",
    build: () => (
      <TrackedPage pageName="library/bookmarks">
        <BookmarksRoutePage {...props} />
      </TrackedPage>
    ),
  });
}

function BookmarksRoutePage({ database, owner, onChanged }: BookmarksProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { onSurfaceVariant } = useTheme().colors;
  const [text, setText] = useState("");
  // The memo keeps one query for as long as database and owner stay the same. Without it each
  // typed letter would hand the hook a new query object.
  const { result, failed, retry } = useLiveQueryState(useMemo(() => database.watchBookmarks(owner), [database, owner]));
  // A result that is still null stays null here, so that the screen can tell loading from an empty
  // list.
  const found = useMemo(() => result && matching(result, text), [result, text]);

  // `onChanged` comes after the wait, so a removal that fails isn't announced.
  const remove = async ({ id }: Bookmark) => {
    await database.deleteBookmark(id);
    onChanged?.();
  };
  const edit = async (bookmark: Bookmark) => {
    if (await askForChanges(context, database, bookmark)) onChanged?.();
  };
  // The empty text goes by the unfiltered `result`: with 12 bookmarks and no match it speaks of
  // the search, and the hint on adding some is kept for a person who has none. The search text is
  // also the list's key, so another text mounts a new list with fresh state.
  return (
    <LibraryScreen
      title={texts.pick("书签", "書籤", "Bookmarks")}
      searchHint={texts.pick("搜索书签", "搜尋書籤", "Search bookmarks")}
      onSearch={setText}
      items={found}
      failed={failed}
      onRetry={retry}
      emptyIcon={glyphs.bookmark}
      emptyText={
        result?.length
          ? texts.pick("没有匹配的书签", "沒有匹配的書籤", "No matching bookmarks")
          : texts.pick(
              '还没有书签\n浏览时点菜单里的"收藏"添加',
              '還沒有書籤\n瀏覽時點選單裡的"收藏"新增',
              'No bookmarks yet\nTap "Bookmark" in the menu while browsing',
            )
      }
      listOf={(bookmarks) => (
        <GrowingList
          key={text}
          items={bookmarks}
          keyOf={({ id }) => String(id)}
          rowOf={(bookmark) => (
            <NInfoRow
              icon={glyphs.bookmark}
              title={bookmark.title || bookmark.url}
              subtitle={bookmark.url}
              subtitleLines={1}
              trailing={
                <>
                  <NToolbarButton
                    icon={glyphs.pencil}
                    color={onSurfaceVariant}
                    label={texts.pick("编辑", "編輯", "Edit")}
                    onPressed={() => edit(bookmark)}
                  />
                  <NToolbarButton
                    icon={glyphs.x}
                    color={onSurfaceVariant}
                    label={deleteLabel(texts)}
                    onPressed={() => remove(bookmark)}
                  />
                </>
              }
              onTap={() => context.navigator.pop(bookmark.url)}
            />
          )}
        />
      )}
    />
  );
}

/**
 * Keeps the order and ignores case: "news" finds the title "Daily News". The text has to stand as
 * a whole in the title or in the address; words spread over both don't match. It is expected
 * without outer spaces, which `LibraryScreen` cuts off.
 */
function matching(bookmarks: readonly Bookmark[], text: string): readonly Bookmark[] {
  const wanted = text.toLowerCase();
  if (wanted === "") return bookmarks;
  return bookmarks.filter(({ title, url }) => [title, url].some((part) => part.toLowerCase().includes(wanted)));
}

/** Lets the person change title and address, and asks again until they can be saved. True when they were. */
async function askForChanges(context: UiContext, database: AppDatabase, bookmark: Bookmark): Promise<boolean> {
  const texts = pagesLocalizationsOf(context);
  // The record needs a text for each outcome of `BookmarkEdit`, so a new outcome doesn't compile
  // until it has one here.
  const errors: Record<BookmarkEdit, string | null> = {
    ok: null,
    invalidUrl: texts.pick(
      "请输入以 http:// 或 https:// 开头的网址",
      "請輸入以 http:// 或 https:// 開頭的網址",
      "Enter a URL starting with http:// or https://",
    ),
    duplicate: texts.pick("已有使用该网址的书签", "已有使用該網址的書籤", "A bookmark with this URL already exists"),
    missing: texts.pick("这条书签已被删除", "這條書籤已被刪除", "This bookmark has been deleted"),
  };
  // The saving happens inside the validator: `editBookmark` tries to write, and its outcome picks
  // the message. A URL that another bookmark has gives `duplicate` and its text, while `ok` gives
  // null.
  const answer = await promptForTexts(
    context,
    [
      { label: texts.pick("标题", "標題", "Title"), initialText: bookmark.title },
      { label: texts.pick("网址", "網址", "URL"), initialText: bookmark.url, keyboard: "url" },
    ],
    texts.pick("编辑书签", "編輯書籤", "Edit bookmark"),
    { validator: async ([title, url]) => errors[await database.editBookmark(bookmark.id, title!, url!)] },
  );
  // The texts themselves aren't needed here, since the validator has passed them to the database
  // already.
  return answer !== undefined;
}
