/*
 * Turns what is known of a found medium into the short texts shown for it, in the language that
 * the context picks. Nothing is kept between calls, so the same item can be asked about again
 * after its facts change. Unknown facts come back as an empty string for a quality's name or size,
 * and as null for a length or a refusal.
 */
import { formatDuration } from "../base/format-time.ts";
import { pagesLocalizationsOf, snifferLocalizationsOf } from "../base/localizations.ts";
import { hlsRefusalTextOf } from "../downloads/hls/hls-refusal.ts";
import { formatByteSize } from "../formats/format-size.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { Quality, SniffedItem } from "./sniffed-item.ts";

/** "1080P", "4K", "Audio only"; "" when nothing is known. */
export function qualityNameOf(context: UiContext, { lines, bandwidth, isAudioOnly }: Quality): string {
  if (isAudioOnly) return snifferLocalizationsOf(context).pick("仅音频", "Audio only");
  // Heights from 2160 up that are multiples of 1080 get the short name: 2160 gives "4K", 4320
  // gives "8K". 1440 stays "1440P".
  if (lines !== null) return lines >= 2160 && lines % 1080 === 0 ? `${(lines / 1080) * 2}K` : `${lines}P`;
  // Bits per second to megabits: 2500000 gives "2.5 Mbps".
  return bandwidth === null ? "" : `${(bandwidth / 1e6).toFixed(1)} Mbps`;
}

/** The size of a quality; marked as inexact when it was worked out from the stream's rate. */
export function sizeTextOf(context: UiContext, { size, bandwidth }: Quality): string {
  if (size === null) return "";
  const text = formatByteSize(size);
  return bandwidth === null ? text : snifferLocalizationsOf(context).pick(`约 ${text}`, `~${text}`);
}

export function durationTextOf(context: UiContext, { live, seconds }: SniffedItem): string | null {
  // Comes first, so a live medium is called that even if seconds are known.
  if (live) return snifferLocalizationsOf(context).pick("直播", "Live");
  return seconds === null ? null : formatDuration(seconds * 1000);
}

/** Why a medium can't be downloaded; null when it can. */
export function refusalTextOf(
  context: UiContext,
  { kind, live }: SniffedItem,
  { refusal }: Quality,
  { incognito, canPlay }: { incognito: boolean; canPlay: boolean },
): string | null {
  const texts = snifferLocalizationsOf(context);
  // Both live checks come before the refusal, since a live stream's qualities can carry the
  // refusal "live" themselves and would hide this text.
  if (live && canPlay) return texts.pick("直播, 只能观看, 不能下载", "Live: you can watch it, not download it");
  if (live) return hlsRefusalTextOf(pagesLocalizationsOf(context), "live");
  if (refusal) return hlsRefusalTextOf(pagesLocalizationsOf(context), refusal);
  // Comes after the refusal, so a protected DASH stream gives that reason instead.
  if (kind === "dash") return texts.pick("这种视频流暂不支持下载", "This kind of stream can't be downloaded");
  if (kind === "hls" && incognito) {
    return texts.pick("无痕标签里的视频流不能下载", "Streams can't be downloaded in incognito tabs");
  }
  return null;
}
