/*
 * Shows the page on which search engines are sorted, hidden, shown again, made the default, added
 * and edited. The list section listens to the settings store and draws its rows from it, and every
 * action goes back to the store, so no row keeps a state of its own. A tap on a visible row opens
 * the editor for a custom engine, or a sheet of actions for a built-in one. Adding starts from the
 * toolbar and asks the store first whether there is room for one more.
 */
import { useEffect } from "react";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { nameForLocale, type SearchEngine } from "../brand/search-engine.ts";
import { appServices } from "../data/app-services.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { useGridOrder } from "../kit/grid-order.tsx";
import { NIcon } from "../kit/icon.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { SettingsStore } from "../settings/settings-store.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import { engineDisplayAddress } from "./engine-display-address.ts";
import { SearchEngineEditor } from "./search-engine-editor.tsx";
import { engineImage, prefetchEngineIcons, SearchEngineIcon } from "./search-engine-icon.tsx";
import styles from "./search-engine-settings-page.module.css";

/**
 * Shared by visible and hidden rows through `looksOf`, so that both groups line up.
 */
const ICON_SIZE = 32;

/** Opens the list of search engines. */
export function openSearchEngineSettings(context: UiContext, settings: SettingsStore): Promise<void> {
  // The returned promise is the one that `pushPage` gives. The route has a name of its own, while
  // tracking gets the name `settings`.
  return pushPage(context, {
    name: "settings/search",
    build: () => (
      <TrackedPage pageName="settings">
        <SearchEngineSettingsPage settings={settings} />
      </TrackedPage>
    ),
  });
}

/**
 * Holds only the frame with the title and the add button, and doesn't listen to the store. Changes
 * of the settings redraw the section inside, and the add button reads the store when it is
 * pressed.
 */
function SearchEngineSettingsPage({ settings }: { settings: SettingsStore }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  return (
    <NPageScaffold
      title={texts.pick("搜索引擎", "搜尋引擎", "Search engine")}
      actions={
        <NToolbarButton
          icon={glyphs.plus}
          label={addTitle(context)}
          onPressed={() => addSearchEngine(context, settings)}
        />
      }
    >
      <SearchEngineListSection settings={settings} />
    </NPageScaffold>
  );
}

/**
 * Draws up to two groups: the engines in use, which can be dragged, and the hidden built-in ones,
 * each with a button to show it again. An empty group is left out together with its title.
 */
function SearchEngineListSection({ settings }: { settings: SettingsStore }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // The engines are read from the mutable store during rendering, so without this subscription a
  // move or a change of default would not show up.
  useNotifier(settings);
  // Site icons can arrive after the list is drawn, and this redraws the rows then. A hook can't be
  // called conditionally, so `noIcons` fills in while there are no services.
  useNotifier(appServices()?.favicons ?? noIcons);
  // The default engine counts as visible even when its id is in the hidden list, so it appears in
  // the first group and not in the second.
  const { visibleSearchEngines: engines, hiddenEngines } = settings;
  // The engine that is in effect, not only an explicit choice: without one it is the brand's
  // default, and that row gets the badge. With no engine at all it is null and matches no row.
  const defaultEngine = settings.searchConfig.defaultEngine(BrandPack.current);
  const gripLabel = texts.pick("拖动排序", "拖曳排序", "Drag to reorder");
  const orderOf = useGridOrder({
    count: engines.length,
    columns: 1,
    fixed: 0,
    // Both numbers are places among the visible rows, not in the full order. With a, b, c, d and b
    // hidden, row 2 is d. The store works out the full order from them.
    onMoved: (from, to) => settings.moveEngine(from, to),
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each site is asked once, when the list opens.
  useEffect(() => prefetchEngineIcons(engines), []);
  return (
    <div className={styles.page}>
      {engines.length > 0 && (
        <NListGroup title={texts.pick("默认引擎与列表", "預設引擎與清單", "Default engine and list")}>
          {engines.map((engine, index) => (
            <div key={engine.id} {...orderOf(index)}>
              <NInfoRow
                {...looksOf(context, engine)}
                chips={[
                  engine.id === defaultEngine?.id && (
                    <NBadge key="default" text={texts.pick("默认", "預設", "Default")} tone="brand" />
                  ),
                  engine.isCustom ? (
                    <NBadge key="kind" text={texts.pick("自定义", "自訂", "Custom")} tone="accent" />
                  ) : (
                    <NBadge key="kind" text={texts.pick("内置", "內建", "Built-in")} tone="neutral" />
                  ),
                ]}
                trailing={
                  <button type="button" className={styles.grip} title={gripLabel} aria-label={gripLabel} data-grip>
                    <NIcon glyph={glyphs.gripVertical} size={20} />
                  </button>
                }
                onTap={() => openEngineActions(context, settings, engine)}
              />
            </div>
          ))}
        </NListGroup>
      )}
      <div className={styles.notice}>
        <NNoticeBanner
          message={texts.pick(
            "点一下可以设为默认、编辑或隐藏, 拖动可以排序。",
            "點一下可以設為預設、編輯或隱藏, 拖曳可以排序。",
            "Tap a row to make it the default, edit it or hide it. Drag to reorder.",
          )}
          icon={glyphs.info}
          tone="neutral"
        />
      </div>
      {hiddenEngines.length > 0 && (
        <NListGroup title={texts.pick("已隐藏的内置引擎", "已隱藏的內建引擎", "Hidden built-in engines")}>
          {hiddenEngines.map((engine) => (
            <NInfoRow
              key={engine.id}
              {...looksOf(context, engine)}
              trailing={
                <NActionButton
                  label={texts.pick("显示", "顯示", "Show")}
                  size="compact"
                  onPressed={() => settings.showEngine(engine.id)}
                />
              }
            />
          ))}
        </NListGroup>
      )}
    </div>
  );
}

/**
 * One object for all renders, so the hook gets the same notifier each time. It may stand below the
 * component that uses it, because rendering happens only after the whole module has run.
 */
const noIcons = new ChangeNotifier();

/**
 * The part that a visible and a hidden row have in common. The localized name serves as the title
 * and as the label of the icon, so the two can't differ.
 */
function looksOf(context: UiContext, engine: SearchEngine) {
  const name = nameForLocale(engine, context.read(appLocale).toString());
  return {
    title: name,
    subtitle: engineDisplayAddress(engine.url),
    subtitleLines: 1,
    leading: <SearchEngineIcon engineId={engine.id} label={name} image={engineImage(engine)} size={ICON_SIZE} />,
  };
}

/** What can be done with an engine: a custom one is edited, a built-in one made the default or hidden. */
async function openEngineActions(context: UiContext, settings: SettingsStore, engine: SearchEngine): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  // Custom engines end here: the editor gets the store and makes its changes itself. What follows
  // deals with built-in engines, the only ones that can be hidden.
  if (engine.isCustom) {
    const title = texts.pick("编辑搜索引擎", "編輯搜尋引擎", "Edit search engine");
    await showAdaptiveSheet(
      context,
      (close) => <SearchEngineEditor settings={settings} engine={engine} onClose={close} />,
      title,
    );
    return;
  }
  // Taken once, before the sheet opens. It is true for the brand's default as well when the user
  // never chose one, so "Make default" is then disabled and the banner explains why hiding is too.
  const isDefault = settings.searchConfig.defaultEngine(BrandPack.current)?.id === engine.id;
  // The sheet only reports which button was pressed. The change itself follows after it has
  // closed, outside the sheet's content.
  const chosen = await showAdaptiveSheet<"makeDefault" | "hide">(
    context,
    (close) => (
      <div className={styles.actions}>
        <NActionButton
          label={texts.pick("设为默认", "設為預設", "Make default")}
          filled
          onPressed={isDefault ? null : () => close("makeDefault")}
        />
        <NActionButton
          label={texts.pick("隐藏", "隱藏", "Hide")}
          onPressed={settings.canHideEngine(engine) ? () => close("hide") : null}
        />
        {isDefault && (
          <NNoticeBanner
            message={texts.pick(
              "默认引擎不能隐藏, 请先把别的引擎设为默认。",
              "預設引擎不能隱藏, 請先把別的引擎設為預設。",
              "The default engine can't be hidden. Make another engine the default first.",
            )}
            icon={glyphs.info}
            tone="neutral"
          />
        )}
      </div>
    ),
    nameForLocale(engine, context.read(appLocale).toString()),
  );
  // A sheet that closes without a button gives neither value, and the settings stay as they are.
  if (chosen === "makeDefault") await settings.setDefaultEngine(engine);
  else if (chosen === "hide") await settings.hideEngine(engine.id);
}

async function addSearchEngine(context: UiContext, settings: SettingsStore): Promise<void> {
  // An empty form is enough to learn whether there is room, because the limit depends on the
  // number of custom engines and not on the fields. The issues that the empty name and address
  // cause are ignored. With 19 custom engines the editor opens, with 20 the toast appears.
  const { limitReached } = settings.validateEngineDraft({ name: "", url: "", suggestUrl: "", keyword: "" });
  if (limitReached) {
    // The number is written out in each language, so it has to change together with
    // `MAX_CUSTOM_ENGINES`.
    const message = pagesLocalizationsOf(context).pick(
      "最多可以添加 20 个搜索引擎",
      "最多可以新增 20 個搜尋引擎",
      "You can add up to 20 search engines",
    );
    showToast(context, message, { tone: "warning" });
    return;
  }
  await showAdaptiveSheet(
    context,
    (close) => <SearchEngineEditor settings={settings} engine={null} onClose={close} />,
    addTitle(context),
  );
}

/**
 * Used for the toolbar button and for the sheet that it opens, so both carry the same words.
 */
function addTitle(context: UiContext): string {
  return pagesLocalizationsOf(context).pick("添加搜索引擎", "新增搜尋引擎", "Add search engine");
}
