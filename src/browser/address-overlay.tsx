/*
 * Draws the overlay that is shown during address editing. The trimmed text from page.editing
 * drives the lookup of suggestions, and the filtered result feeds both the rows and the hook that
 * marks one of them. Row taps and that hook share one function for opening an address. The row of
 * engines works apart from this: it writes page.chosenEngine and reads it back to select its tab.
 */
import { useLayoutEffect, useRef } from "react";
import { appLocale, appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { nameForLocale, type SearchEngine } from "../brand/search-engine.ts";
import { useAddressSuggestions } from "../data/use-address-suggestions.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NPageBackdrop } from "../kit/shells/page-backdrop.tsx";
import { NSegmentedTabs } from "../kit/shells/segmented-tabs.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import styles from "./address-overlay.module.css";
import type { BrowserPageState } from "./browser-page-state.ts";
import { MARKED_ID, useMarkedSuggestion } from "./marked-suggestion.tsx";

/** Covers the page while somebody types an address: offers search engines, the clipboard and pages that match. */
export function AddressBarSuggestions({ page }: { page: BrowserPageState }) {
  const texts = appLocalizationsOf(useUiContext());
  const { database } = page.services;
  const { current } = page.tabs;
  const editing = useValue(page.editing);
  // Trimmed, so a field with only blanks counts as empty, also for the incognito rule below.
  const typed = editing?.text.trim() ?? "";
  const known = useAddressSuggestions(database, page.accountId, typed);
  // In incognito the history is only searched: nobody shall see by accident what was visited last.
  const showsVisited = typed !== "" || !current?.incognito;
  // With an empty field in an incognito tab only bookmarks remain; after the first letter,
  // matching history joins them. Without a current tab the history is shown as usual.
  const suggestions = known.filter(({ kind }) => showsVisited || kind === "bookmark");

  const open = (url: string) => {
    // Editing ends before the address is submitted. The address goes to the tab that was current
    // when this list was drawn.
    page.endAddressEditing();
    return page.submitAddress(current, url);
  };
  // Gets the filtered list, so history that is hidden is not handed over for marking. The returned
  // address is compared with each row's, and the row that matches carries MARKED_ID and the marked
  // style.
  const marked = useMarkedSuggestion(
    typed,
    suggestions.map(({ url }) => url),
    open,
  );
  return (
    <NPageBackdrop quiet={current?.incognito}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: nobody presses the list itself. */}
      <div
        className={styles.list}
        // A press must leave the focus in the field, or the editing would end before it has arrived.
        onMouseDown={(event) => event.preventDefault()}
      >
        <SearchEngines page={page} />
        {editing?.clipboardHasText && (
          <NListGroup>
            <NInfoRow
              title={texts.pick("粘贴剪贴板内容", "Paste from clipboard")}
              icon={glyphs.clipboard}
              onTap={() => page.pasteAndGo(current)}
            />
          </NListGroup>
        )}
        {suggestions.length > 0 && (
          <NListGroup>
            {suggestions.map(({ kind, title, url }) => (
              <div
                key={url}
                id={url === marked ? MARKED_ID : undefined}
                className={url === marked ? styles.marked : ""}
              >
                <NInfoRow
                  title={title}
                  subtitle={url}
                  subtitleLines={1}
                  icon={kind === "bookmark" ? glyphs.bookmark : glyphs.history}
                  trailing={
                    kind === "bookmark" && (
                      <span className={styles.kind}>
                        <NBadge text={texts.pick("书签", "Bookmarks")} tone="accent" />
                      </span>
                    )
                  }
                  onTap={() => open(url)}
                />
              </div>
            ))}
          </NListGroup>
        )}
      </div>
    </NPageBackdrop>
  );
}

/** Wide enough for the names of the usual engines. */
const ENGINE_WIDTH = 112;

/** Chooses the engine for the next search only. */
function SearchEngines({ page }: { page: BrowserPageState }) {
  const locale = useUiContext().read(appLocale);
  const settings = useNotifier(page.services.settings);
  // A choice made on this page wins; without one, the default from the settings applies, which may
  // depend on the brand.
  const chosen = useValue(page.chosenEngine) ?? settings.searchConfig.defaultEngine(BrandPack.current);
  // Their number sets the least width of the tabs: six engines need 6 × 112 = 672 pixels, and a
  // narrower row has to scroll. If the chosen engine is not among them, the first tab is shown as
  // selected.
  const engines: readonly SearchEngine[] = settings.visibleSearchEngines;
  const row = useRef<HTMLDivElement>(null);
  const id = chosen?.id;
  // Runs after the tabs are in the document but before they are painted, so the selected one is in
  // view from the start. It finds the tab by its aria-selected attribute and does nothing when
  // there is none.
  useLayoutEffect(() => {
    const tab = id && row.current?.querySelector('[aria-selected="true"]');
    if (tab) tab.scrollIntoView({ block: "nearest", inline: "center" });
  }, [id]);
  // One engine leaves nothing to choose. This return has to stay below the hooks, since React
  // needs the same hooks in each render.
  if (engines.length < 2) return null;
  return (
    <div ref={row} className={styles.engines}>
      <div style={{ minWidth: engines.length * ENGINE_WIDTH }}>
        <NSegmentedTabs
          labels={engines.map((engine) => nameForLocale(engine, locale.toString()))}
          selectedIndex={Math.max(
            engines.findIndex((engine) => engine.id === chosen?.id),
            0,
          )}
          onChanged={(index) => {
            // The labels are made from engines in the same order, so the index fits this list.
            page.chosenEngine.value = engines[index]!;
          }}
        />
      </div>
    </div>
  );
}
