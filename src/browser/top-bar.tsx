/*
 * Draws the address bar over the page, with its extra items, the cancel button while editing and
 * the progress of loading. The current tab, its state and its load error decide what the field
 * shows. What the user types, submits or focuses goes back to the page, whose `editing` value in
 * turn switches the bar between its two looks. Items registered in `barItems` appear either inside
 * the field or beside it.
 */
import type { RefObject } from "react";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { isInternalPageUrl } from "../addresses/page-kinds.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import { HomeModuleFlags } from "../home/home-layout.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { OmniboxField } from "../kit/content/controls/omnibox-field.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { runAction } from "../kit/press.tsx";
import { NBarSurface } from "../kit/shells/selection-bar.tsx";
import type { PageBarItem } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { addressDisplayHost } from "../tabs/page-titles.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected, useValue } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import { LoadProgressBar } from "./load-progress-bar.tsx";
import { internalPageDisplayText } from "./tab-title.ts";
import styles from "./top-bar.module.css";
import { type CurrentPage, useCurrentPage, useLoadError } from "./use-current-page.tsx";

/**
 * The address over the page. The new-tab page mostly has a field of its own and needs none. While the focus is in
 * `area`, an address is being edited.
 */
export function TopBar({ page, area }: { page: BrowserPageState; area: RefObject<HTMLElement | null> }) {
  const texts = appLocalizationsOf(useUiContext());
  const current = useCurrentPage(page);
  // A null value means that nothing is being edited. An empty text still counts as editing.
  const isEditing = useSelected(page.editing, ({ value }) => value !== null);
  const { tab, state, showsNewTabPage } = current;
  // Follows the home layout, so the bar appears or goes as soon as the search module is switched
  // off or on.
  const hasOwnField = HomeModuleFlags.of(useValue(page.services.home.layout)).search;
  // Once editing begins, the bar is drawn even over a new-tab page with its own field. This return
  // has to stay below the hooks, which React needs to run in the same order on each draw.
  if (showsNewTabPage && hasOwnField && !isEditing) return null;
  return (
    <>
      <NBarSurface atTop>
        <search className={styles.bar}>
          <div className={styles.address}>
            <AddressField page={page} current={current} area={area} />
          </div>
          {!isEditing && tab && <BarItems place="bar" page={page} tab={tab} />}
          {isEditing && (
            <NActionButton
              label={texts.pick("取消", "Cancel")}
              textOnly
              size="compact"
              onPressed={() => page.endAddressEditing()}
            />
          )}
        </search>
      </NBarSurface>
      <LoadProgressBar value={state.loading && !isEditing ? state.progress : null} />
    </>
  );
}

/**
 * Items for the other place yield `false`, which React draws as nothing. They are skipped in this
 * way rather than filtered out first, so each index stays that of the full list.
 */
function BarItems({ place, page, tab }: { place: PageBarItem["place"]; page: BrowserPageState; tab: BrowserTab }) {
  return page.services.barItems.map(
    // biome-ignore lint/suspicious/noArrayIndexKey: the list is the same as long as the app runs.
    ({ place: itsPlace, component: Item }, i) => itsPlace === place && <Item key={i} page={page} tab={tab} />,
  );
}

function AddressField(props: { page: BrowserPageState; current: CurrentPage; area: RefObject<HTMLElement | null> }) {
  const { page, current, area } = props;
  const context = useUiContext();
  const texts = appLocalizationsOf(context);
  const { tab, state, showsNewTabPage } = current;
  const error = useLoadError(tab);
  // After a failed load the address that failed comes first, so that it can be seen and corrected.
  // Without a tab the address is empty.
  const url = error?.url ?? (tab ? page.tabs.urlOf(tab) : "");
  // Also decides whether a long press copies: internal and empty addresses get no handler.
  const isInternal = isInternalPageUrl(url);
  const pageId = internalPageIdOf(url);
  const label = pageId ? internalPageDisplayText(context, pageId, state.title, url) : isInternal ? state.title : null;
  return (
    <OmniboxField
      text={label ?? url}
      display={label ?? addressDisplayHost(url)}
      showsEnd={label === null}
      hint={texts.pick("搜索或输入网址", "Search or type URL")}
      semanticLabel={texts.pick("地址栏", "Address bar")}
      // A page that couldn't be loaded has shown no certificate, or a wrong one.
      secure={url.startsWith("https://") && !error}
      busy={state.loading}
      busyLabel={texts.pick("正在加载", "Loading")}
      leading={tab && !showsNewTabPage && <BarItems place="field" page={page} tab={tab} />}
      // In the field, so that this keeps its width when the button comes and goes.
      trailing={
        state.loading ? (
          <NToolbarButton icon={glyphs.x} label={texts.pick("停止", "Stop")} onPressed={() => tab?.stopLoading()} />
        ) : (
          tab?.incognito && <IncognitoMark />
        )
      }
      area={area}
      autofocus={showsNewTabPage}
      onSubmitted={(text) => runAction(() => page.submitAddress(tab, text))}
      onChanged={(text) => page.onAddressTyped(text)}
      onFocusChange={(focused) => page.onAddressFocusChanged(focused)}
      onLongPress={url !== "" && !isInternal ? () => page.copyCurrentAddress(url) : undefined}
    />
  );
}

/** Nothing else on a web page tells whether its tab is private. */
function IncognitoMark() {
  // The mark is an icon without text, so this label serves both as tooltip and as its name for
  // screen readers.
  const label = appLocalizationsOf(useUiContext()).pick("无痕标签", "Incognito");
  return (
    <span className={styles.incognito} role="img" title={label} aria-label={label}>
      <NIcon glyph={glyphs.hatGlasses} size={18} />
    </span>
  );
}
