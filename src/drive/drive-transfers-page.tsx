/*
 * Shows uploads, cloud downloads and server jobs in one list, all taken from the upload queue. A
 * row turns the state of its entry into a caption, a tone, a progress value and a button or mark
 * at its end. Cancelling and retrying go back to the queue, which owns the entries; the page
 * itself keeps no copy of them. The small helpers at the end give the rows the same words and
 * colours for the same states.
 */
import { useEffect } from "react";
import { counted } from "../base/counted.ts";
import { driveLocalizationsOf, type NimbrelDriveLocalizations } from "../base/localizations.ts";
import { mimeTypeForFileName } from "../formats/mime-types.ts";
import { parseUri } from "../formats/uri.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import { NIconTile } from "../kit/content/rows/icon-tile.tsx";
import { NProgressRow } from "../kit/content/rows/progress-row.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { cloudDownloadErrorText, driveErrorMessage } from "./drive-error-texts.ts";
import { driveKindOf, driveSizeLabel } from "./drive-file.ts";
import type { DriveJob } from "./drive-job.ts";
import type { DriveOfflineJob } from "./drive-offline-job.ts";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, orToast } from "./drive-screen.tsx";
import styles from "./drive-transfers-page.module.css";
import type { DriveUploadItem, DriveUploadQueue } from "./uploads/drive-upload-queue.ts";
import { uploadNameOf } from "./uploads/upload-name.ts";

/** All uploads, cloud downloads and jobs of the server. */
export function DriveTransfersPage({ drive }: { drive: DriveParts }) {
  const { queue } = drive;
  // Handed down to the upload rows, where it has a say in which name an upload shows.
  const isVaultOpen = useValue(drive.api.vault) !== null;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { uploads, jobs, cloudDownloads } = useNotifier(queue);
  // Asks for the cloud downloads when the page opens. `void` drops the result, because React takes
  // what an effect returns for its cleanup function.
  useEffect(() => void queue.refreshCloudDownloads(), [queue]);
  // Looks at uploads and jobs. A finished cloud download alone doesn't bring up the button for
  // clearing.
  const hasFinished = uploads.some((item) => !item.isWaitingOrRunning) || jobs.some(({ isRunning }) => !isRunning);
  // Clearing takes away the chance to retry failed uploads, so the person is asked when there are
  // some. With three finished uploads and none failed the queue is cleared at once; with one
  // failed it is cleared after a yes. Failed jobs don't count here.
  async function clearFinished() {
    const failed = uploads.filter(({ state }) => state === "failed").length;
    const question = texts.pick(
      `有 ${failed} 个文件没有传上去。清除后就不能再重试了。`,
      `${failed === 1 ? "1 file hasn't" : `${failed} files haven't`} been uploaded. Once cleared, you can't retry.`,
    );
    const options = { confirmLabel: texts.pick("清除", "Clear") };
    if (failed === 0 || (await showConfirmDialog(context, question, options))) queue.clearFinished();
  }
  const isEmpty = uploads.length + jobs.length + cloudDownloads.length === 0;
  // Jobs and uploads are shown with the last one first. They are copied before `reverse`, which
  // works in place and would otherwise turn round the queue's own arrays. Cloud downloads keep the
  // order in which they come.
  return (
    <DriveScaffold
      title={texts.pick("传输", "Transfers")}
      actions={
        hasFinished && (
          <NToolbarButton
            icon={glyphs.trash2}
            label={texts.pick("清除已结束的", "Clear finished")}
            onPressed={clearFinished}
          />
        )
      }
    >
      {isEmpty ? (
        <NStatusPanel icon={glyphs.arrowLeftRight} message={texts.pick("没有传输任务", "No transfers")} />
      ) : (
        <div className={styles.list}>
          {cloudDownloads.map((job) => (
            <CloudDownloadRow key={`offline ${job.id}`} job={job} queue={queue} />
          ))}
          {[...jobs].reverse().map((job) => (
            <JobRow key={job.id} job={job} queue={queue} />
          ))}
          {[...uploads].reverse().map((item) => (
            <UploadRow key={item.id} item={item} queue={queue} isVaultOpen={isVaultOpen} />
          ))}
        </div>
      )}
    </DriveScaffold>
  );
}

function CloudDownloadRow({ job, queue }: { job: DriveOfflineJob; queue: DriveUploadQueue }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { url, title, state, error, isActive, bytesDone, bytesTotal } = job;
  const label = texts.pick("云端下载", "Cloud download");
  // The title falls back from "" to the host of the address, and to the whole address if it can't
  // be parsed. A queued job with an error is one that was interrupted and will be tried again, so
  // it gets its own caption. Progress needs a known size of at least 1, which also rules out
  // dividing by zero: 25 of 100 bytes give 0.25. A job that is neither active nor done, so failed
  // or cancelled, offers a retry.
  return (
    <NProgressRow
      leading={<NIconTile icon={glyphs.cloudDownload} hue="cyan" />}
      title={title || (parseUri(url)?.host ?? url)}
      subtitle={bytesTotal === null ? label : `${label} · ${driveSizeLabel(bytesTotal)}`}
      caption={
        state === "failed"
          ? cloudDownloadErrorText(texts, error)
          : state === "running"
            ? texts.pick("服务器正在下载", "Downloading on the server")
            : state === "queued" && error !== null
              ? texts.pick("没下完，稍后自动再试", "Interrupted. Retrying shortly.")
              : stateText(texts, state)
      }
      captionTone={toneOf(state)}
      progress={state === "running" && bytesTotal !== null && bytesTotal >= 1 ? bytesDone / bytesTotal : null}
      trailing={
        isActive ? (
          <Cancel onPressed={() => orToast(context, () => queue.cancelCloudDownload(job))} />
        ) : state === "done" ? (
          <Done />
        ) : (
          <Retry icon={glyphs.refreshCw} onPressed={() => orToast(context, () => queue.retryCloudDownload(job))} />
        )
      }
    />
  );
}

function JobRow({ job, queue }: { job: DriveJob; queue: DriveUploadQueue }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { id, isMove, isSave, isRunning, state, total, processed, failed } = job;
  // The save flag is checked first, then the move flag; a job with neither is presented as a
  // deletion. The icon below follows the same order and has to be kept in step.
  const title = isSave
    ? texts.pick("保存分享的文件", "Saving shared file")
    : isMove
      ? texts.pick(`移动 ${total} 项`, `Move ${counted(total, "item")}`)
      : texts.pick(`删除 ${total} 项`, `Delete ${counted(total, "item")}`);
  // A job's state is free text from the server, so failure is found by exclusion: a word other
  // than "running", "done" and "cancelled" counts as failed. A new harmless state would have to be
  // added here.
  const hasFailed = !isRunning && state !== "done" && state !== "cancelled";
  // The job carries no reason for a failure, hence the null for the error message. Skipped entries
  // are mentioned once the job is done. The bar shows processed / total, so 2 of 8 give 0.25, and
  // a total of 0 gives no bar instead of a division by zero.
  return (
    <NProgressRow
      leading={<NIconTile icon={isSave ? glyphs.link : isMove ? glyphs.folder : glyphs.trash2} hue="blue" />}
      title={title}
      caption={
        isRunning
          ? texts.pick(`已处理 ${processed} / ${total}`, `${processed} of ${total} done`)
          : hasFailed
            ? driveErrorMessage(texts, null)
            : state === "done" && failed > 0
              ? texts.pick(`已完成，${failed} 项没处理`, `Done; ${counted(failed, "item")} skipped`)
              : stateText(texts, state)
      }
      captionTone={isRunning ? "accent" : hasFailed ? "danger" : "muted"}
      progress={isRunning && total > 0 ? processed / total : null}
      trailing={isRunning ? <Cancel onPressed={() => orToast(context, () => queue.cancelJob(id))} /> : <Done />}
    />
  );
}

function UploadRow(props: { item: DriveUploadItem; queue: DriveUploadQueue; isVaultOpen: boolean }) {
  const { item, queue, isVaultOpen } = props;
  const texts = driveLocalizationsOf(useUiContext());
  const { iconTileSize } = useTheme().tokens;
  const { source, state, error, fraction, isWaitingOrRunning } = item;
  // The type that the source states wins; without one it is guessed from the file name. It decides
  // which kind of thumbnail the row shows.
  const contentType = source.contentType ?? mimeTypeForFileName(source.name) ?? "";
  const isRunning = state === "uploading";
  // An error on a queued upload means an interrupted attempt, as with cloud downloads. The
  // percentage is cut off, not rounded: a fraction of 0.999 reads 99%, so 100% can't appear before
  // the fraction reaches 1. Failed and cancelled uploads can be retried.
  return (
    <NProgressRow
      leading={<NListRow kind={driveKindOf({ isFolder: false, contentType })} size={iconTileSize} />}
      title={uploadNameOf(texts, item, isVaultOpen)}
      subtitle={driveSizeLabel(source.size)}
      caption={
        state === "failed"
          ? driveErrorMessage(texts, error)
          : isRunning
            ? texts.pick("正在上传", "Uploading")
            : state === "queued" && error !== null
              ? texts.pick("没传完，稍后自动再试", "Interrupted. Retrying shortly.")
              : stateText(texts, state)
      }
      captionTone={toneOf(state)}
      progress={isRunning ? fraction : null}
      progressText={isRunning ? `${Math.trunc(fraction * 100)}%` : null}
      trailing={
        isWaitingOrRunning ? (
          <Cancel onPressed={() => queue.cancelUpload(item)} />
        ) : state === "done" ? (
          <Done />
        ) : (
          <Retry icon={glyphs.upload} onPressed={() => queue.retryUpload(item)} />
        )
      }
    />
  );
}

/**
 * Whatever is neither "queued" nor "cancelled" reads as done. Callers therefore have to deal with
 * running and failed entries before they come here, and a new state needs its own branch.
 */
function stateText(texts: NimbrelDriveLocalizations, state: string): string {
  if (state === "queued") return texts.pick("排队中", "Queued");
  return state === "cancelled" ? texts.pick("已取消", "Cancelled") : texts.pick("已完成", "Done");
}

/**
 * Takes the states of cloud downloads and of uploads: the former say "running", the latter
 * "uploading", and both get the accent. Job rows choose their tone themselves, since their
 * failures go by other words.
 */
function toneOf(state: string): "accent" | "muted" | "danger" {
  if (state === "failed") return "danger";
  return state === "running" || state === "uploading" ? "accent" : "muted";
}

function Cancel({ onPressed }: { onPressed: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  return <NToolbarButton icon={glyphs.x} label={texts.pick("取消", "Cancel")} onPressed={onPressed} />;
}

/**
 * The icon comes from the caller, because uploads and cloud downloads show different ones for the
 * same label.
 */
function Retry({ icon, onPressed }: { icon: Glyph; onPressed: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  return <NToolbarButton icon={icon} label={texts.pick("重试", "Retry")} onPressed={onPressed} />;
}

function Done() {
  return <NIcon glyph={glyphs.check} className={styles.done} />;
}
