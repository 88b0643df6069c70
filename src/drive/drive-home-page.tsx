/*
 * Shows an account's drive as four tabs and leads from the first of them to search, categories,
 * shares, the vault and the trash. One `DriveHomeSummary`, owned by the page, holds quota, usage,
 * recent files and arrivals; the dashboard draws from it, and actions ask it to load again, so
 * news comes back through its notifications. While signed out with nothing loaded yet, a sign-in
 * panel takes the place of the tabs. Screens opened from the toolbar or the shortcuts may hand
 * back a folder, which `useFolderOpener` opens before the summary is read again.
 */
import { type ReactNode, useRef, useState } from "react";
import { ensureSignedIn } from "../account/account-home-page.tsx";
import { counted } from "../base/counted.ts";
import { driveLocalizationsOf } from "../base/localizations.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { Refreshable } from "../kit/content/lists/refreshable.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NSectionLabel } from "../kit/content/rows/list-group.tsx";
import { NNoticePill } from "../kit/content/rows/notice-pill.tsx";
import { NLauncherTile } from "../kit/content/tiles/launcher-tile.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { runAction } from "../kit/press.tsx";
import { NAdaptiveNavigation } from "../kit/shells/adaptive-navigation.tsx";
import { NSkeleton } from "../kit/shells/skeleton.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { GradientFill } from "../theme/theme-provider.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useSelected } from "../toolkit/use-value.ts";
import { driveCategoryLabel } from "./drive-category.ts";
import { driveCategoryPageFor } from "./drive-category-pages.tsx";
import { driveErrorMessage } from "./drive-error-texts.ts";
import { DriveFavoritesPage } from "./drive-favorites-page.tsx";
import { type DriveCategory, DriveFile, driveSizeLabel } from "./drive-file.ts";
import { showDriveFileActions } from "./drive-file-actions.tsx";
import { DriveFileRow } from "./drive-file-row.tsx";
import { DriveFolderListPage, DriveSignInPanel } from "./drive-folder-list-page.tsx";
import styles from "./drive-home-page.module.css";
import { DriveHomeSummary } from "./drive-home-summary.ts";
import { driveGreeting, fullnessWarning, usageParts } from "./drive-home-texts.ts";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, orToast, pushDriveScreen } from "./drive-screen.tsx";
import { DriveSearchPage } from "./drive-search-page.tsx";
import { DriveSharesPage } from "./drive-shares-page.tsx";
import { DriveTransfersPage } from "./drive-transfers-page.tsx";
import { DriveTrashPage } from "./drive-trash-page.tsx";
import { openDriveEntry } from "./open-drive-file.tsx";
import { NQuotaCard } from "./quota-card.tsx";
import { pickFiles } from "./uploads/pick-files.tsx";
import { DriveVaultHost } from "./vault/vault-host.tsx";

const LOCK_DELAY_MS = 60_000;
/**
 * Positions in both `pages` and the navigation's `items`, so the three must keep the same order.
 * Transfers sits at 3 and gets no special treatment, hence no constant.
 */
const [HOME, FILES, VIDEOS] = [0, 1, 2];

/** The drive of one account. */
export function DriveHomePage({ drive }: { drive: DriveParts }) {
  const texts = driveLocalizationsOf(useUiContext());
  // Its constructor already starts the first load, so nothing here has to ask for it.
  const summary = useOwned(() => new DriveHomeSummary(drive));
  // True only before anything has loaded. If the sign-in is lost later, `recent` is still set: the
  // tabs stay, and the dashboard alone shows the panel.
  const isSignedOut = useSelected(summary, ({ needsSignIn, recent }) => needsSignIn && recent === null);
  const transfers = useSelected(drive.queue, ({ activeCount }) => activeCount);
  const [selected, setSelected] = useState(HOME);
  // Tabs opened so far. A tab is mounted on its first visit and from then on merely hidden, so it
  // keeps its React state while another one is shown.
  const [visited, setVisited] = useState<ReadonlySet<number>>(new Set([HOME]));
  /** Grows with each visit to the videos, which are then read anew: other devices may have added or watched some. */
  const [videosRun, setVideosRun] = useState(0);
  // Told by the files tab, which stays mounted when left. That is why `covered` below also checks
  // that this tab is the selected one.
  const [isSelecting, setSelecting] = useState(false);
  const upload = useUpload(drive);

  // Must come after all the hooks above: React needs the same hooks in the same order on every
  // render, signed in or not.
  if (isSignedOut) {
    return (
      <DriveScaffold title={texts.pick("网盘", "Drive")}>
        <SignIn summary={summary} />
      </DriveScaffold>
    );
  }
  const select = (tab: number) => {
    // Without this, tapping the current tab again would load the summary once more or raise
    // `videosRun` for nothing.
    if (tab === selected) return;
    setSelected(tab);
    // A new set, because React compares state by identity and would not notice one that was
    // changed in place.
    setVisited(new Set([...visited, tab]));
    // The dashboard stays mounted while hidden, so coming back to it would not refresh anything by
    // itself. A call during a running load is no problem, as the summary folds it into one more
    // run.
    if (tab === HOME) void summary.load();
    if (tab === VIDEOS) setVideosRun(videosRun + 1);
  };
  // Elements for all four tabs are created on each render, but one gets mounted only once
  // `visited` has its index. The first visit to the videos therefore already comes with a run of
  // 1.
  const pages: ReactNode[] = [
    <Dashboard key="home" drive={drive} summary={summary} onUpload={upload} />,
    <DriveFolderListPage key="files" drive={drive} tabActive={selected === FILES} onSelecting={setSelecting} />,
    driveCategoryPageFor(drive, "video", videosRun),
    <DriveTransfersPage key="transfers" drive={drive} />,
  ];
  const uploadLabel = texts.pick("上传", "Upload");
  return (
    <NAdaptiveNavigation
      items={[
        { icon: glyphs.home, label: texts.pick("首页", "Home") },
        { icon: glyphs.folder, label: texts.pick("文件", "Files") },
        { icon: glyphs.video, label: driveCategoryLabel(texts, "video") },
        { icon: glyphs.arrowLeftRight, label: texts.pick("传输", "Transfers"), count: transfers },
      ]}
      selectedIndex={selected}
      onSelect={select}
      covered={isSelecting && selected === FILES}
      floatingAction={
        selected === HOME && <NTabPrimaryAction icon={glyphs.plus} label={uploadLabel} onPressed={upload} />
      }
    >
      {pages.map((page, tab) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: every tab has its place.
        <div key={tab} className={styles.tab} hidden={tab !== selected}>
          {visited.has(tab) && page}
        </div>
      ))}
    </NAdaptiveNavigation>
  );
}

/** The most important action of a tab, in reach of the thumb. */
function NTabPrimaryAction(props: { icon: Glyph; label: string; onPressed: () => unknown }) {
  const { icon, label, onPressed } = props;
  const { actionGradient } = useTheme().tokens;
  // The button shows just an icon, so `label` serves both as its tooltip and as its name for
  // screen readers.
  return (
    <button
      type="button"
      className={styles.primaryAction}
      title={label}
      aria-label={label}
      onClick={() => runAction(onPressed)}
    >
      {actionGradient && <GradientFill gradient={actionGradient} className={styles.fill} />}
      <Ink />
      <NIcon glyph={icon} size={24} />
    </button>
  );
}

function useUpload({ queue, shell }: DriveParts): () => Promise<unknown> {
  const context = useUiContext();
  // The picker is awaited inside the function given to `orToast`, so a failure to pick files ends
  // up there just like a failure to queue them. Finished uploads come back to the summary through
  // its subscription to the queue, which is why nothing is loaded here.
  return () => orToast(context, async () => queue.addUploads(await pickFiles(context, shell), null));
}

function SignIn({ summary }: { summary: DriveHomeSummary }) {
  const context = useUiContext();
  return (
    <DriveSignInPanel
      onSignIn={async () => {
        // A successful load clears `needsSignIn`, and that notification replaces this panel.
        // Signing in takes a while, so the page may be gone by then and is checked first.
        if ((await ensureSignedIn(context)) && context.mounted) await summary.load();
      }}
    />
  );
}

interface DashboardProps {
  readonly drive: DriveParts;
  readonly summary: DriveHomeSummary;
  readonly onUpload: () => unknown;
}

function Dashboard({ drive, summary, onUpload }: DashboardProps) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // Subscribes to the whole summary. `Overview` reads the same object without a subscription of
  // its own and relies on being rendered from here.
  const { needsSignIn, error, recent } = useNotifier(summary);
  // The tabs measure the app, too: from here on they stand beside the page, and the button over it is gone.
  const isWide = useSelected(deviceFacts, ({ value }) => value.width >= 600);
  const openFolder = useFolderOpener(drive, summary);
  // The screen is pushed at once; `openFolder` only waits for the promise it gets.
  const search = () => openFolder(pushDriveScreen<DriveFile>(context, "search", <DriveSearchPage drive={drive} />));

  // The order of the cases matters. An earlier error can still be set when a later load finds the
  // user signed out, so sign-in is looked at first. The summary sets an error only while `recent`
  // is null, so files already shown are not replaced by it. Retrying clears the error before
  // loading, which brings the skeletons back until the answer arrives.
  return (
    <DriveScaffold
      title={texts.pick("网盘", "Drive")}
      actions={
        <>
          {isWide && <NToolbarButton icon={glyphs.upload} label={texts.pick("上传", "Upload")} onPressed={onUpload} />}
          <NToolbarButton icon={glyphs.search} label={texts.pick("搜索", "Search")} onPressed={search} />
        </>
      }
    >
      {needsSignIn ? (
        <SignIn summary={summary} />
      ) : error !== null ? (
        <NStatusPanel
          icon={glyphs.folder}
          message={driveErrorMessage(texts, error)}
          primaryLabel={texts.pick("重试", "Retry")}
          onPrimary={() => summary.retry()}
        />
      ) : recent === null ? (
        [0, 1, 2].map((row) => <NSkeleton key={row} />)
      ) : (
        <Overview drive={drive} summary={summary} onUpload={onUpload} openFolder={openFolder} />
      )}
    </DriveScaffold>
  );
}

type FolderOpener = (page: Promise<unknown>) => Promise<void>;

/** Waits for a page that may hand back a folder, opens that folder, and reads the summary anew afterwards. */
function useFolderOpener(drive: DriveParts, summary: DriveHomeSummary): FolderOpener {
  const context = useUiContext();
  return async (page) => {
    // May be anything, since some screens hand back nothing of use here. Only a `DriveFile` leads
    // on to a folder page.
    const folder = await page;
    if (folder instanceof DriveFile && context.mounted) {
      await pushDriveScreen(context, "folder", <DriveFolderListPage drive={drive} folder={folder} />);
    }
    // Runs without a folder too, because files may have changed on the page just left. The mounted
    // check is repeated, as the folder page may have been open for long.
    if (context.mounted) await summary.load();
  };
}

function Overview(props: DashboardProps & { openFolder: FolderOpener }) {
  const { drive, summary, onUpload, openFolder } = props;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // Quota, usage and recent files are set together by one load. The arrivals come from a request
  // sent after it, so their notice may appear a moment later than the rest.
  const { quota, usage, arrivals, recent } = summary;
  const scroller = useRef<HTMLDivElement>(null);
  // The greeting takes the time of the current render, so it changes only when something renders
  // the page again. An empty `recent` means a loaded drive without recent files and gets the
  // upload row, unlike null, for which the dashboard shows skeletons.
  return (
    <div className={styles.list}>
      <Refreshable scroller={scroller} onRefresh={() => summary.load()}>
        <div className={styles.overview}>
          {quota && (
            <NQuotaCard
              used={quota.usedBytes}
              limit={quota.limitBytes}
              greeting={driveGreeting(texts, new Date())}
              heading={texts.pick("你的空间", "Your space")}
              usedWord={texts.pick("已用", "used")}
              usedText={driveSizeLabel(quota.usedBytes)}
              limitText={texts.pick(
                `/ ${driveSizeLabel(quota.limitBytes)} 免费空间`,
                `of ${driveSizeLabel(quota.limitBytes)}`,
              )}
              breakdown={usageParts(texts, quota, usage)}
              warning={fullnessWarning(texts, quota)}
            />
          )}
          <Shortcuts drive={drive} openFolder={openFolder} />
          {arrivals > 0 && (
            <div className={styles.arrivals}>
              <NNoticePill
                text={texts.pick(
                  `其他设备新传了 ${arrivals} 个文件`,
                  `${counted(arrivals, "new file")} from your other devices`,
                )}
                onTap={() => summary.markArrivalsSeen()}
              />
            </div>
          )}
          <div className={styles.label}>
            <NSectionLabel text={texts.pick("最近", "Recent")} />
          </div>
          <div className={styles.recent}>
            {recent?.map((file) => (
              <DriveFileRow
                key={file.id}
                file={file}
                onTap={() => openDriveEntry(context, drive, file)}
                onMore={() => showDriveFileActions(context, drive, file, () => summary.load())}
              />
            ))}
            {recent?.length === 0 && (
              <NInfoRow
                icon={glyphs.upload}
                title={texts.pick("还没有文件，点这里上传第一个", "No files yet. Tap to upload your first")}
                onTap={onUpload}
              />
            )}
          </div>
        </div>
      </Refreshable>
    </div>
  );
}

interface Shortcut {
  readonly icon: Glyph;
  readonly hue: NHue;
  readonly title: string;
  /**
   * Pushes the screen and settles with what it hands back, which may be a folder to open next.
   */
  readonly open: () => Promise<unknown>;
}

function Shortcuts({ drive, openFolder }: { drive: DriveParts; openFolder: FolderOpener }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // One category name gives the label, the name of the pushed screen and its page. No run number
  // is passed, unlike for the videos tab, since each tap pushes a new page.
  const category = (name: DriveCategory, icon: Glyph, hue: NHue): Shortcut => ({
    icon,
    hue,
    title: driveCategoryLabel(texts, name),
    open: () => pushDriveScreen<DriveFile>(context, name, driveCategoryPageFor(drive, name)),
  });
  // The titles also serve as React keys, so they have to differ from each other in both languages.
  const shortcuts: Shortcut[] = [
    category("image", glyphs.image, "blue"),
    category("video", glyphs.video, "purple"),
    category("audio", glyphs.music, "pink"),
    category("document", glyphs.fileText, "cyan"),
    {
      icon: glyphs.star,
      hue: "blue",
      title: texts.pick("收藏", "Favorites"),
      open: () => pushDriveScreen<DriveFile>(context, "favorites", <DriveFavoritesPage drive={drive} />),
    },
    {
      icon: glyphs.link,
      hue: "purple",
      title: texts.pick("我分享的", "My shares"),
      open: () => pushDriveScreen(context, "shares", <DriveSharesPage api={drive.api} />),
    },
    {
      icon: glyphs.lock,
      hue: "blue",
      title: texts.pick("私密空间", "Private space"),
      // Private space is the only shortcut pushed with `isPrivate`, and its host is given a lock
      // delay of 60,000 ms, one minute.
      open: () =>
        pushDriveScreen(context, "vault", <DriveVaultHost drive={drive} lockDelayMs={LOCK_DELAY_MS} />, {
          isPrivate: true,
        }),
    },
    {
      icon: glyphs.trash2,
      hue: "pink",
      title: texts.pick("回收站", "Trash"),
      open: () => pushDriveScreen(context, "trash", <DriveTrashPage api={drive.api} />),
    },
  ];
  // `open()` runs within the tap, so the screen appears right away. Its promise then goes to
  // `openFolder`, which also reads the summary anew after the shares, the vault or the trash.
  return (
    <div className={styles.shortcuts}>
      {shortcuts.map(({ icon, hue, title, open }) => (
        <NLauncherTile key={title} icon={icon} hue={hue} title={title} onTap={() => openFolder(open())} />
      ))}
    </div>
  );
}
