/*
 * Looks up the load error of the current tab and renders nothing without a tab or an error.
 * Otherwise the error code and the connection state together select one of three panels. Two are
 * built here with their own ways on; the rest of the errors go to a shared panel.
 */
import { appLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NPageBackdrop } from "../kit/shells/page-backdrop.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { openNetworkSettings } from "../platform/app-shell.ts";
import type { BrowserTab, TabLoadError } from "../tabs/browser-tab.ts";
import { engineErrorName, loadErrorKind } from "../tabs/load-error-kind.ts";
import { LoadFailedPanel } from "../tabs/load-failed-panel.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import { useCurrentPage, useLoadError } from "./use-current-page.tsx";

/** Covers the page of the current tab while that couldn't be loaded, says why, and offers the way on. */
export function PageErrorOverlay({ page }: { page: BrowserPageState }) {
  const { tab } = useCurrentPage(page);
  // Called before the early return, even without a tab, because hooks must run in the same order
  // on each render.
  const error = useLoadError(tab);
  if (!tab || !error) return null;
  return (
    <NPageBackdrop>
      <ErrorPanel page={page} tab={tab} error={error} />
    </NPageBackdrop>
  );
}

function ErrorPanel({ page, tab, error }: { page: BrowserPageState; tab: BrowserTab; error: TabLoadError }) {
  const texts = appLocalizationsOf(useUiContext());
  // Subscribed to, so that a change of connection renders the panel again and the kind is worked
  // out anew for the same error.
  const online = useValue(page.services.engine.onlineNotifier);
  // Loads the address that failed, taken from the error and not from the tab.
  const reload = () => tab.loadUrl(error.url);
  // Each case returns its panel, and there is no default: a new kind needs a case of its own here.
  switch (loadErrorKind(error.code, online)) {
    case "offline":
      return (
        <NStatusPanel
          icon={glyphs.wifiOff}
          mood="sleepy"
          title={texts.pick("网络睡着了", "No connection")}
          message={texts.pick(
            "手机现在没有连上网络, 联网后会自动重新打开这个页面。",
            "You're offline. This page will reload when you're back online.",
          )}
          primaryLabel={texts.pick("打开网络设置", "Network settings")}
          onPrimary={openNetworkSettings}
          secondaryLabel={texts.pick("重新加载", "Reload")}
          onSecondary={reload}
        />
      );
    // Unlike the offline panel, this one has no reload button; its only action leads back. The
    // engine's name for the error is shown as detail.
    case "certificate":
      return (
        <NStatusPanel
          icon={glyphs.shieldAlert}
          mood="surprised"
          title={texts.pick("连接不安全", "Connection not secure")}
          message={texts.pick(
            "这个网站的安全证书有问题, 继续访问可能泄露你的信息。",
            "This site's security certificate has a problem. Continuing could expose your information.",
          )}
          detail={engineErrorName(error.code)}
          primaryLabel={texts.pick("返回安全页面", "Back to safety")}
          onPrimary={() => page.backToSafety(tab)}
        />
      );
    case "other":
      return <LoadFailedPanel tab={tab} error={error} />;
  }
}
