import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { fileKindOf } from "../formats/file-kind.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { menuAnchor, menuSeparator, type NSheetAction, showAnchoredMenu } from "../kit/overlays/anchored-menu.tsx";
import { showBottomSheet } from "../kit/overlays/bottom-sheet.tsx";
import { prefersFloatingSheets } from "../kit/overlays/sheet-theme.ts";
import { runAction } from "../kit/press.tsx";
import type { DownloadAction, DownloadActionHandler } from "./download-actions.tsx";
import styles from "./download-menu.module.css";
import { pictureOf } from "./download-picture.ts";
import type { DownloadTaskView } from "./download-task.ts";
import { statusTextOf } from "./download-texts.ts";
import { isUnderWay, titleOf } from "./downloads-view-model.ts";

interface Entry {
  readonly action: DownloadAction;
  readonly icon: Glyph;
  readonly label: string;
  readonly detail?: string;
}

/** The likeliest thing to do with a download: its button does that. Null when there is nothing but the menu. */
export function mainActionOf(texts: NimbrelPagesLocalizations, view: DownloadTaskView): Entry | null {
  const { state, error, waitsFor, canPause, pageUrl, waitingForKey } = view;
  const entry = (action: DownloadAction) => entryOf(texts, action);
  if (isUnderWay(view)) {
    if (waitsFor === "wifi") return entry("loadNow");
    // Where stopping would lose the file, no button does it by a mere touch.
    return canPause && !waitingForKey ? entry("pause") : null;
  }
  if (state === "paused") return entry("resume");
  if (state === "canceled") return entry("redownload");
  if (state !== "failed" || error === "unsupported") return null;
  if (error === "sourceExpired" && isWeb(pageUrl)) return entry("openSource");
  return entry(error === "fileMissing" ? "redownload" : "retry");
}

/** Everything that can be done with a download: first what uses it, then what takes it away. */
function actionsFor(view: DownloadTaskView, canPlay: boolean): [using: DownloadAction[], removing: DownloadAction[]] {
  const { state, error, pageUrl, url, waitsFor, canPause } = view;
  const isFinished = state === "completed";
  const canRetry = state === "canceled" || (state === "failed" && error !== "unsupported");
  const using: (DownloadAction | false)[] = [
    isFinished && canPlay && "play",
    isFinished && "open",
    isUnderWay(view) && waitsFor === "wifi" && "loadNow",
    isUnderWay(view) && canPause && "pause",
    state === "paused" && "resume",
    canRetry && (error === "fileMissing" || state === "canceled" ? "redownload" : "retry"),
    isWeb(pageUrl) && "openSource",
    isWeb(url) && "copyLink",
  ];
  const isOver = state === "completed" || state === "failed" || state === "canceled";
  const removing: (DownloadAction | false)[] = [
    !isOver && "cancel",
    isOver && "removeRecord",
    isFinished && "deleteFile",
  ];
  return [using.filter((one) => one !== false), removing.filter((one) => one !== false)];
}

/** Pages of the app itself, and what a page has made, have no address that is worth anything elsewhere. */
function isWeb(url: string | null): boolean {
  return /^https?:/i.test(url ?? "");
}

function entryOf(texts: NimbrelPagesLocalizations, action: DownloadAction, isFinished = false): Entry {
  const [icon, ...labels] = entries[action];
  const keepsFile = action === "removeRecord" && isFinished;
  const detail = texts.pick("文件留在手机里", "檔案留在手機裡", "The file stays on this device");
  return { action, icon, label: texts.pick(...labels), ...(keepsFile && { detail }) };
}

const entries: Readonly<Record<DownloadAction, [Glyph, simplified: string, traditional: string, english: string]>> = {
  open: [glyphs.externalLink, "用其他应用打开", "用其他應用程式開啟", "Open with another app"],
  play: [glyphs.play, "播放", "播放", "Play"],
  openSource: [glyphs.globe, "打开来源网页", "開啟來源網頁", "Open its web page"],
  copyLink: [glyphs.link, "复制下载链接", "複製下載連結", "Copy download link"],
  pause: [glyphs.pause, "暂停", "暫停", "Pause"],
  resume: [glyphs.play, "继续", "繼續", "Resume"],
  loadNow: [glyphs.download, "现在就下载", "現在就下載", "Download now"],
  retry: [glyphs.rotateCw, "重试", "重試", "Retry"],
  redownload: [glyphs.download, "重新下载", "重新下載", "Download again"],
  cancel: [glyphs.x, "取消下载", "取消下載", "Cancel download"],
  removeRecord: [glyphs.listX, "移除记录", "移除記錄", "Remove from list"],
  deleteFile: [glyphs.trash2, "删除文件", "刪除檔案", "Delete file"],
};

/** Offers what can be done with a download. A menu at the pointer on desktops. */
export async function showDownloadMenu(handler: DownloadActionHandler, view: DownloadTaskView): Promise<void> {
  const { context } = handler;
  const texts = pagesLocalizationsOf(context);
  const [using, removing] = actionsFor(view, handler.canPlay(view)).map((actions) =>
    actions.map((action) => entryOf(texts, action, view.state === "completed")),
  ) as [Entry[], Entry[]];
  if (prefersFloatingSheets()) {
    const itemOf = ({ action, icon, label }: Entry): NSheetAction => ({
      icon,
      label,
      onSelected: () => handler.run(view, action),
    });
    return showAnchoredMenu(context, [...using.map(itemOf), menuSeparator, ...removing.map(itemOf)], menuAnchor());
  }
  const chosen = await showBottomSheet<DownloadAction>(
    context,
    (close) => (
      <div className={styles.menu}>
        <Header view={view} handler={handler} />
        {using.map((entry) => (
          <MenuRow key={entry.action} entry={entry} choose={close} />
        ))}
        <div className={styles.line} />
        {removing.map((entry) => (
          <MenuRow key={entry.action} entry={entry} choose={close} />
        ))}
      </div>
    ),
    { label: titleOf(view), maxHeight: "85%" },
  );
  if (chosen) runAction(() => handler.run(view, chosen));
}

function Header({ view, handler }: { view: DownloadTaskView; handler: DownloadActionHandler }) {
  const { context, host, model } = handler;
  const texts = pagesLocalizationsOf(context);
  const source = view.pageUrl && hostOrSelf(view.pageUrl);
  return (
    <div className={styles.header}>
      <div className={styles.picture}>
        <NListRow kind={fileKindOf(titleOf(view))} picture={pictureOf(view, host)} aspectRatio={16 / 9} />
      </div>
      <div className={styles.texts}>
        <div className={styles.title}>{titleOf(view)}</div>
        <div className={styles.status}>{statusTextOf(texts, view, model.paceOf(view.id))}</div>
        {source && <div className={styles.status}>{`${texts.pick("来自", "來自", "From")} ${source}`}</div>}
      </div>
    </div>
  );
}

function MenuRow({ entry, choose }: { entry: Entry; choose: (action: DownloadAction) => void }) {
  const { action, icon, label, detail } = entry;
  return (
    <NListTile
      title={label}
      subtitle={detail}
      titleStyle={action === "deleteFile" ? danger : undefined}
      leading={<NIcon glyph={icon} size={22} className={action === "deleteFile" ? styles.danger : undefined} />}
      leadingGap={16}
      onTap={() => choose(action)}
    />
  );
}

const danger = { color: "var(--n-danger-text)" };
