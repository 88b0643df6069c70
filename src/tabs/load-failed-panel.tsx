/*
 * Turns a tab's load error into a status panel with a fixed message in two languages, the engine's
 * name for the error code as the detail, and a button that loads the page again in the same tab.
 */
import { appLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { BrowserTab, TabLoadError } from "./browser-tab.ts";
import { engineErrorName } from "./load-error-kind.ts";

/** Stands in place of a web page that couldn't be loaded. */
export function LoadFailedPanel({ tab, error }: { tab: BrowserTab; error: TabLoadError }) {
  const texts = appLocalizationsOf(useUiContext());
  // The button loads the address kept in the error, not whichever one the tab reports by then.
  return (
    <NStatusPanel
      icon={glyphs.fileX}
      mood="surprised"
      title={texts.pick("这个网页打不开", "This page can't be opened")}
      message={texts.pick(
        "网站暂时没有响应, 或者网址有误。",
        "The site isn't responding, or the address may be wrong.",
      )}
      detail={engineErrorName(error.code)}
      primaryLabel={texts.pick("重新加载", "Reload")}
      onPrimary={() => tab.loadUrl(error.url)}
    />
  );
}
