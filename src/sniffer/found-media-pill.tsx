/*
 * Shows a pill with the number of media found in a tab, and opens the sniffer panel for that tab
 * when tapped.
 */
import { snifferLocalizationsOf } from "../base/localizations.ts";
import { NNoticePill } from "../kit/content/rows/notice-pill.tsx";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import styles from "./found-media-pill.module.css";
import type { SnifferController } from "./sniffer-controller.ts";
import { showSnifferPanelForTab } from "./sniffer-panel.tsx";

/** Tells in the bar over a page how many media it has shown; nothing while there are none. */
export function FoundMediaPill(props: { sniffer: SnifferController; page: BrowserPageLink; tab: BrowserTab }) {
  const { sniffer, page, tab } = props;
  const texts = snifferLocalizationsOf(useUiContext());
  // While the sniffer is off for the tab the count is 0, so the pill hides even if media were
  // found before.
  const count = useSelected(sniffer, () => (sniffer.isOnFor(tab) ? sniffer.mediaOf(tab).length : 0));
  // Stays below the hooks, so each render calls them in the same order.
  if (count === 0) return null;
  const found = count === 1 ? "1 video found" : `${count} videos found`;
  return (
    <div className={styles.place}>
      <NNoticePill
        text={texts.pick(`发现 ${count} 个视频`, found)}
        count={count}
        onTap={() => showSnifferPanelForTab(sniffer, page, tab)}
      />
    </div>
  );
}
