import { parseUri } from "../formats/uri.ts";
import { encodeUtf8 } from "../formats/utf8.ts";
import { lastPathSegment } from "../formats/web-addresses.ts";

/** File systems take 255 bytes; the rest is for " (1)" and the like, and for the ending that a stream gets. */
const MAX_BYTES = 230;

/** What sites may not call a file: the manager's own files, and those of the tasks that aren't finished. */
const ownNames = /^(downloads\.json(\.tmp|\.damaged)?|\d+-\d+\.(part|work))$/i;

/**
 * A file's name as a site wants it, without what it could mean beyond being a name: folders, what file systems don't
 * take, what hides a file or reverses how its ending reads.
 */
export function sanitizeDownloadFileName(name: string, url: string): string {
  const wanted = name.trim() || lastPathSegment(parseUri(url));
  const clean = wanted
    .toWellFormed()
    .replace(/^.*[/\\]/s, "")
    .replace(/[\u202a-\u202e\u2066-\u2069]/g, "")
    .replace(/[<>:"|?*\p{Cc}\u2028\u2029]/gu, "_")
    // Only whole runs count, or a name of nothing else would take for ever.
    .replace(/^\.+|(?<![. ])[. ]+$/g, "");
  const safe = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(clean) ? `_${clean}` : clean;
  return shorten(safe || "download");
}

/** Gives a stream's file the ending of what became of it: "film.m3u8" is "film.mp4" then. */
export function withResultExtension(name: string, extension: string | null): string {
  const wanted = extension?.replace(/^\./, "") ?? "";
  if (!/^[a-z\d]{1,8}$/i.test(wanted)) return name;
  const { stem, ending } = splitName(name);
  return ending === "" || /^\.(m3u8?|mpd)$/i.test(ending) ? `${stem}.${wanted}` : name;
}

/** The names that a file may get, one after the other: "film.mp4", "film (1).mp4" … */
export function* fileNamesFor(name: string): Generator<string> {
  const { stem, ending } = splitName(name);
  if (!ownNames.test(name)) yield name;
  for (let count = 1; ; count++) yield `${stem} (${count})${ending}`;
}

function splitName(name: string): { stem: string; ending: string } {
  const at = name.lastIndexOf(".");
  return at <= 0 ? { stem: name, ending: "" } : { stem: name.slice(0, at), ending: name.slice(at) };
}

/** Cuts before the ending, which says what to open the file with. One that is as long as a name is none. */
function shorten(name: string): string {
  const { ending } = splitName(name);
  const kept = ending.length <= 20 ? ending : "";
  let stem = [...name.substring(0, name.length - kept.length)];
  const room = MAX_BYTES - bytesIn(kept);
  while (bytesIn(stem.join("")) > room) stem = stem.slice(0, Math.min(room, stem.length - 1));
  return stem.join("") + kept;
}

function bytesIn(text: string): number {
  return encodeUtf8(text).length;
}
