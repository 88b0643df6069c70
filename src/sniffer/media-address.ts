import { fileKindOf } from "../formats/file-kind.ts";
import type { MediaKind } from "../formats/media-kind.ts";
import { parseUri } from "../formats/uri.ts";

/** Some servers name no type, or one that only says "bytes". */
const vagueTypes = /^$|octet-stream|binary|force-download|x-download|^application\/(mp4|ogg|x-matroska)/;
/** Pieces of a film, which are worth nothing without the others. */
const pieceTypes = /mp2t|iso\.segment/;
const pieceEndings = /^(ts|m2ts|m4s|m4f|cmf[av])$/;

/** What a response is by its type and its address; null when it is no medium, or only a piece of one. */
export function mediaKindOf(mimeType: string, url: string): MediaKind | null {
  const type = mimeType.toLowerCase();
  if (type.includes("mpegurl")) return "hls";
  if (type.includes("dash+xml")) return "dash";
  const isMedia = /^(video|audio)\//.test(type);
  if (!isMedia && !vagueTypes.test(type)) return null;
  const ending = endingOf(url);
  if (ending === "m3u8") return "hls";
  if (ending === "mpd") return "dash";
  if (pieceTypes.test(type) || pieceEndings.test(ending)) return null;
  return isMedia || ["video", "audio"].includes(fileKindOf(`.${ending}`)) ? "file" : null;
}

/** The ending of the file that an address names, in lower case; "" without one. */
export function endingOf(url: string): string {
  return /\.(\w{1,8})$/.exec(parseUri(url)?.path ?? "")?.[1]?.toLowerCase() ?? "";
}

/** The folder and the ending: all pieces of a film have them in common. */
export function placeOf(url: string): string {
  const { host = "", path = "" } = parseUri(url) ?? {};
  return `${host}${path.slice(0, path.lastIndexOf("/") + 1)}*.${endingOf(url)}`;
}

const adServers = new RegExp(
  `(^|\\.)(${[
    "doubleclick\\.net",
    "googlesyndication\\.com",
    "googleadservices\\.com",
    "2mdn\\.net",
    "adnxs\\.com",
    "adsrvr\\.org",
    "amazon-adsystem\\.com",
    "moatads\\.com",
    "spotx(change\\.com|\\.tv)",
    "teads\\.tv",
    "smartadserver\\.com",
    "pubmatic\\.com",
    "rubiconproject\\.com",
    "criteo\\.(com|net)",
    "taboola\\.com",
    "outbrain\\.com",
    "adform\\.net",
    "innovid\\.com",
    "serving-sys\\.com",
    "exo(click|srv)\\.com",
    "juicyads\\.com",
    "trafficjunky\\.(com|net)",
    "adsterra\\.com",
    "popads\\.net",
    "propellerads\\.com",
    "gdt\\.qq\\.com",
    "pos\\.baidu\\.com",
    "tanx\\.com",
    "pangle\\.io",
  ].join("|")})$`,
);
const adHost = /^(ads?\d*|ad-?(server|service|cdn)|advert\w*)[.-].*\./;
const adFolder = /\/(ads?|ad-?server|advert(s|ising|isements?)?|vast|vpaid|(pre|mid|post)-?rolls?)([/_-]|$)/i;

/** Whether an address belongs to advertising. */
export function isAdAddress(url: string): boolean {
  const { host = "", path = "" } = parseUri(url) ?? {};
  return adServers.test(host) || adHost.test(host) || adFolder.test(path);
}
