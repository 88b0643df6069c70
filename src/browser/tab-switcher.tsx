/*
 * Draws the tab switcher: a choice between normal and incognito tabs, a search field, the grid of
 * matching tabs and a bar of buttons. The chosen kind is held at the top, because it decides both
 * how the surrounding `PrivateArea` behaves and which tabs the panel lists. The panel derives its
 * counts and the visible tabs from the manager on each draw and keeps only the search text itself.
 * Taps go to one `TabSwitcherActions` object, whose changes to the manager then come back as a new
 * draw.
 */
import { useMemo, useState } from "react";
import { isInternalPageUrl } from "../addresses/page-kinds.ts";
import { type AppLocalizations, appLocale, appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NSearchField } from "../kit/content/controls/search-field.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NBottomBar } from "../kit/overlays/bottom-bar.tsx";
import { NNoticePanel } from "../kit/shells/notice-panel.tsx";
import { NSegmentedTabs } from "../kit/shells/segmented-tabs.tsx";
import { NBarSurface } from "../kit/shells/selection-bar.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import { PrivateArea } from "./private-area.tsx";
import { TabGrid } from "./tab-grid.tsx";
import styles from "./tab-switcher.module.css";
import { TabSwitcherActions } from "./tab-switcher-actions.tsx";
import { displayTitle } from "./tab-title.ts";

/** All open tabs, over the whole browser page: to look through, to change and to tidy up. */
export function TabSwitcher({ page }: { page: BrowserPageState }) {
  // Begins with the kind of the current tab, or with normal tabs if there is none. The initializer
  // runs once, so a later change of the current tab doesn't switch the view.
  const [showsIncognito, setShowsIncognito] = useState(() => page.tabs.current?.incognito ?? false);
  return (
    <PrivateArea incognito={showsIncognito}>
      <SwitcherPanel page={page} showsIncognito={showsIncognito} onKindChosen={setShowsIncognito} />
    </PrivateArea>
  );
}

function SwitcherPanel(props: {
  page: BrowserPageState;
  showsIncognito: boolean;
  onKindChosen: (incognito: boolean) => void;
}) {
  const { page, showsIncognito, onKindChosen } = props;
  const context = useUiContext();
  const texts = appLocalizationsOf(context);
  // Subscribes to the manager as a whole, since the counts, the list and the number of recently
  // closed tabs below all depend on it.
  const manager = useNotifier(page.tabs);
  const [query, setQuery] = useState("");
  // The same object has to last from draw to draw: it remembers the undo offer and whether a new
  // tab is being opened. A new one each time would lose both, and would also make the memoized
  // grid cells draw again.
  const actions = useMemo(() => new TabSwitcherActions(page, context), [page, context]);

  // Both counts ignore the search. With 7 tabs, 2 of them incognito, the labels say 5 and 2
  // whatever is typed.
  const incognitoCount = manager.tabs.filter((tab) => tab.incognito).length;
  const normalCount = manager.tabs.length - incognitoCount;
  const count = showsIncognito ? incognitoCount : normalCount;
  // The search field goes with the last tab, and begins empty when it comes back.
  if (count === 0 && query !== "") setQuery("");
  // This form is used for matching and also goes to the grid, which scrolls back to the first
  // result when its query changes. Typing "News" and then a space gives "news" both times, so the
  // grid stays where it is.
  const searched = query.trim().toLowerCase();
  // Can be empty while `count` isn't. The body below tells these cases apart: no match for the
  // search, or no tabs of this kind at all.
  const visible = manager.tabs.filter(
    (tab) => tab.incognito === showsIncognito && matches(context, manager, tab, searched),
  );
  return (
    <div className={styles.panel}>
      <NSegmentedTabs
        labels={[
          `${texts.pick("标签", "Tabs")} · ${normalCount}`,
          `${texts.pick("无痕", "Incognito")} · ${incognitoCount}`,
        ]}
        selectedIndex={showsIncognito ? 1 : 0}
        onChanged={(index) => {
          // Kind and query change together. The search field is keyed by kind and so starts empty
          // after the switch; an old query would go on filtering behind an empty field.
          onKindChosen(index === 1);
          setQuery("");
        }}
      />
      {count > 0 && (
        <div className={styles.search}>
          <div className={styles.field}>
            <NSearchField
              key={String(showsIncognito)}
              hint={texts.pick("搜索标签(标题 / 网址)", "Search tabs (title / address)")}
              onChanged={setQuery}
            />
          </div>
          <NToolbarButton
            icon={glyphs.ellipsis}
            label={texts.pick("更多", "More")}
            onPressed={() => actions.showMore(showsIncognito)}
          />
        </div>
      )}
      <div className={styles.body}>
        {visible.length > 0 ? (
          <TabGrid key={String(showsIncognito)} manager={manager} tabs={visible} query={searched} actions={actions} />
        ) : count > 0 ? (
          <NStatusPanel icon={glyphs.layers2} mood="curious" title={texts.pick("没有匹配的标签", "No matching tabs")} />
        ) : showsIncognito ? (
          <IncognitoNotice onAction={() => actions.openNew(true)} />
        ) : (
          <NStatusPanel
            icon={glyphs.layers2}
            mood="curious"
            title={texts.pick("这里还没有标签", "No tabs here yet")}
            primaryLabel={texts.pick("新建标签页", "New tab")}
            onPrimary={() => actions.openNew(false)}
          />
        )}
      </div>
      <NBottomBar>
        <NBarSurface>
          <div className={styles.start}>
            {!showsIncognito && (
              <NActionButton
                label={`${texts.pick("最近关闭", "Recently closed")} · ${manager.recentlyClosed.length}`}
                textOnly
                size="compact"
                onPressed={manager.recentlyClosed.length > 0 ? () => actions.showRecentlyClosed() : null}
              />
            )}
          </div>
          <NToolbarButton
            icon={glyphs.plus}
            filled
            label={
              showsIncognito ? texts.pick("新建无痕标签页", "New incognito tab") : texts.pick("新建标签页", "New tab")
            }
            onPressed={() => actions.openNew(showsIncognito)}
          />
          <div className={styles.end}>
            <NActionButton
              label={texts.pick("完成", "Done")}
              textOnly
              size="compact"
              onPressed={() => actions.finish()}
            />
          </div>
        </NBarSurface>
      </NBottomBar>
    </div>
  );
}

/**
 * Expects `query` trimmed and in lower case, as the caller prepares it. An empty one matches every
 * tab.
 */
function matches(context: UiContext, manager: TabManager, tab: BrowserTab, query: string): boolean {
  // Searches the name that the card shows, so a tab without a title of its own is found by "Home"
  // or its Chinese counterpart.
  if (query === "" || displayTitle(context, manager, tab).toLowerCase().includes(query)) return true;
  const url = manager.urlOf(tab);
  return !isInternalPageUrl(url) && url.toLowerCase().includes(query);
}

/**
 * Stands in for the grid while there is no incognito tab, and offers to open the first one.
 */
function IncognitoNotice({ onAction }: { onAction: () => unknown }) {
  const context = useUiContext();
  const texts = appLocalizationsOf(context);
  return (
    <NNoticePanel
      title={guardBubbleTitle(texts, context.read(appLocale).language)}
      message={texts.pick(
        "在这里看过的网页、搜过的词、登录的账号, 关掉无痕标签就全部清空。",
        "Pages you visit, searches and sign-ins here are all cleared when you close your incognito tabs.",
      )}
      points={texts.pick(["不留历史", "不存 Cookie", "不记表单"], ["No history", "No cookies kept", "No form data"])}
      actionLabel={texts.pick("新建无痕标签页", "New incognito tab")}
      onAction={onAction}
    />
  );
}

function guardBubbleTitle(texts: AppLocalizations, language: string): string {
  const { assistantName, assistantNameLatin } = BrandPack.current;
  // Prefers the name that suits the language, then takes whichever exists. In English with only
  // `assistantName` set, that one is used. `??` passes over a missing name but not a blank one.
  const name = (language === "zh" ? assistantName : assistantNameLatin) ?? assistantName ?? assistantNameLatin;
  // Covers a missing name as well as one of nothing but spaces, which would leave a gap in the
  // sentence.
  if (!name?.trim()) return texts.pick("为你撑起守护气泡", "Your guard bubble is up");
  return texts.pick(`${name.trim()}替你撑起守护气泡`, `${name.trim()} has your guard bubble up`);
}
