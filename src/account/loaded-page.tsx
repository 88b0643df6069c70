/*
 * Frames a page around a `Load`: it passes the loading and error states to `NLoadStateView` and
 * calls `children` with the value to build the content. Retrying uses `load.reload`, and pulling
 * down, where it is switched on, uses `load.refresh`.
 */
import { type ReactNode, useRef } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { Refreshable } from "../kit/content/lists/refreshable.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NLoadStateView } from "../kit/shells/load-state-view.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { loadErrorText } from "./account-error-texts.ts";
import pages from "./account-pages.module.css";
import { accountText } from "./account-texts.ts";
import type { Load } from "./use-load.tsx";

/** A page that shows what it has loaded from the server, or offers to try again. */
export function LoadedPage<T>(props: {
  title: string;
  load: Load<T>;
  /**
   * Lets a page word its load errors differently; without it `loadErrorText` is used.
   */
  errorText?: typeof loadErrorText;
  /** Whether pulling the page down loads it again. */
  refreshable?: boolean;
  /**
   * A function instead of finished elements, so the content is built only when the state view asks
   * for it and can rely on a loaded value.
   */
  children: (value: T) => ReactNode;
}) {
  const { title, load, errorText = loadErrorText, refreshable = false, children } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  const scroller = useRef<HTMLDivElement>(null);
  // The waiting style depends on the value being falsy, so a load that yields 0, false or an empty
  // text would keep that style even after it has finished.
  const content = (
    <div className={`${pages.page} ${load.value ? "" : pages.waiting}`}>
      <NLoadStateView
        padded
        loading={load.loading}
        error={load.error ? errorText(texts, load.error) : null}
        errorIcon={glyphs.cloudOff}
        retryHint={accountText(texts, "tapToRetry")}
        onRetry={load.reload}
        empty={false}
        emptyIcon={glyphs.cloudOff}
        emptyText=""
        builder={() => children(load.value!)}
      />
    </div>
  );
  return (
    <NPageScaffold title={title}>
      {refreshable ? (
        <Refreshable scroller={scroller} onRefresh={load.refresh}>
          {content}
        </Refreshable>
      ) : (
        content
      )}
    </NPageScaffold>
  );
}
