import { allSegmentsClear, type MasterPlaylist, type MediaPlaylist } from "../downloads/hls/hls-playlist.ts";
import { type HlsRefusal, hlsRefusalOf } from "../downloads/hls/hls-refusal.ts";
import { parsePlaylist, sniffManifestKind } from "../downloads/hls/parse-playlist.ts";
import { unitIdentity } from "../downloads/hls/unit-identity.ts";
import { resolveUri } from "../formats/uri.ts";
import { placeOf } from "./media-address.ts";

/** What a playlist tells of its stream. */
export interface StreamFacts {
  readonly kind: "hls" | "dash";
  /** Null when there is only one quality. */
  readonly master: MasterPlaylist | null;
  /** The playlists that belong to this one, by what identifies them. */
  readonly parts: ReadonlySet<string>;
  /** Where its segments lie, see `placeOf`. */
  readonly places: ReadonlySet<string>;
  readonly live: boolean;
  /** Null while nobody knows. */
  readonly seconds: number | null;
  /** Why it can't be downloaded in any quality. */
  readonly refusal: HlsRefusal | null;
  readonly hasPictures: boolean;
  /** Whether the stream only accompanies a film: subtitles, or pictures to find a place with. */
  readonly isSide: boolean;
  /** False when the text was cut short: then its end is unknown, and with it much else. */
  readonly isWhole: boolean;
}

/** So many qualities and segments are looked at: no honest playlist needs more to be understood. */
const MOST_PARTS = 100;
/** No honest list of qualities is longer. */
const MAX_MASTER_LENGTH = 256 * 1024;
const MAX_MASTER_LINES = 1000;
const segmentLines = /^[^\S\r\n\u2028\u2029]*[^#\s].*/gm;
/** Of keys and the like it doesn't count where they lie, and to find that out takes long. */
const otherAddresses = /\bURI="[^"]*"/g;

/** Reads a playlist of any kind; null for other texts. */
export function readStreamFacts(text: string, url: string, isCut: boolean): StreamFacts | null {
  const kind = sniffManifestKind(text);
  if (kind === null) return null;
  const unknown = { kind, master: null, parts: nothing, places: nothing, live: false, seconds: null, refusal: null };
  const common: StreamFacts = { ...unknown, hasPictures: true, isSide: false, isWhole: !isCut };
  if (kind === "dash") return { ...common, ...dashFacts(text) };
  if (!text.includes("#EXT-X-STREAM-INF")) return { ...common, ...segmentFacts(text, url, isCut) };
  const beginning = text.slice(0, MAX_MASTER_LENGTH).split("\n", MAX_MASTER_LINES).join("\n");
  const playlist = parsePlaylist(beginning, url) as MasterPlaylist;
  const named = [...playlist.variants, ...playlist.renditions].slice(0, MOST_PARTS).flatMap(({ uri }) => uri ?? []);
  return {
    ...common,
    master: { ...playlist, variants: playlist.variants.slice(0, MOST_PARTS) },
    // The list and one of its qualities may have the same address but for the signature.
    parts: new Set(named.map(unitIdentity).filter((id) => id !== unitIdentity(url))),
    refusal: hlsRefusalOf(playlist, null),
  };
}

const nothing: ReadonlySet<string> = new Set();

function segmentFacts(text: string, url: string, isCut: boolean): Partial<StreamFacts> {
  // Thousands of addresses take long to read, and only where the first ones lie is of interest.
  const names = [...text.matchAll(segmentLines).take(MOST_PARTS)].flatMap(
    ([line]) => resolveUri(url, line.trim())?.text ?? [],
  );
  const places = new Set(names.map(placeOf));
  const plain = text.replace(segmentLines, "segment").replace(otherAddresses, "");
  const playlist = parsePlaylist(plain, url) as MediaPlaylist;
  const { segments, totalDuration, live } = playlist;
  const endings = [...places].map((place) => place.slice(place.lastIndexOf(".") + 1));
  const areAll = (pattern: RegExp) => endings.length > 0 && endings.every((ending) => pattern.test(ending));
  const known: Partial<StreamFacts> = {
    places,
    hasPictures: !areAll(/^(aac|m4a|mp3|ac3|ec3|cmfa)$/),
    isSide: /^#EXT-X-I(-FRAMES|MAGES)-ONLY/m.test(text.slice(0, 4000)) || areAll(/^(vtt|webvtt|srt)$/),
  };
  if (isCut) return { ...known, refusal: segments.length > 0 && !allSegmentsClear(playlist) ? "protected" : null };
  return { ...known, live, seconds: live ? null : totalDuration, refusal: hlsRefusalOf(playlist, null) };
}

function dashFacts(text: string): Partial<StreamFacts> {
  const head = /<mpd\b[^<>]*>/i.exec(text)?.[0] ?? "";
  const [, hours, minutes, seconds] =
    /mediaPresentationDuration\s*=\s*["']PT(?:([\d.]+)H)?(?:([\d.]+)M)?(?:([\d.]+)S)?["']/.exec(head) ?? [];
  const total = Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60 + Number(seconds ?? 0);
  return {
    live: /\btype\s*=\s*["']dynamic["']/.test(head),
    seconds: total > 0 ? total : null,
    refusal: /<(\w+:)?ContentProtection\b/.test(text) ? "protected" : null,
  };
}
