import { recordOf } from "../base/record.ts";
import type { DownloadSpec } from "../downloads/download-manager.ts";
import type { HlsRefusal } from "../downloads/hls/hls-refusal.ts";
import { fileKindOf } from "../formats/file-kind.ts";
import { membersOf } from "../formats/json.ts";
import type { MediaKind } from "../formats/media-kind.ts";
import { resolveUri } from "../formats/uri.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { endingOf } from "./media-address.ts";

export type SniffClass = "video" | "audio" | "live";

/** One way to have a medium. */
export interface Quality {
  /** The address of its own playlist; null when it is the medium itself. */
  readonly variant: string | null;
  /** As people name it: 1080 for 1920 × 1080, upright or not. Null while nobody knows. */
  readonly lines: number | null;
  /** Bits a second, where the playlist tells them. */
  readonly bandwidth: number | null;
  readonly isAudioOnly: boolean;
  /** Null while nobody knows. */
  readonly size: number | null;
  /** Why it can't be downloaded. */
  readonly refusal: HlsRefusal | null;
  /** A download takes it when nobody asks for another one. */
  readonly isDefault: boolean;
}

/** A medium that a page has loaded. */
export class SniffedItem extends recordOf<{
  /** The same for all addresses of a medium whose signatures change. */
  id: string;
  url: string;
  kind: MediaKind;
  mimeType: string;
  title: string;
  /** The page on which a person has found it. */
  pageUrl: string;
  /** What the page's request named as the place that it came from: a frame, for example. */
  referer: string;
  userAgent: string;
  live: boolean;
  seconds: number | null;
  /** The best first; there is always one. */
  qualities: readonly Quality[];
}>() {
  /** What a server wants to see before it gives the medium to somebody else than the page. */
  get requestHeaders(): Readonly<Record<string, string>> {
    const { referer, userAgent } = this;
    return { ...(referer && { Referer: referer }), ...(userAgent && { "User-Agent": userAgent }) };
  }
}

export function sniffClassOf({ live, mimeType, url, qualities }: SniffedItem): SniffClass {
  if (live) return "live";
  const isAudio = /^audio\/(?!.*mpegurl)/i.test(mimeType) || fileKindOf(`.${endingOf(url)}`) === "audio";
  return isAudio || qualities.every(({ isAudioOnly }) => isAudioOnly) ? "audio" : "video";
}

/** The address that gives a medium in one quality. Only the playlist of all of them leads to a sound track beside. */
export function effectiveUrl({ url, kind }: SniffedItem, { variant, isDefault, refusal }: Quality): string {
  const isWhole = kind !== "hls" || variant === null || isDefault || refusal === "separateAudio";
  return isWhole ? url : (resolveUri(url, variant)?.text ?? url);
}

/** A stream as a download. */
export function toHlsSpec(
  item: SniffedItem,
  quality: Quality,
  details: { fileName: string; tabId: bigint; wifiOnly: boolean },
): DownloadSpec {
  if (item.kind !== "hls") throw new TypeError(`a medium of the kind "${item.kind}" is no HLS stream`);
  return {
    url: item.url,
    fileName: `${details.fileName}.m3u8`,
    kind: "hls",
    hints: quality.variant && !quality.isDefault ? { variant: quality.variant } : {},
    headers: item.requestHeaders,
    pageUrl: item.pageUrl || null,
    tabId: Number(details.tabId),
    sniffed: true,
    wifiOnly: details.wifiOnly,
  };
}

const kinds: readonly MediaKind[] = ["file", "hls", "dash"];
const refusals: readonly HlsRefusal[] = ["noVariants", "separateAudio", "live", "empty", "tooLong", "protected"];

/** Null for what can't have been written here. */
export function readSniffedItem(json: unknown): SniffedItem | null {
  const record = membersOf(json) ?? {};
  const { id, url, kind, qualities } = record;
  const known = kinds.find((one) => one === kind);
  const readable = Array.isArray(qualities) ? qualities.map(readQuality) : [];
  if (!known || typeof id !== "string" || !isHttpUrlWithHost(textIn(url)) || readable.length === 0) return null;
  return new SniffedItem({
    id,
    url: textIn(url),
    kind: known,
    mimeType: textIn(record.mimeType),
    title: textIn(record.title),
    pageUrl: textIn(record.pageUrl),
    referer: textIn(record.referer),
    userAgent: textIn(record.userAgent),
    live: record.live === true,
    seconds: numberIn(record.seconds),
    qualities: readable,
  });
}

function readQuality(json: unknown): Quality {
  const { variant, lines, bandwidth, isAudioOnly, size, refusal, isDefault } = membersOf(json) ?? {};
  return {
    variant: textIn(variant) || null,
    lines: numberIn(lines),
    bandwidth: numberIn(bandwidth),
    isAudioOnly: isAudioOnly === true,
    size: numberIn(size),
    refusal: refusals.find((one) => one === refusal) ?? null,
    isDefault: isDefault === true,
  };
}

function textIn(json: unknown): string {
  return typeof json === "string" ? json : "";
}

function numberIn(json: unknown): number | null {
  return typeof json === "number" ? json : null;
}
