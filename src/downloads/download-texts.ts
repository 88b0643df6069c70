/*
 * Turns the state and the numbers of a download into the short texts people read, in simplified
 * Chinese, traditional Chinese or English. A status line is put together from parts that may be
 * missing, and joining drops the missing ones. Failures leave that path early and get a sentence
 * for their kind of error. Nothing is kept between calls, so times and paces are only as fresh as
 * the last call.
 */
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { daysBetween, formatHourMinute, formatMonthDay, formatYearMonthDay } from "../formats/dates.ts";
import { formatByteSize } from "../formats/format-size.ts";
import type { DownloadErrorKind } from "./download-failure.ts";
import type { DownloadTaskView } from "./download-task.ts";
import type { TransferPace } from "./transfer-pace.ts";

type Texts = NimbrelPagesLocalizations;

/** Size first, then what happens: the bar beside it shows how far it has come. */
export function statusTextOf(texts: Texts, view: DownloadTaskView, pace: TransferPace | null): string {
  // Must come first: `newsOf` has no case for failures and would treat one like a finished
  // download.
  if (view.state === "failed") return failureTextOf(texts, view);
  // Without a known total, the bytes received so far stand in for the size. With none received
  // either, the size is left out.
  const size = view.total ?? (view.received > 0 ? view.received : null);
  return join(size !== null && formatByteSize(size), ...newsOf(texts, view, pace));
}

/**
 * Drops `false`, null and empty strings, so callers can pass conditions directly: `join(false,
 * "Paused")` gives "Paused", without a dot.
 */
export function join(...parts: readonly (string | false | null)[]): string {
  return parts.filter(Boolean).join(" · ");
}

export function speedTextOf(speed: number): string {
  return `${formatByteSize(speed)}/s`;
}

function newsOf(texts: Texts, view: DownloadTaskView, pace: TransferPace | null): (string | false | null)[] {
  switch (view.state) {
    case "running":
      // All of it is loaded, but a long film is still being put together.
      if (view.total !== null && view.total > 0 && view.received >= view.total) {
        return [texts.pick("正在保存", "正在儲存", "Saving")];
      }
      // No pace yet and a speed of 0 are told alike, so "0 B/s" never stands here.
      if (!pace?.speed) return [texts.pick("连接中", "連線中", "Connecting")];
      return [speedTextOf(pace.speed), pace.secondsLeft !== null && timeLeftText(texts, pace.secondsLeft)];
    case "queued":
      return [waitingTextOf(texts, view)];
    case "paused":
      return [texts.pick("已暂停", "已暫停", "Paused")];
    case "canceled":
      return [texts.pick("已取消", "已取消", "Cancelled")];
    default:
      // Reached by completed downloads, since failed ones were handled earlier. Without a
      // finishing time, only the size remains.
      return [view.finishedAt !== null && timeTextOf(texts, view.finishedAt, Date.now())];
  }
}

/**
 * The key is checked first, since a task without it can't be loaded even when the network is back.
 */
function waitingTextOf(texts: Texts, { waitsFor, waitingForKey }: DownloadTaskView): string {
  if (waitingForKey) return texts.pick("等待密钥", "等待金鑰", "Waiting for its key");
  if (waitsFor === "wifi") return texts.pick("等待 Wi-Fi", "等待 Wi-Fi", "Waiting for Wi-Fi");
  if (waitsFor === "network") return texts.pick("等待网络", "等待網路", "Waiting for a network");
  return texts.pick("排队中", "排隊中", "Queued");
}

/** Says what has happened and what is left. */
function failureTextOf(texts: Texts, { error, received, canGoOn }: DownloadTaskView): string {
  const size = formatByteSize(received);
  const kept =
    canGoOn && (error === "network" || error === "noSpace")
      ? texts.pick(`, 已下载的 ${size} 还在`, `, 已下載的 ${size} 還在`, `. The first ${size} are kept`)
      : "";
  // A failure without a known kind reads as a lost connection; `fromJson` leaves null for a stored
  // name it doesn't know.
  return texts.pick(...failures[error ?? "network"]) + kept;
}

/**
 * Each entry is spread into `texts.pick`, so the order of the three languages must stay. The
 * `Record` type makes the compiler ask for texts when a kind is added.
 */
const failures: Readonly<Record<DownloadErrorKind, [simplified: string, traditional: string, english: string]>> = {
  network: ["网络中断", "網路中斷", "Connection lost"],
  noSpace: ["空间不够", "空間不夠", "Not enough space"],
  sourceExpired: [
    "链接已失效, 请回原网页重新下载",
    "連結已失效, 請回原網頁重新下載",
    "Link expired. Download it again from its page",
  ],
  writeFailed: ["文件保存失败", "檔案儲存失敗", "Couldn't save the file"],
  fileMissing: ["文件已被删掉或移走", "檔案已被刪掉或移走", "The file was deleted or moved"],
  http: ["网站拒绝了下载", "網站拒絕了下載", "The site refused the download"],
  unsupported: ["不支持下载这种内容", "不支援下載這種內容", "This kind of content can't be downloaded"],
};

/** In steps that one can take in: "50 s left", "3 min left", "1 h 20 min left". */
function timeLeftText(texts: Texts, seconds: number): string {
  // Above 55 the minutes take over, so "60 s left" can't appear: 56 seconds already round to 1
  // min.
  if (seconds <= 55) {
    // Above 10 it rounds up to steps of five, so 47 becomes 50. Smaller values stay as they are,
    // but at least 1.
    const rounded = Math.max(1, seconds > 10 ? Math.ceil(seconds / 5) * 5 : seconds);
    return texts.pick(`还剩 ${rounded} 秒`, `還剩 ${rounded} 秒`, `${rounded} s left`);
  }
  // Rounding comes before the choice of unit: 3590 seconds become 60 minutes and so "1 h left",
  // not "60 min left".
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return texts.pick(`还剩 ${minutes} 分钟`, `還剩 ${minutes} 分鐘`, `${minutes} min left`);
  const hours = Math.floor(minutes / 60);
  // Minutes go down to full tens, so 95 minutes read "1 h 30 min left" and 65 read "1 h left".
  // From 10 hours on they are dropped.
  const rest = hours < 10 ? Math.floor((minutes % 60) / 10) * 10 : 0;
  return texts.pick(
    `还剩 ${hours} 小时${rest ? ` ${rest} 分钟` : ""}`,
    `還剩 ${hours} 小時${rest ? ` ${rest} 分鐘` : ""}`,
    `${hours} h${rest ? ` ${rest} min` : ""} left`,
  );
}

/** A date within this time needs no year. */
const UNMISTAKABLE_MS = 300 * 24 * 60 * 60 * 1000;

/** "Today 14:20", "Yesterday 20:31", "Sep 10", "Sep 10, 2025". */
export function timeTextOf(texts: Texts, time: number, now: number): string {
  const days = daysBetween(time, now);
  if (days === 0) return `${texts.pick("今天", "今天", "Today")} ${formatHourMinute(time)}`;
  if (days === 1) return `${texts.pick("昨天", "昨天", "Yesterday")} ${formatHourMinute(time)}`;
  // The limit lies well below a year, so a day and month without a year can't be mistaken for the
  // same date a year earlier.
  return (now - time < UNMISTAKABLE_MS ? formatMonthDay : formatYearMonthDay)(time, texts.localeName);
}
