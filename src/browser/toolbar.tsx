/*
 * Draws the row of navigation buttons under the page. What they show comes from the current tab's
 * navigation state and from the tab manager, and taps are handed to the page or straight to the
 * tab. A button whose step isn't possible gets null in place of a handler.
 */
import { appLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { Ink } from "../kit/ink.tsx";
import { NBottomBar } from "../kit/overlays/bottom-bar.tsx";
import { runAction } from "../kit/press.tsx";
import { NBarSurface } from "../kit/shells/selection-bar.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { showBrowserMenu } from "./browser-menu.tsx";
import type { BrowserPageState } from "./browser-page-state.ts";
import styles from "./toolbar.module.css";
import { useCurrentPage } from "./use-current-page.tsx";

/** The buttons under the page. */
export function BrowserToolbar({ page }: { page: BrowserPageState }) {
  const texts = appLocalizationsOf(useUiContext());
  const { tab, state } = useCurrentPage(page);
  // The answer comes from the page, but it is worked out again when the tab manager reports a
  // change.
  const hasWayBack = useSelected(page.tabs, () => page.hasWayBack);
  return (
    <NBottomBar>
      <NBarSurface>
        <nav className={styles.buttons} aria-label={texts.pick("浏览器", "Browser")}>
          <NToolbarButton
            icon={glyphs.arrowLeft}
            label={texts.pick("后退", "Back")}
            onPressed={hasWayBack ? () => page.onBackPressed() : null}
          />
          <NToolbarButton
            icon={glyphs.arrowRight}
            label={texts.pick("前进", "Forward")}
            onPressed={tab && state.canGoForward ? () => tab.goForward() : null}
          />
          <NToolbarButton
            icon={glyphs.home}
            label={texts.pick("主页", "Home")}
            onPressed={() => page.onHomePressed()}
          />
          <TabCountButton page={page} label={texts.pick("标签页", "Tabs")} />
          <NToolbarButton
            icon={glyphs.menu}
            label={texts.pick("菜单", "Menu")}
            onPressed={() => showBrowserMenu(page, tab)}
          />
        </nav>
      </NBarSurface>
    </NBottomBar>
  );
}

/**
 * Subscribes to the number of tabs by itself, so that a new count needn't redraw the whole bar. It
 * counts normal and incognito tabs together. Up to 99 the number is shown; from 100 on the small
 * box shows "∞", while the spoken label keeps the exact count.
 */
function TabCountButton({ page, label }: { page: BrowserPageState; label: string }) {
  const count = useSelected(page.tabs, (tabs) => tabs.tabs.length);
  return (
    <button
      type="button"
      className={styles.tabs}
      title={label}
      aria-label={`${label}: ${count}`}
      onClick={() => runAction(() => page.openTabSwitcher())}
    >
      <Ink />
      <span className={styles.count}>{count < 100 ? count : "∞"}</span>
    </button>
  );
}
