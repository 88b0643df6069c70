/*
 * Sums up the uploads of a queue that wait or run into one line of text and one bar, and draws
 * nothing when there are none.
 */
import { counted } from "../../base/counted.ts";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { NProgressBar } from "../../kit/content/rows/progress-bar.tsx";
import { Ink } from "../../kit/ink.tsx";
import { usePress } from "../../kit/press.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier } from "../../toolkit/use-value.ts";
import type { DriveUploadQueue } from "./drive-upload-queue.ts";
import styles from "./upload-banner.module.css";

/** How far the uploads are, while there are any. */
export function UploadBanner({ queue, onTap }: { queue: DriveUploadQueue; onTap: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  const press = usePress({ onTap });
  // An upload that is over leaves both sums, so the bar can go back: 90 of 100 and 0 of 100 bytes
  // show 45%, then 0% once the first is through.
  const items = useNotifier(queue).uploads.filter((item) => item.isWaitingOrRunning);
  // Hooks must run alike at each render, so they stay above this return.
  if (items.length === 0) return null;
  const sent = items.reduce((sum, { bytesSent }) => sum + bytesSent, 0);
  const total = items.reduce((sum, { source }) => sum + source.size, 0);
  const text = texts.pick(`${items.length} 个文件在传`, `${counted(items.length, "file")} uploading`);
  return (
    <div {...press} className={styles.banner}>
      <Ink />
      <div className={styles.text}>{text}</div>
      <NProgressBar value={total > 0 ? sent / total : 0} label={text} />
    </div>
  );
}
