/*
 * Turns the text of an HLS playlist into variants or segments, and tells HLS from DASH by the
 * start of a text. `parsePlaylist` checks the header, cuts the text into trimmed lines and hands
 * them to one of two readers, together with a resolver bound to the playlist's address. Both
 * readers go through the lines once, in order, because a tag applies to what follows it. The small
 * parsers at the end answer null for values they can't read, and the readers decide what that
 * means.
 */
import type { MediaKind } from "../../formats/media-kind.ts";
import {
  ByteRange,
  type InitSection,
  isProtectedKey,
  type MasterPlaylist,
  type MediaPlaylist,
  type MediaSegment,
  type Rendition,
  type SegmentKey,
  Variant,
} from "./hls-playlist.ts";
import { playlistUriResolver } from "./playlist-uri.ts";

export class PlaylistFormatError extends Error {
  override readonly name = "PlaylistFormatError";
}

/** Whether a text is a playlist, by its first 4000 characters; null for anything else. */
export function sniffManifestKind(text: string): Extract<MediaKind, "hls" | "dash"> | null {
  let rest = text.slice(0, 4000).trimStart();
  if (rest.startsWith("#EXTM3U")) return "hls";
  // Skips XML declarations and comments before the root element. Each round shortens `rest`, so
  // the loop ends.
  for (;;) {
    const end = rest.startsWith("<?") ? "?>" : rest.startsWith("<!--") ? "-->" : null;
    if (end === null) return /^<mpd[\s>]/i.test(rest) ? "dash" : null;
    const at = rest.indexOf(end);
    if (at < 0) return null;
    rest = rest.slice(at + end.length).trimStart();
  }
}

/**
 * Reads an HLS playlist. Whatever can't be used in it is skipped; only a text that is no playlist at all fails, with
 * a `PlaylistFormatError`.
 */
export function parsePlaylist(text: string, url: string): MasterPlaylist | MediaPlaylist {
  if (sniffManifestKind(text) !== "hls") throw new PlaylistFormatError("not an HLS playlist");
  // Splitting at runs of breaks swallows empty lines, the plain split keeps them; both readers
  // pass over them. Trimming also takes a byte order mark off the first line.
  const lines = text.split(text.includes("\r") ? /[\r\n]+/ : "\n").map((line) => line.trim());
  const resolve = playlistUriResolver(url);
  // A single variant tag anywhere makes it a master playlist, and segments in it are then ignored.
  const isMaster = lines.some((line) => line.startsWith("#EXT-X-STREAM-INF"));
  return isMaster ? parseMasterPlaylist(lines, resolve) : parseMediaPlaylist(lines, resolve);
}

type Resolve = (reference: string) => string | null;

function parseMasterPlaylist(lines: readonly string[], resolve: Resolve): MasterPlaylist {
  const variants: Variant[] = [];
  const renditions: Rendition[] = [];
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!;
    if (line.startsWith("#EXT-X-STREAM-INF:")) {
      const attributes = parseAttributeList(line.slice(line.indexOf(":") + 1));
      // Goes to the next line that is neither empty nor a tag or remark. Past the end `lines[at]`
      // is undefined, which stops the loop too. A second variant tag on the way is skipped, so the
      // first one's attributes count.
      do at++;
      while (lines[at] === "" || lines[at]?.startsWith("#"));
      const uri = at < lines.length ? resolve(lines[at]!) : null;
      if (uri !== null) variants.push(variantOf(uri, attributes));
    } else if (line.startsWith("#EXT-X-MEDIA:")) {
      const attributes = parseAttributeList(line.slice(line.indexOf(":") + 1));
      const reference = attributes.get("URI");
      // Unlike a variant, a rendition is kept without a usable address, with null for it.
      renditions.push({
        type: attributes.get("TYPE") ?? "",
        groupId: attributes.get("GROUP-ID") ?? "",
        uri: reference ? resolve(reference) : null,
      });
    }
  }
  return { variants, renditions };
}

function variantOf(uri: string, attributes: ReadonlyMap<string, string>): Variant {
  // Without a match both parts are "", which `parseSafeInt` turns into null.
  const [, width = "", height = ""] = /^(\d+)x(\d+)$/.exec(attributes.get("RESOLUTION") ?? "") ?? [];
  return new Variant({
    uri,
    bandwidth: parseBandwidth(attributes.get("AVERAGE-BANDWIDTH") ?? attributes.get("BANDWIDTH") ?? ""),
    width: parseSafeInt(width),
    height: parseSafeInt(height),
    codecs: attributes.get("CODECS") || null,
    audioGroup: attributes.get("AUDIO") || null,
  });
}

function parseBandwidth(text: string): number | null {
  // `Number("")` would be 0, a known bandwidth, so empty text is sorted out first.
  const value = text.trim() === "" ? Number.NaN : Number(text);
  return Number.isFinite(value) && value >= 0 ? Math.min(Math.trunc(value), Number.MAX_SAFE_INTEGER) : null;
}

/**
 * Keeps two kinds of state between lines. Key and init section last until another tag changes
 * them; duration, byte range and discontinuity belong to the next segment alone and are cleared
 * behind it.
 */
function parseMediaPlaylist(lines: readonly string[], resolve: Resolve): MediaPlaylist {
  const segments: MediaSegment[] = [];
  let totalDuration = 0;
  let endList = false;
  let isVod = false;
  let protectedKeySeen = false;
  let mediaSequence = 0n;
  let key: SegmentKey | null = null;
  let initSection: InitSection | null = null;
  let nextOffset = 0;
  let duration: number | null = null;
  let byteRange: ByteRange | null = null;
  let discontinuity = false;

  for (const line of lines) {
    // An unreadable duration becomes 0, not null, since null means that no `#EXTINF` came and the
    // next address is no segment.
    if (line.startsWith("#EXTINF:")) duration = parseDecimal(line.slice(8)) ?? 0;
    else if (!line.startsWith("#")) {
      if (duration === null || line === "") continue;
      const uri = resolve(line);
      if (uri !== null) {
        segments.push({ uri, duration, mediaSequence, key, initSection, byteRange, discontinuity });
        totalDuration += duration;
        // Where a range without an offset begins: after "1000@0", "500" means the bytes from 1000
        // on.
        if (byteRange) nextOffset = byteRange.offset + byteRange.length;
      }
      // Counts dropped segments too. Otherwise all later numbers would shift, and HLS takes the IV
      // from the number when a key names none.
      mediaSequence++;
      duration = byteRange = null;
      discontinuity = false;
    } else if (line.startsWith("#EXT-X-BYTERANGE:")) byteRange = parseByteRange(line.slice(17), nextOffset);
    else if (line.startsWith("#EXT-X-KEY:")) {
      const next = keyOf(parseAttributeList(line.slice(11)), resolve);
      const isProtected = isProtectedKey(next);
      // Remembers that there was a protected key even when a clear one is used in its place.
      protectedKeySeen ||= isProtected;
      // A key that anyone gets may stand beside those of licensed players, for the same segments.
      if (next.method === "NONE") key = null;
      else if (!isProtected || key === null) key = next;
    } else if (line.startsWith("#EXT-X-MAP:")) {
      const attributes = parseAttributeList(line.slice(11));
      const reference = attributes.get("URI");
      const uri = reference ? resolve(reference) : null;
      // An init section that can't be resolved leaves the earlier one in force. Its range starts
      // at 0 by default, whatever the segments have read.
      if (uri !== null) initSection = { uri, byteRange: parseByteRange(attributes.get("BYTERANGE") ?? "", 0) };
    } else if (line.startsWith("#EXT-X-MEDIA-SEQUENCE:")) mediaSequence = parseSequence(line.slice(22));
    else if (line.startsWith("#EXT-X-PLAYLIST-TYPE:")) isVod ||= line.slice(21).trim() === "VOD";
    else if (line === "#EXT-X-DISCONTINUITY") discontinuity = true;
    else if (line === "#EXT-X-ENDLIST") endList = true;
  }
  return { segments, totalDuration, endList, live: !endList && !isVod, protectedKeySeen };
}

function keyOf(attributes: ReadonlyMap<string, string>, resolve: Resolve): SegmentKey {
  const reference = attributes.get("URI") || null;
  const iv = attributes.get("IV");
  return {
    method: (attributes.get("METHOD") ?? "NONE").toUpperCase(),
    uri: reference && (resolve(reference) ?? reference),
    iv: iv === undefined ? null : parseHexIv(iv),
    keyFormat: attributes.get("KEYFORMAT") || null,
  };
}

function parseSequence(text: string): bigint {
  // 20 digits are enough for 2^64 - 1, the highest number allowed; anything above it or unreadable
  // counts as 0.
  const digits = /^\d{1,20}$/.exec(text.trim())?.[0] ?? "0";
  return BigInt(digits) < 2n ** 64n ? BigInt(digits) : 0n;
}

/** `NAME=value,OTHER="with, commas"`: the names in upper case, the values without their quotes. */
export function parseAttributeList(text: string): Map<string, string> {
  const attributes = new Map<string, string>();
  for (const piece of splitOutsideQuotes(text)) {
    const equals = piece.indexOf("=");
    // A piece without "=" gets an empty name here and fails the test below. Of equal names the
    // last one wins.
    const name = piece.slice(0, Math.max(equals, 0)).trim();
    if (!/^[a-z0-9-]+$/i.test(name)) continue;
    const value = piece.slice(equals + 1).trim();
    attributes.set(name.toUpperCase(), value.startsWith('"') ? value.slice(1, -1) : value);
  }
  return attributes;
}

/**
 * `A="1,2",B=3` gives two pieces. After a quote that is never closed, the rest stays in one piece.
 */
function splitOutsideQuotes(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  let isQuoted = false;
  for (let at = 0; at < text.length; at++) {
    if (text[at] === '"') isQuoted = !isQuoted;
    else if (text[at] === "," && !isQuoted) {
      pieces.push(text.slice(start, at));
      start = at + 1;
    }
  }
  return [...pieces, text.slice(start)];
}

/** The number that a text begins with. */
export function parseDecimal(text: string): number | null {
  // Takes "4.5" from "4.5,a title, 9", so the title needn't be cut off first.
  const number = Number.parseFloat(text);
  return Number.isFinite(number) ? number : null;
}

export function parseSafeInt(text: string): number | null {
  // Null for "", for signs and fractions, and for numbers above 2^53 - 1, which would lose digits.
  return /^\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) : null;
}

/** "length" or "length@offset". */
export function parseByteRange(text: string, defaultOffset: number): ByteRange | null {
  const [, lengthText = "", offsetText] = /^(\d+)(?:@(\d+))?$/.exec(text.trim()) ?? [];
  const length = parseSafeInt(lengthText);
  // The default stands in only for an offset that isn't given; one that is too large makes the
  // whole range null.
  const offset = offsetText === undefined ? defaultOffset : parseSafeInt(offsetText);
  return length === null || offset === null ? null : new ByteRange(offset, length);
}

/** 16 bytes; fewer digits mean a small number, of more only the last count. */
export function parseHexIv(text: string): Uint8Array | null {
  const digits = text.replace(/^0x/i, "");
  // "0x1" becomes 31 zeros and a 1. The padding also makes the count of digits even, which
  // `fromHex` insists on.
  return /^[0-9a-f]+$/i.test(digits) ? Uint8Array.fromHex(digits.padStart(32, "0").slice(-32)) : null;
}
