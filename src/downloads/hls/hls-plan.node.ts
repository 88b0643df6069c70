import { isLocalNetworkHost } from "../../formats/local-hosts.ts";
import { parseUri, resolveUri } from "../../formats/uri.ts";
import { isHttpUrlWithHost } from "../../formats/web-addresses.ts";
import type { DownloadJob } from "../download-engine.ts";
import { DownloadFailure } from "../download-failure.ts";
import {
  type ByteRange,
  isMasterPlaylist,
  type MasterPlaylist,
  type MediaPlaylist,
  type SegmentKey,
  type Variant,
} from "./hls-playlist.ts";
import { type HlsRefusal, hlsRefusalOf } from "./hls-refusal.ts";
import { type HlsPlan, type HlsUnit, unitFingerprint } from "./hls-unit.node.ts";
import { PlaylistFormatError, parsePlaylist } from "./parse-playlist.ts";
import { unitIdentity } from "./unit-identity.ts";

const MAX_UNITS = 100_000;
/** What all addresses of a film may take together. A long folder counts for each of its segments. */
const MAX_ADDRESSES_LENGTH = 128 * 1024 * 1024;

/** Gets a playlist, and the address that redirects have led to. */
export type FetchManifest = (url: string) => Promise<{ readonly text: string; readonly url: string }>;

/** Finds out what a stream consists of. Fails when it is none that can be downloaded. */
export async function resolveHlsManifest(job: DownloadJob, fetchManifest: FetchManifest): Promise<HlsPlan> {
  const policy = new UrlPolicy(job.url);
  const first = await findPlaylist(job.url, job.url, fetchManifest);
  if (!isMasterPlaylist(first.playlist)) return planHlsUnits(first as Found<MediaPlaylist>, policy);
  refuse(hlsRefusalOf(first.playlist, null));
  const { url, index } = chooseVariant(job, first.playlist, policy);
  const variant = first.playlist.variants[index] ?? null;
  refuse(hlsRefusalOf(first.playlist, variant));
  const name = (first.named as MasterPlaylist).variants[index]?.uri ?? url;
  const second = await findPlaylist(url, name, fetchManifest);
  if (isMasterPlaylist(second.playlist)) throw unsupported("档位地址指向的还是主清单");
  return planHlsUnits(second as Found<MediaPlaylist>, policy);
}

/**
 * A playlist with the addresses that it names, and the same with those that it would name without redirects: servers
 * lead to another machine each time, but an earlier attempt must be known again.
 */
interface Found<P extends MasterPlaylist | MediaPlaylist = MasterPlaylist | MediaPlaylist> {
  readonly playlist: P;
  readonly named: P;
}

async function findPlaylist(url: string, name: string, fetchManifest: FetchManifest): Promise<Found> {
  const { text, url: reached } = await fetchManifest(url);
  const playlist = parseHlsManifest(text, reached);
  return { playlist, named: reached === name ? playlist : parseHlsManifest(text, name) };
}

function parseHlsManifest(text: string, url: string): MasterPlaylist | MediaPlaylist {
  try {
    return parsePlaylist(text, url);
  } catch (error) {
    if (error instanceof PlaylistFormatError) throw unsupported("不是 HLS 清单");
    throw error;
  }
}

/** The quality that was asked for, else the one with the most bits; -1 when the playlist doesn't list it. */
export function chooseVariant(
  { url: playlistUrl, hints }: Pick<DownloadJob, "url" | "hints">,
  { variants }: Pick<MasterPlaylist, "variants">,
  policy: UrlPolicy,
): { url: string; index: number } {
  if (typeof hints.variant === "string" && hints.variant !== "") {
    const wanted = resolveUri(playlistUrl, hints.variant);
    if (!wanted || !isHttpUrlWithHost(wanted.text)) throw unsupported("档位地址不合法");
    policy.checkUnitUrl(wanted.text);
    // The address may have got a new signature since the quality was chosen.
    const index = variants.findIndex(({ uri }) => {
      const listed = parseUri(uri);
      return listed?.host === wanted.host && listed.path === wanted.path;
    });
    return { url: policy.checkUnitUrl(variants[index]?.uri ?? wanted.text), index };
  }
  const best = variants.reduce((best: Variant, next) => ((next.bandwidth ?? 0) > (best.bandwidth ?? 0) ? next : best));
  return { url: policy.checkUnitUrl(best.uri), index: variants.indexOf(best) };
}

/** What a public playlist names must not lie on this machine or beside it. */
class UrlPolicy {
  readonly #manifestIsLocal: boolean;
  /** The host that was checked last: nearly all addresses of a playlist have the same one. */
  #lastHost = "";

  constructor(playlistUrl: string) {
    this.#manifestIsLocal = isLocalNetworkHost(parseUri(playlistUrl)?.host ?? "");
  }

  checkUnitUrl(url: string): string {
    const uri = parseUri(url);
    if (!uri?.host || !/^https?$/.test(uri.scheme)) throw unsupported("分片 / 密钥地址不是 http(s)");
    if (!this.#manifestIsLocal && uri.host !== this.#lastHost) {
      if (isLocalNetworkHost(uri.host)) throw unsupported("清单里的地址指向本机或局域网，不下载");
      this.#lastHost = uri.host;
    }
    return url;
  }
}

function planHlsUnits({ playlist, named }: Found<MediaPlaylist>, policy: UrlPolicy): HlsPlan {
  refuse(hlsRefusalOf(playlist, null));
  const units: HlsUnit[] = [];
  const order: number[] = [];
  const inits = new Map<string, number>();
  const keys = new Map<SegmentKey, KeyPlace>();
  let addressesLength = 0;
  for (const [index, segment] of playlist.segments.entries()) {
    const { key, byteRange, initSection, duration, discontinuity } = segment;
    const names = named.segments[index]!;
    if (key && !keys.has(key)) keys.set(key, placeOf(key, names.key!, policy));
    const place = key && keys.get(key)!;
    const iv = key && (key.iv ?? ivOf(segment.mediaSequence));
    const unitOf = (url: string, name: string, range: ByteRange | null, isInit: boolean) => ({
      url: policy.checkUnitUrl(url),
      byteRange: range,
      keyUrl: place?.url ?? null,
      iv,
      isInit,
      done: false,
      size: 0,
      fingerprint: unitFingerprint(unitIdentity(name), range, place?.identity ?? null, iv, isInit),
    });
    const before = playlist.segments[index - 1]?.initSection;
    if (initSection && (initSection.uri !== before?.uri || initSection.byteRange !== before.byteRange)) {
      const init = unitOf(initSection.uri, names.initSection!.uri, initSection.byteRange, true);
      if (!inits.has(init.fingerprint)) {
        inits.set(init.fingerprint, units.length);
        units.push({ ...init, duration: 0, discontinuity: false });
      }
      order.push(inits.get(init.fingerprint)!);
    }
    order.push(units.length);
    units.push({ ...unitOf(segment.uri, names.uri, byteRange, false), duration, discontinuity });
    if (units.length > MAX_UNITS) throw unsupported(`下载单元数超过上限 ${MAX_UNITS}`);
    const { url, keyUrl, fingerprint } = units.at(-1)!;
    addressesLength += url.length + (keyUrl?.length ?? 0) + fingerprint.length;
    if (addressesLength > MAX_ADDRESSES_LENGTH) throw unsupported("清单里的地址太长");
  }
  return { units, order };
}

interface KeyPlace {
  readonly url: string;
  readonly identity: string;
}

function placeOf(key: SegmentKey, named: SegmentKey, policy: UrlPolicy): KeyPlace {
  if (key.uri === null) throw unsupported("AES-128 缺密钥地址");
  return { url: policy.checkUnitUrl(key.uri), identity: unitIdentity(named.uri!) };
}

/** A segment without a start value of its own is encrypted with its number. */
function ivOf(mediaSequence: bigint): Uint8Array {
  const iv = new Uint8Array(16);
  new DataView(iv.buffer).setBigUint64(8, mediaSequence);
  return iv;
}

const refusalMessages: Readonly<Record<HlsRefusal, string>> = {
  noVariants: "主清单里没有档位",
  separateAudio: "音视频分开的 HLS（音轨有独立地址）这一版不支持",
  live: "直播流（没有 ENDLIST）",
  empty: "清单里没有分片",
  tooLong: "分片数超过上限 100000",
  protected: "受保护的流媒体（DRM / SAMPLE-AES），只识别，不下载",
};

function refuse(refusal: HlsRefusal | null): void {
  if (refusal !== null) throw unsupported(refusalMessages[refusal]);
}

export function unsupported(message: string): DownloadFailure {
  return new DownloadFailure("unsupported", false, message);
}
