/*
 * Lays out the shortcuts of the home page: the person's entries, then ads, then the tile that adds
 * a site. The grid keeps just view state, its column count and whether tiles make an entrance;
 * changes go out through callbacks in the props, and their result comes back as new `entries`.
 * EntryTile reads the entry's target to choose a look and a kind of tile, some of which follow
 * live data. While editing, that live data is withheld and a tap renames instead of opening.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { canonicalInternalPageId } from "../../addresses/internal-pages.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { appServices } from "../../data/app-services.ts";
import type { ActiveDownloadsWatcher } from "../../downloads/active-downloads-watcher.ts";
import type { PlacementItem } from "../../feed/ads/placement.ts";
import { isHttpUrlWithHost } from "../../formats/web-addresses.ts";
import type { NEntryArt } from "../../kit/content/tiles/entry-look.ts";
import { NLauncherTile } from "../../kit/content/tiles/launcher-tile.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { useGridOrder } from "../../kit/grid-order.tsx";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useTextScale } from "../../kit/use-theme.tsx";
import type { MemberSnapshot } from "../../member/member-snapshot.ts";
import { ChangeNotifier, type ValueListenable } from "../../toolkit/change-notifier.ts";
import { logFailure } from "../../toolkit/error-reporter.ts";
import { type PictureSource, pictureAt } from "../../toolkit/picture-cache.ts";
import { useSecondTapsOnGone } from "../../toolkit/second-taps.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useSelected } from "../../toolkit/use-value.ts";
import type { HomeEntry } from "./home-entry.ts";
import { MAX_ENTRIES } from "./home-shortcuts.ts";
import { ActivityTile, CheckinTile } from "./member-tiles.tsx";
import { downloadsProgress, ShortcutStatusCard, statusOfDownloads } from "./shortcut-status-card.tsx";
import styles from "./shortcuts-grid.module.css";

export interface HomeShortcutsGridProps {
  readonly entries: readonly HomeEntry[];
  readonly onOpen: (entry: HomeEntry) => unknown;
  /** While it is so, tiles are moved, renamed and removed. */
  readonly isEditing: boolean;
  /** A tile was held: the person wants to change something. */
  readonly onEdit: () => void;
  readonly onAdd: () => unknown;
  readonly onMoved: (from: number, to: number) => unknown;
  readonly onRename: (entry: HomeEntry) => unknown;
  readonly onRemove: (entry: HomeEntry) => unknown;
  /** Ads, which stand behind the person's own entries. */
  readonly sponsored: readonly PlacementItem[];
  readonly pictureOf: (item: PlacementItem) => PictureSource | null;
  /**
   * Called for each ad after each render of the grid, not once per ad, so the receiver has to cope
   * with repeats.
   */
  readonly onSponsoredShown: (item: PlacementItem) => void;
  readonly onSponsoredTap: (item: PlacementItem) => unknown;
  readonly onSponsoredHeld: (item: PlacementItem) => unknown;
  /** For the tile of the downloads; null where nobody shall see them. */
  readonly downloads: ActiveDownloadsWatcher | null;
  /** For the tiles of check-in and activities; null where nobody shall see it. */
  readonly member: ValueListenable<MemberSnapshot | null> | null;
  /** The icon of a page of the app. */
  readonly iconOfPage: (id: string) => Glyph;
}

/** Has room for the names of the app's own pages. */
const SMALLEST_CELL = 71;

/** The tiles rise only on the first page after a start. */
let hasEntered = false;

/** Subscribed to in place of downloads and site icons where there are none. */
const nothing = new ChangeNotifier();

/** Places to go to, in tiles. Held, they can be moved. */
export function HomeShortcutsGrid(props: HomeShortcutsGridProps) {
  const { entries, sponsored, isEditing, onEdit, onSponsoredShown } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  const grid = useRef<HTMLUListElement>(null);
  const [columns, setColumns] = useState(5);
  const textScale = useTextScale();
  useWidth(grid, (width) => {
    // Dividing by the text scale makes large text count as a narrower grid. A width of 400 at
    // scale 1 has room for 5 columns (5 * 71 = 355) but not for 8 (568); at scale 1.5 about 267 is
    // left, enough for 3 (213) but not for 4 (284). The numbers must fall from left to right,
    // because `find` takes the first that fits. Below 213 there are 2 columns.
    const room = width / textScale;
    setColumns([10, 8, 5, 4, 3].find((columns) => room >= columns * SMALLEST_CELL) ?? 2);
  });
  // useState keeps the value of the first render, so this grid goes on with its entrance although
  // the effect below sets the flag right after mounting. A grid mounted later starts with false.
  const [enters] = useState(!hasEntered);
  useEffect(() => {
    hasEntered = true;
  }, []);
  // Counts the entries alone, so the ads and the adding tile take no part in the reordering.
  // Lifting a tile also switches editing on.
  const cell = useGridOrder({ count: entries.length, columns, fixed: 0, onMoved: props.onMoved, onLifted: onEdit });
  useEffect(() => {
    for (const item of sponsored) onSponsoredShown(item);
  });
  // Used in the capture phase, hence before the click reaches a tile. That matters after a
  // removal, when the next tile moves to where the last tap was.
  const dropSecondTap = useSecondTapsOnGone(entries.length);
  return (
    <ul
      ref={grid}
      onClickCapture={dropSecondTap}
      className={`${styles.grid} ${isEditing ? styles.editing : ""}`}
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
      aria-label={texts.pick("快捷入口", "捷徑", "Shortcuts")}
    >
      {entries.map((entry, i) => {
        // These two handlers are taken out of the rest to be treated apart: the one for keys is
        // attached only while editing, and the one for the context menu runs first, before editing
        // may be switched on.
        const { className, onContextMenu, onKeyDown, ...order } = cell(i);
        return (
          <li
            key={entry.id}
            {...order}
            className={className}
            onKeyDown={isEditing ? onKeyDown : undefined}
            onContextMenu={(event) => {
              onContextMenu?.(event);
              // A finger that is held causes this event, too, but has lifted the tile by then.
              if ((event.nativeEvent as PointerEvent).pointerType !== "touch") onEdit();
            }}
          >
            <EntryTile {...props} entry={entry} place={i} entranceIndex={enters ? i : null} />
          </li>
        );
      })}
      {sponsored.map((item, i) => (
        <li key={`ad ${item.id}`} className={styles.aside}>
          <NLauncherTile
            icon={glyphs.globe}
            picture={props.pictureOf(item)}
            title={item.title}
            art="plain"
            colorSeed={entries.length + i}
            badgeText={texts.pick("赞助", "贊助", "Sponsored")}
            entranceIndex={enters ? entries.length + i : null}
            onTap={() => props.onSponsoredTap(item)}
            onLongPress={() => props.onSponsoredHeld(item)}
          />
        </li>
      ))}
      <li>
        <NLauncherTile
          icon={glyphs.plus}
          title={texts.pick("添加", "新增", "Add")}
          placeholder
          disabled={entries.length >= MAX_ENTRIES}
          entranceIndex={enters ? entries.length + sponsored.length : null}
          onTap={props.onAdd}
        />
      </li>
    </ul>
  );
}

/** What the pages of the app look like that have a look of their own. */
const arts: Readonly<Record<string, readonly [art: NEntryArt, icon: Glyph]>> = {
  "ai-search": ["sparkle", glyphs.stars],
  checkin: ["gift", glyphs.gift],
  downloads: ["download", glyphs.download],
  activity: ["star", glyphs.star],
  history: ["history", glyphs.history],
};

type EntryTileProps = HomeShortcutsGridProps & {
  readonly entry: HomeEntry;
  readonly place: number;
  readonly entranceIndex: number | null;
};

function EntryTile(props: EntryTileProps) {
  const { entry, place, isEditing, entranceIndex, onOpen, onRename, onRemove, downloads, iconOfPage } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // Called for pages of the app as well, since a hook can't be skipped from one render to the
  // next; for those it gives null.
  const picture = useSiteIcon(entry.target);
  // The name ends at the first slash, question mark or hash: `page:downloads?x=1` gives
  // `downloads`. A web address doesn't match and gives null.
  const page = /^page:([^/?#]+)/.exec(entry.target)?.[1] ?? null;
  const id = page && canonicalInternalPageId(page.toLowerCase());
  // Three cases: a page listed in `arts` brings its own look, another page is plain with the icon
  // from iconOfPage, and an entry without a page id is plain with a letter.
  const [art, icon] = (id && arts[id]) || (["plain", id ? iconOfPage(id) : letterOf(entry)] as const);
  const tile = {
    icon,
    picture,
    art,
    colorSeed: place,
    title: entry.title,
    entranceIndex,
    // Spreading false in the next lines adds no keys, so outside editing the tile has no onRemove
    // at all.
    onTap: () => (isEditing ? onRename(entry) : onOpen(entry)),
    ...(isEditing && { onRemove: () => onRemove(entry), removeLabel: texts.pick("删除", "刪除", "Delete") }),
  };
  // Null while editing, the same value as where nobody shall see the member's data. The downloads
  // are withheld below in the same way.
  const member = isEditing ? null : props.member;
  if (id === "checkin") return <CheckinTile tile={tile} member={member} />;
  if (id === "activity") return <ActivityTile tile={tile} member={member} />;
  if (id === "downloads") return <DownloadsTile tile={tile} downloads={isEditing ? null : downloads} />;
  return <NLauncherTile {...tile} />;
}

/**
 * Without a watcher or without tasks this is the plain tile. Otherwise the number of tasks, their
 * joint progress and the card are added; the number shows even while no size is known and the
 * progress is null.
 */
function DownloadsTile(props: {
  tile: Parameters<typeof NLauncherTile>[0];
  downloads: ActiveDownloadsWatcher | null;
}): ReactNode {
  const texts = pagesLocalizationsOf(useUiContext());
  const { downloads } = props;
  useNotifier(downloads ?? nothing);
  const tasks = downloads?.tasks ?? [];
  if (tasks.length === 0) return <NLauncherTile {...props.tile} />;
  return (
    <NLauncherTile
      {...props.tile}
      count={tasks.length}
      progress={downloadsProgress(tasks)}
      hoverCard={<ShortcutStatusCard heading={props.tile.title} {...statusOfDownloads(texts, tasks)} />}
    />
  );
}

/** The site's own icon, as soon as there is one. */
function useSiteIcon(target: string): PictureSource | null {
  const favicons = isHttpUrlWithHost(target) ? appServices()?.favicons : null;
  // Rendering just reads the address known so far. The effect below asks for the icon, and the
  // subscription brings in the address once the favicons notify. A new target starts a new
  // request.
  const address = useSelected(favicons ?? nothing, () => favicons?.iconAddressFor(target) ?? null);
  useEffect(() => {
    if (favicons) logFailure(favicons.fetchIcon(target), "site icon not fetched: ");
  }, [favicons, target]);
  return address === null ? null : pictureAt(address);
}

/** Stands on the tile of a site without an icon. */
function letterOf({ title, target }: HomeEntry): Glyph {
  // Takes a whole code point, so an emoji at the start isn't cut in half: `news` gives 78, the
  // code of N. An empty title falls back to the target, and the `!` relies on one of the two
  // having text.
  return (title || target).toUpperCase().codePointAt(0)!;
}
