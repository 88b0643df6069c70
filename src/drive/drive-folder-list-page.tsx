/*
 * Draws one folder of the drive or the private space, or a sign-in panel in its place while the
 * state reports that an account is needed. Path, selection and listing live in a
 * DriveFolderListState, whose notifications redraw the page. Presses go back to that state, either
 * directly or through FolderActions, which is built on the same state. Uploads come in separately,
 * from the queue in `drive`, and feed the banner, the badge and the toasts. The page's hooks have
 * to stay above the sign-in branch, which returns early.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { ensureSignedIn } from "../account/account-home-page.tsx";
import { counted } from "../base/counted.ts";
import { driveLocalizationsOf, type NimbrelDriveLocalizations } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NFastScroller } from "../kit/content/lists/fast-scroller.tsx";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NCountBadge } from "../kit/content/rows/badges.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { NNoticePill } from "../kit/content/rows/notice-pill.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useWidth } from "../kit/shells/use-width.tsx";
import { useTextScale, useTheme } from "../kit/use-theme.tsx";
import { PopScope } from "../toolkit/navigator.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useSelected } from "../toolkit/use-value.ts";
import type { DriveStatsBucket, DriveVaultStatus } from "./drive-api.ts";
import { DriveBreadcrumbBar } from "./drive-breadcrumb-bar.tsx";
import { driveErrorMessage } from "./drive-error-texts.ts";
import { type DriveFile, driveSizeLabel } from "./drive-file.ts";
import { DriveFileRow } from "./drive-file-row.tsx";
import { DriveFileTile, driveTileHeight } from "./drive-file-tile.tsx";
import { FolderActions } from "./drive-folder-actions.tsx";
import styles from "./drive-folder-list-page.module.css";
import { DriveFolderListState } from "./drive-folder-list-state.ts";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, orToast, pushDriveScreen, useListTexts } from "./drive-screen.tsx";
import { DriveSelectionBar } from "./drive-selection-bar.tsx";
import { DriveTransfersPage } from "./drive-transfers-page.tsx";
import { NQuotaPanel } from "./quota-panel.tsx";
import type { DriveUploadItem } from "./uploads/drive-upload-queue.ts";
import { UploadBanner } from "./uploads/upload-banner.tsx";
import { uploadNameOf } from "./uploads/upload-name.ts";

/** How wide a tile is at least. */
const TILE_WIDTH = 140;
/**
 * Height at a text scale of 1; the list multiplies it, so a scale of 1.5 gives rows of 108.
 */
const ROW_HEIGHT = 72;

export interface FolderListProps {
  readonly drive: DriveParts;
  /** Whether its tab is the selected one; null where the page stands alone. */
  readonly tabActive?: boolean | null;
  /** Hears whether entries are selected: the bar for them lies over the tabs. */
  readonly onSelecting?: (isSelecting: boolean) => void;
  /** The top level of the private space, to show that. */
  readonly vaultRootId?: string | null;
  /** Where to begin. */
  readonly folder?: DriveFile | null;
}

/** Walks through the folders of the drive, or of the private space, and does everything that can be done with files. */
export function DriveFolderListPage(props: FolderListProps) {
  const { drive, tabActive = null, onSelecting, vaultRootId = null, folder = null } = props;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const state = useNotifier(useOwned(() => new DriveFolderListState(drive, vaultRootId, folder)));
  const actions = useMemo(
    () => new FolderActions(context, drive, state, vaultRootId),
    [context, drive, state, vaultRootId],
  );
  const { path, selection, newFiles, quota, vaultStatus, needsSignIn } = state;
  const isAlone = tabActive === null;
  const isPrivate = vaultRootId !== null;

  // The state begins with `folder` as its whole path, so the breadcrumbs lack the folders above it
  // until openPathOf has fetched them. If the person is still in that folder by then, only the
  // path is replaced and the listing stays.
  useEffect(() => {
    if (folder) void orToast(context, () => state.openPathOf(folder));
  }, [context, state, folder]);

  const wasActive = useRef(tabActive);
  // Only a change from false to true refreshes. On the first run both values are equal, and the
  // state has just opened its listing anyway. A page that stands alone has null on both sides, so
  // it isn't refreshed here.
  useEffect(() => {
    if (tabActive && wasActive.current === false) void state.refresh();
    wasActive.current = tabActive;
  }, [state, tabActive]);
  // As a boolean this changes only when selecting starts or ends, so the effect doesn't run again
  // for each further entry.
  const isSelecting = selection !== null;
  useEffect(() => onSelecting?.(isSelecting), [onSelecting, isSelecting]);
  useUploadNews(drive);

  if (needsSignIn) {
    const signIn = async () => {
      // The page may have gone while the person was signing in, hence the second check. The state
      // keeps its path, so its listing is reopened for the same folder.
      if ((await ensureSignedIn(context)) && context.mounted) state.onSignedIn();
    };
    return (
      <DriveScaffold title={texts.pick("网盘", "Drive")}>
        <DriveSignInPanel onSignIn={signIn} />
      </DriveScaffold>
    );
  }
  const rootLabel = rootLabelOf(texts, isPrivate);
  const openTransfers = () =>
    pushDriveScreen(context, "transfers", <DriveTransfersPage drive={drive} />, { isPrivate });
  // One press undoes one thing. With three folders in the path and entries selected, the first
  // press clears the selection and the second leaves two folders.
  const goBack = () => {
    if (selection) state.clearSelection();
    else state.truncatePath(path.length - 1);
  };
  // Back leaves the page only at the top level with nothing selected; otherwise the pop is held
  // back and goBack runs. A hidden tab lets it through even deep in a folder, or it would swallow
  // a press meant for the tab in view.
  return (
    <PopScope
      canPop={tabActive === false || (selection === null && path.length === 0)}
      onPop={(popped) => !popped && goBack()}
    >
      <DriveScaffold
        title={isPrivate || !isAlone ? rootLabel : texts.pick("网盘", "Drive")}
        isWide={state.isGrid}
        actions={
          <Aside isQuiet={isSelecting}>
            <NToolbarButton
              icon={glyphs.upload}
              label={texts.pick("上传", "Upload")}
              onPressed={() => actions.upload()}
            />
            {isAlone && <TransfersButton drive={drive} onPressed={openTransfers} />}
            {!isPrivate && (
              <NToolbarButton
                icon={glyphs.search}
                label={texts.pick("搜索", "Search")}
                onPressed={() => actions.search()}
              />
            )}
            <NToolbarButton
              icon={glyphs.ellipsis}
              label={texts.pick("视图与更多", "View and more")}
              onPressed={() => actions.showViewMenu()}
            />
          </Aside>
        }
      >
        <Aside isQuiet={isSelecting}>
          <div className={styles.head}>
            {(isAlone || path.length > 0) && (
              <DriveBreadcrumbBar
                crumbs={[
                  { label: rootLabel, onTap: path.length > 0 ? () => state.truncatePath(0) : null },
                  ...path.map(({ name }, i) => ({
                    label: name,
                    onTap: i < path.length - 1 ? () => state.truncatePath(i + 1) : null,
                  })),
                ]}
              />
            )}
            {vaultStatus && vaultStatus.encryption !== "off" && <EncryptionNotice status={vaultStatus} />}
            {quota && isAlone && (
              <NQuotaPanel
                title={texts.pick("存储空间", "Storage")}
                used={quota.usedBytes}
                limit={quota.limitBytes}
                usedText={texts.pick(
                  `已用 ${driveSizeLabel(quota.usedBytes)}`,
                  `${driveSizeLabel(quota.usedBytes)} used`,
                )}
                limitText={texts.pick(
                  `共 ${driveSizeLabel(quota.limitBytes)}`,
                  `of ${driveSizeLabel(quota.limitBytes)}`,
                )}
              />
            )}
            <UploadBanner queue={drive.queue} onTap={openTransfers} />
          </div>
        </Aside>
        <div className={styles.list}>
          <Entries state={state} actions={actions} />
          {newFiles > 0 && (
            <div className={styles.news}>
              <NNoticePill
                text={texts.pick(`${newFiles} 个新文件`, counted(newFiles, "new file"))}
                onTap={() => state.showNewFiles()}
              />
            </div>
          )}
        </div>
        {selection && <DriveSelectionBar state={state} actions={actions} overTabs={!isAlone} />}
      </DriveScaffold>
    </PopScope>
  );
}

/** Fades while entries are selected: it keeps its place, but can't be pressed. */
function Aside({ isQuiet, children }: { isQuiet: boolean; children: ReactNode }) {
  // `inert` also keeps the keyboard and screen readers out, which fading alone wouldn't do.
  return (
    <div className={`${styles.aside} ${isQuiet ? styles.quiet : ""}`} inert={isQuiet}>
      {children}
    </div>
  );
}

/** Shows a toast for each upload that fails, or arrives elsewhere than it was meant to, while this page is there. */
function useUploadNews({ api, queue }: DriveParts): void {
  const context = useUiContext();
  useEffect(() => {
    // These are remembered as they are when the page appears, so uploads that ended earlier bring
    // no toast. The comparison is by identity: it relies on the queue putting a new object here
    // for each change, not altering the old one.
    let { failed, completed } = queue;
    return queue.subscribe(() => {
      const texts = driveLocalizationsOf(context);
      const nameOf = (item: DriveUploadItem) => uploadNameOf(texts, item, api.vaultToken !== null);
      if (queue.failed !== failed) {
        failed = queue.failed;
        const name = nameOf(failed.last!);
        const reason = driveErrorMessage(texts, failed.last!.error);
        showToast(context, texts.pick(`${name} 没传上去：${reason}`, `${name} was not uploaded: ${reason}`));
      }
      if (queue.completed !== completed) {
        completed = queue.completed;
        const { targetFolderId, resultFolderId } = completed.last!;
        // The file is where it was meant to go, so there is nothing to tell. This leaves the whole
        // listener: a step added below would be skipped for such uploads.
        if (targetFolderId === resultFolderId) return;
        const name = nameOf(completed.last!);
        // The upload itself tells which space it belongs to; the page may be showing the other
        // one.
        const place = rootLabelOf(texts, completed.last!.isPrivate);
        const text = texts.pick(
          `文件夹已被删除，${name} 放在「${place}」里了`,
          `${name} is in “${place}”: its folder has been deleted`,
        );
        showToast(context, text);
      }
    });
  }, [context, api, queue]);
}

function rootLabelOf(texts: NimbrelDriveLocalizations, isPrivate: boolean): string {
  return isPrivate ? texts.pick("私密空间", "Private space") : texts.pick("全部文件", "All files");
}

export function DriveSignInPanel({ onSignIn }: { onSignIn: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  return (
    <NStatusPanel
      icon={glyphs.user}
      message={texts.pick("登录浏览器账号后就能用网盘", "Sign in to the browser account to use Drive")}
      primaryLabel={texts.pick("去登录", "Sign in")}
      onPrimary={onSignIn}
    />
  );
}

function TransfersButton({ drive, onPressed }: { drive: DriveParts; onPressed: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  const count = useSelected(drive.queue, ({ activeCount }) => activeCount);
  return (
    <NCountBadge count={count}>
      <NToolbarButton icon={glyphs.arrowLeftRight} label={texts.pick("传输", "Transfers")} onPressed={onPressed} />
    </NCountBadge>
  );
}

function EncryptionNotice({ status: { encrypting, unencryptable } }: { status: DriveVaultStatus }) {
  const texts = driveLocalizationsOf(useUiContext());
  // Files too big to encrypt go first, as only the person can do something about them. With 2 of
  // those and 3 being encrypted, just the warning about the 2 is shown.
  if (unencryptable >= 1) {
    const message = texts.pick(
      `${unencryptable} 个文件超过 5 GB，没法加密；移出后在这里重新上传就会加密`,
      unencryptable === 1
        ? "1 file is over 5 GB and can't be encrypted. Move it out and upload it here again to encrypt it."
        : `${unencryptable} files are over 5 GB and can't be encrypted. Move them out and upload them here again to encrypt them.`,
    );
    return <NNoticeBanner tone="danger" icon={glyphs.shieldAlert} message={message} />;
  }
  const message =
    encrypting >= 1
      ? texts.pick(
          `正在加密 ${encrypting} 个刚移进来的文件`,
          `Encrypting ${counted(encrypting, "file")} you just moved in`,
        )
      : texts.pick(
          "已加密：每个文件用自己的密钥，存储方看不到内容",
          "Encrypted: every file has its own key; the storage provider can't see the contents",
        );
  return <NNoticeBanner tone="neutral" icon={glyphs.shieldCheck} message={message} />;
}

function Entries({ state, actions }: { state: DriveFolderListState; actions: FolderActions }) {
  const texts = driveLocalizationsOf(useUiContext());
  const { tokens } = useTheme();
  const { listing, selection, isGrid, sort } = state;
  const frame = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  useWidth(frame, setWidth);
  const textScale = useTextScale();
  const sides = isGrid ? tokens.spaceS : 0;
  // The full width counts here, before padding and gaps, and the result is held between 2 and 12:
  // a width of 390 gives 2 columns, 800 gives 5, and 2000 gives 12 instead of 14.
  const columns = isGrid ? Math.min(Math.max(Math.floor(width / TILE_WIDTH), 2), 12) : 1;
  // The width left for one tile after both sides and the gaps, of which there is one fewer than
  // columns. With sides of 8 and gaps of 12, a width of 400 leaves (400 − 16 − 12) / 2 = 186. The
  // tile's height is derived from it for the aspect ratio.
  const cell = (width - 2 * sides - tokens.spaceM * (columns - 1)) / columns;
  // When sorting by size, a label of digits alone is a number of bytes and is made readable. In
  // any other order "2024" stays "2024".
  const labelOf = ({ label }: DriveStatsBucket) =>
    sort === "size" && /^\d+$/.test(label) ? driveSizeLabel(Number(label)) : label;
  const buckets = listing.stats?.buckets ?? [];

  const entry = (file: DriveFile) => {
    // `selected` has three values: null while nothing is being selected, otherwise whether this
    // entry is. A tap follows the same distinction and either toggles or opens.
    const common = {
      file,
      selected: selection?.has(file.id) ?? null,
      onTap: () => (selection ? state.toggle(file) : actions.open(file)),
      onMore: () => actions.showSheet(file),
    };
    const toggle = () => state.toggle(file);
    // Tile and row differ in the gesture they offer, not in its effect: with nothing selected yet,
    // toggling starts a selection with this entry.
    return isGrid ? <DriveFileTile {...common} onSelect={toggle} /> : <DriveFileRow {...common} onLongPress={toggle} />;
  };
  // The scroller counts no items until there is data, whatever extent is known. It and the list
  // work on the same `listing.files`, so a jump in one moves the other.
  return (
    <div ref={frame} className={styles.entries}>
      <NFastScroller
        itemCount={listing.files.hasData ? listing.knownExtent : 0}
        currentIndex={listing.files.firstVisible}
        onJump={(index) => listing.files.jumpTo(index)}
        bubbleLabel={(index) => {
          // An index belongs to the last bucket that starts at or before it, so the buckets must
          // be in ascending order. With starts at 3 and 10, index 7 is in the first bucket, while
          // index 2 comes before both and is labelled as a folder.
          const bucket = buckets.findLast(({ startIndex }) => startIndex <= index);
          return bucket ? labelOf(bucket) : texts.pick("文件夹", "Folders");
        }}
        marks={buckets.map((bucket) => [bucket.startIndex, labelOf(bucket)])}
        semanticLabel={texts.pick("视图与更多", "View and more")}
      >
        <NPagedListView
          source={listing.files}
          itemExtent={ROW_HEIGHT * textScale}
          columns={columns}
          childAspectRatio={isGrid ? cell / driveTileHeight(cell, tokens, textScale) : 1}
          padding={{ sides, bottom: LIST_END * textScale }}
          itemBuilder={entry}
          emptyIcon={glyphs.folder}
          emptyText={texts.pick("这里还没有文件", "No files here yet")}
          failedRangeLabel={(first, last) =>
            texts.pick(`第 ${first}–${last} 项没加载出来`, `Items ${first}–${last} failed to load`)
          }
          {...useListTexts()}
        />
      </NFastScroller>
    </div>
  );
}

/** The last entry can be brought above the selection's bar, and nothing moves when that appears. */
const LIST_END = 144;
