/*
 * Ties the grid of shortcuts to the store, the dialogs and the ads behind it. useEntries reads the
 * store anew when its version changes and filters the result; the section shows that, fills free
 * places with ads and turns the grid's callbacks into calls on the store. A change thus travels
 * from grid to store and returns as new entries. Incognito is passed along to the entries and the
 * reported events, and it withholds downloads and member data from the grid.
 */
import { useEffect, useMemo, useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import { ActiveDownloadsWatcher } from "../../downloads/active-downloads-watcher.ts";
import { downloadManager } from "../../downloads/open-downloads.ts";
import type { PlacementItem } from "../../feed/ads/placement.ts";
import { FeedImage } from "../../feed/feed-item.ts";
import { hostOrSelf, isHttpUrlWithHost } from "../../formats/web-addresses.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { showActionSheet } from "../../kit/overlays/action-sheet.tsx";
import { promptForText, promptForTexts } from "../../kit/overlays/prompts.tsx";
import { trackAction, trackImpression } from "../../reporting/brand-events.ts";
import { resolveOmniboxInput } from "../../search/omnibox-input.ts";
import type { AppSection } from "../../tabs/browser-page-link.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useSelected } from "../../toolkit/use-value.ts";
import type { AdHostState } from "../ad-host-state.ts";
import type { HomePageProps } from "../home-page.tsx";
import type { HomeEntry } from "./home-entry.ts";
import { type HomeShortcuts, visibleHomeEntries } from "./home-shortcuts.ts";
import { HomeShortcutsGrid } from "./shortcuts-grid.tsx";
import styles from "./shortcuts-section.module.css";

/** The person's own places, and how they are changed. */
export function ShortcutsSection(
  props: Pick<HomePageProps, "parts" | "tab" | "sections"> & {
    readonly onOpen: (entry: HomeEntry) => unknown;
    /** Null where there are none. */
    readonly ads: AdHostState | null;
    readonly isEditing: boolean;
    readonly onEdit: () => void;
  },
) {
  const { parts, tab, sections, onOpen, ads, isEditing, onEdit } = props;
  const { shortcuts, feeds } = parts;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Whatever watchSites returns becomes the clean-up of this effect, so it has to be a function or
  // undefined.
  useEffect(() => shortcuts.watchSites(), [shortcuts]);
  const { incognito } = tab;
  const { all, entries } = useEntries(shortcuts, sections, incognito);
  useReportedEntries(entries, incognito);
  // Counts the visible entries, not `all`, so one that is hidden here leaves its place to an ad.
  const sponsored = ads?.itemsFor("newtab.sites").slice(0, sponsoredTileCount(entries)) ?? [];
  return (
    <div className={styles.section}>
      {isEditing && (
        <div className={styles.heading}>
          <h2>{texts.pick("我的快捷入口", "我的捷徑", "My shortcuts")}</h2>
          <span>{texts.pick("拖动排序, 点一下改名", "拖曳排序, 點一下改名", "Drag to reorder, tap to rename")}</span>
        </div>
      )}
      <HomeShortcutsGrid
        entries={entries}
        onOpen={onOpen}
        isEditing={isEditing}
        onEdit={onEdit}
        onAdd={() => {
          trackAction("new_tab", "site_add", { itemType: "site", incognito });
          return addSite(context, shortcuts);
        }}
        onMoved={(from, to) => {
          // Both numbers are places among the visible entries, and `to` counts after the tile has
          // been taken out: moving 0 to 2 in A, B, C gives B, C, A. `all` goes along because it
          // can hold entries that are hidden here and missing from the new order.
          const moved = entries[from]!;
          return shortcuts.arrange(all, entries.toSpliced(from, 1).toSpliced(to, 0, moved), moved);
        }}
        onRename={(entry) => renameEntry(context, shortcuts, entry)}
        onRemove={(entry) => shortcuts.remove(entry)}
        sponsored={sponsored}
        pictureOf={({ imageUrl }) => feeds?.feed.picture(FeedImage.fromJson({ url: imageUrl })) ?? null}
        onSponsoredShown={(item) => ads?.scheduleImpression(item)}
        onSponsoredTap={(item) => ads?.clickAd(item)}
        onSponsoredHeld={(item) => ads && showSponsoredTileMenu(context, ads, item)}
        downloads={useDownloads(incognito)}
        member={incognito ? null : parts.member}
        iconOfPage={(id) => sections.find((section) => section.id === id)?.icon ?? glyphs.globe}
      />
    </div>
  );
}

/** Reports once for each entry that it was shown. */
function useReportedEntries(entries: readonly HomeEntry[], incognito: boolean): void {
  // Lives as long as the section, so neither a rerender nor a new order reports an entry twice;
  // after a remount each counts afresh. The reported index is the place where the entry was first
  // seen.
  const [reported] = useState(() => new Set<string>());
  useEffect(() => {
    for (const [index, { id, target }] of entries.entries()) {
      if (reported.has(id)) continue;
      reported.add(id);
      const kind = target.startsWith("page:") ? "page" : "site";
      trackImpression("new_tab", kind, index, { itemType: kind, incognito });
    }
  }, [entries, reported, incognito]);
}

/** What can be shown here and now, and what could come back. */
export function useEntries(shortcuts: HomeShortcuts, sections: readonly AppSection[], incognito: boolean) {
  // The store stays the same object when its content changes, so the version is what makes the
  // memo below run again.
  const { version } = useNotifier(shortcuts);
  // A string is compared by value among the memo's dependencies, whereas a locale object would be
  // compared by identity.
  const locale = useUiContext().read(appLocale).toString();
  const device = useSelected(deviceFacts, ({ value }) => value.formFactor) === "desktop" ? "desktop" : "mobile";
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for all that the shortcuts hold.
  return useMemo(() => {
    const { current: brand } = BrandPack;
    const hasPage = (id: string) => sections.some((section) => section.id === id);
    const all = shortcuts.entries(brand, locale, device, incognito);
    return {
      all,
      entries: visibleHomeEntries(all, brand, hasPage),
      removed: visibleHomeEntries(shortcuts.removedEntries(brand, locale, device, incognito), brand, hasPage),
    };
  }, [shortcuts, version, sections, locale, device, incognito]);
}

const PLACES = 14;

/** Sponsored tiles only fill up what the person leaves free. */
export function sponsoredTileCount(entries: readonly HomeEntry[]): number {
  // 10 entries leave 4 places, 14 or more leave none. The lower bound matters to the caller's
  // `slice(0, n)`: a negative end counts from the back and would let ads through.
  return Math.max(PLACES - entries.length, 0);
}

async function addSite(context: UiContext, shortcuts: HomeShortcuts): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  // Used for the check and again for the result, so the address that gets stored is the one the
  // validator saw.
  const addressOf = (text: string) => resolveOmniboxInput(text, null);
  const answer = await promptForTexts(
    context,
    [
      { label: texts.pick("网址", "網址", "Address"), initialText: "", keyboard: "url" },
      { label: texts.pick("名称(选填)", "名稱(選填)", "Name (optional)"), initialText: "" },
    ],
    texts.pick("添加网站", "新增網站", "Add a site"),
    {
      validator: ([address = ""]) =>
        isHttpUrlWithHost(addressOf(address))
          ? null
          : texts.pick(
              "请输入网址, 例如 https://example.com",
              "請輸入網址, 例如 https://example.com",
              "Enter a web address, such as https://example.com",
            ),
    },
  );
  if (!answer) return;
  // The validator has accepted this text as a web address with a host, which is why the result
  // isn't checked for null again.
  const url = addressOf(answer[0]!)!;
  await shortcuts.add(answer[1]!.trim() || hostOrSelf(url).replace(/^www\./, ""), url);
}

async function renameEntry(context: UiContext, shortcuts: HomeShortcuts, entry: HomeEntry): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  const title = texts.pick("改名", "重新命名", "Rename");
  const options = { initialText: entry.title };
  const name = await promptForText(context, texts.pick("名称", "名稱", "Name"), title, options);
  // A dismissed prompt and a blank name both leave the old title as it is.
  if (name?.trim()) await shortcuts.rename(entry, name.trim());
}

/**
 * Opening from the menu goes through clickAd, the same path as a plain tap on the tile.
 */
async function showSponsoredTileMenu(context: UiContext, ads: AdHostState, item: PlacementItem): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  await showActionSheet(context, [
    { icon: glyphs.externalLink, label: texts.pick("打开", "開啟", "Open"), onTap: () => ads.clickAd(item) },
    {
      icon: glyphs.eyeOff,
      label: texts.pick("不再显示", "不再顯示", "Don't show this again"),
      onTap: () => ads.closeAd(item),
    },
  ]);
}

/** The running downloads. Null in incognito, where nobody shall see them. */
function useDownloads(incognito: boolean): ActiveDownloadsWatcher | null {
  const [watcher, setWatcher] = useState<ActiveDownloadsWatcher | null>(null);
  useEffect(() => {
    // When incognito is switched on, the clean-up of the run before has already disposed of the
    // watcher and set the state to null, so nothing is left to do.
    if (incognito) return;
    let made: ActiveDownloadsWatcher | null = null;
    // The manager may arrive after the clean-up has run. Without this flag a watcher would then be
    // made that nobody disposes of.
    let isWanted = true;
    void downloadManager().then((manager) => {
      if (!manager || !isWanted) return;
      made = new ActiveDownloadsWatcher(manager);
      setWatcher(made);
    });
    // `made` belongs to this run of the effect, so the clean-up disposes of its own watcher and
    // not of a later one. Clearing the state keeps the grid from holding on to a disposed watcher.
    return () => {
      isWanted = false;
      made?.dispose();
      setWatcher(null);
    };
  }, [incognito]);
  return watcher;
}
