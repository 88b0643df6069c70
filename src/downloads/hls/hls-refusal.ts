import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import {
  allSegmentsClear,
  isMasterPlaylist,
  type MasterPlaylist,
  type MediaPlaylist,
  type Variant,
} from "./hls-playlist.ts";

/** Why a stream isn't downloaded, as its playlists tell it. */
export type HlsRefusal = "noVariants" | "separateAudio" | "live" | "empty" | "tooLong" | "protected";

const MAX_SEGMENTS = 100_000;

/** Null when nothing speaks against the download. Of a master playlist, `variant` is the quality that is wanted. */
export function hlsRefusalOf(playlist: MasterPlaylist | MediaPlaylist, variant: Variant | null): HlsRefusal | null {
  if (isMasterPlaylist(playlist)) {
    if (playlist.variants.length === 0) return "noVariants";
    return variant && hasSeparateAudio(playlist, variant) ? "separateAudio" : null;
  }
  if (!playlist.endList) return "live";
  if (playlist.segments.length === 0) return "empty";
  if (playlist.segments.length > MAX_SEGMENTS) return "tooLong";
  return allSegmentsClear(playlist) ? null : "protected";
}

function hasSeparateAudio({ renditions }: MasterPlaylist, { audioGroup }: Variant): boolean {
  return renditions.some(
    ({ type, groupId, uri }) => type.toUpperCase() === "AUDIO" && groupId === audioGroup && uri !== null,
  );
}

/** For people, before they ask for a download that would fail. */
export function hlsRefusalTextOf(texts: NimbrelPagesLocalizations, refusal: HlsRefusal): string {
  return texts.pick(...refusalTexts[refusal]);
}

const refusalTexts: Readonly<Record<HlsRefusal, [simplified: string, traditional: string, english: string]>> = {
  noVariants: ["这个视频没有可下载的内容", "這個影片沒有可下載的內容", "This video has nothing to download"],
  separateAudio: [
    "音画分离的视频暂不支持下载",
    "音畫分離的影片暫不支援下載",
    "Videos with a separate audio track can't be downloaded",
  ],
  live: ["直播不支持下载", "直播不支援下載", "Live streams can't be downloaded"],
  empty: ["这个视频没有可下载的内容", "這個影片沒有可下載的內容", "This video has nothing to download"],
  tooLong: ["这个视频太长, 无法下载", "這個影片太長, 無法下載", "This video is too long to be downloaded"],
  protected: ["受版权保护的视频不支持下载", "受版權保護的影片不支援下載", "Protected videos can't be downloaded"],
};
