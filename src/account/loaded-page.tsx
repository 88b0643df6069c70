import type { ReactNode } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NLoadStateView } from "../kit/shells/load-state-view.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { loadErrorText } from "./account-error-texts.ts";
import pages from "./account-pages.module.css";
import { accountText } from "./account-texts.ts";
import type { useLoad } from "./use-load.tsx";

/** A page that shows what it has loaded from the server, or offers to try again. */
export function LoadedPage<T>(props: {
  title: string;
  load: ReturnType<typeof useLoad<T>>;
  children: (value: T) => ReactNode;
}) {
  const { title, load, children } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NPageScaffold title={title}>
      <div className={`${pages.page} ${load.value ? "" : pages.waiting}`}>
        <NLoadStateView
          padded
          loading={load.loading}
          error={load.error ? loadErrorText(texts, load.error) : null}
          errorIcon={glyphs.cloudOff}
          retryHint={accountText(texts, "tapToRetry")}
          onRetry={load.reload}
          empty={false}
          emptyIcon={glyphs.cloudOff}
          emptyText=""
          builder={() => children(load.value!)}
        />
      </div>
    </NPageScaffold>
  );
}
