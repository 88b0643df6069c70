/*
 * Lays out a page with a search field above a list, and tells a view whether to show loading,
 * failure, emptiness or the list. It keeps no state: the caller owns the search text and the
 * items, and hears of typing and retries through callbacks.
 */
import type { ReactNode } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NSearchField } from "../kit/content/controls/search-field.tsx";
import type { Glyph } from "../kit/glyphs.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NLoadStateView } from "../kit/shells/load-state-view.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./library-screen.module.css";

/** What history and bookmarks have in common: a field that searches the list below it. */
export function LibraryScreen<T>(props: {
  title: string;
  actions?: ReactNode;
  searchHint: string;
  /** Gets the text without the spaces around it. */
  onSearch: (text: string) => void;
  /** Null until they are loaded. */
  items: readonly T[] | null;
  failed: boolean;
  onRetry: () => void;
  emptyIcon: Glyph;
  emptyText: string;
  /**
   * Is handed the items without null, so it needs no case for loading.
   */
  listOf: (items: readonly T[]) => ReactNode;
}) {
  // A failure ends the loading even while `items` is null, and null doesn't count as empty.
  // `items!` relies on the view calling `builder` only when it is neither loading nor failed.
  const { title, actions, searchHint, onSearch, items, failed, onRetry, emptyIcon, emptyText, listOf } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NPageScaffold
      title={title}
      actions={actions}
      bottom={
        <div className={styles.search}>
          <NSearchField hint={searchHint} onChanged={(text) => onSearch(text.trim())} />
        </div>
      }
    >
      <NLoadStateView
        loading={items === null && !failed}
        error={failed ? texts.pick("加载失败", "載入失敗", "Couldn't load") : null}
        errorIcon={glyphs.alertCircle}
        retryHint={texts.pick("点击重试", "點選重試", "Tap to retry")}
        onRetry={onRetry}
        empty={items?.length === 0}
        emptyIcon={emptyIcon}
        emptyText={emptyText}
        builder={() => listOf(items!)}
      />
    </NPageScaffold>
  );
}

/**
 * One wording for the button that removes a single row, in both lists.
 */
export function deleteLabel(texts: NimbrelPagesLocalizations): string {
  return texts.pick("删除", "刪除", "Delete");
}
