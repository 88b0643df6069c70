import { fileKindOf } from "../formats/file-kind.ts";
import { parseUri } from "../formats/uri.ts";
import { lastPathSegment } from "../formats/web-addresses.ts";
import { endingOf } from "./media-address.ts";
import type { SniffedItem } from "./sniffed-item.ts";

const MOST_LETTERS = 120;

/** What a medium may be called, the best name first: as its page does, unless its file has a name that says more. */
export function namesOf(medium: { url: string; heading: string; pageTitle: string }): string[] {
  const uri = parseUri(medium.url);
  const fileName = cleanText(
    lastPathSegment(uri)
      .replace(/\.\w{1,8}$/, "")
      .replace(/[_+.]+/g, " "),
  );
  const telling = isTelling(fileName) ? fileName : "";
  return [cleanText(medium.heading), telling, cleanText(medium.pageTitle), fileName, uri?.host ?? ""].filter(Boolean);
}

/** Words that a person has written, and not numbers, codes or what players call all their files. */
function isTelling(name: string): boolean {
  if (/\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}/u.test(name)) return true;
  const words = name.split(/[\s-]+/).filter((word) => /^\p{L}{3,}$/u.test(word) && !technicalWords.test(word));
  return words.length >= 2;
}

const technicalWords =
  /^(video|audio|media|stream|playlist|master|index|manifest|main|output|file|final|full|web|hls)$/i;

/** One line of a page's text, without what would hide or turn round the texts beside it. */
function cleanText(text: string): string {
  const clean = text
    .slice(0, 10 * MOST_LETTERS)
    .toWellFormed()
    .replace(/[\u200b\u200e\u200f\u202a-\u202e\u2060-\u206f\ufeff]/gu, "")
    .replace(/[\p{Cc}\p{Zl}\p{Zp}\s]+/gu, " ")
    .trim();
  const letters = [...clean];
  return letters.length > MOST_LETTERS
    ? `${letters
        .slice(0, MOST_LETTERS - 1)
        .join("")
        .trimEnd()}…`
    : clean;
}

const endings: Readonly<Record<string, string>> = {
  "video/mp4": "mp4",
  "video/webm": "webm",
  "video/quicktime": "mov",
  "video/x-matroska": "mkv",
  "video/x-flv": "flv",
  "audio/mpeg": "mp3",
  "audio/mp4": "m4a",
  "audio/webm": "webm",
  "audio/ogg": "ogg",
  "audio/flac": "flac",
  "audio/wav": "wav",
};

/** The name of the file that a medium is downloaded to. A stream's name gets its ending at the end of the download. */
export function fileNameOf({ title, kind, mimeType, url }: SniffedItem): string {
  const name = cleanText(title).replace(/[/\\]+/g, "-") || "media";
  if (kind !== "file") return name;
  const isMedia = ["video", "audio"].includes(fileKindOf(`.${endingOf(url)}`));
  const type = mimeType.toLowerCase().replace(/;.*/, "").trim();
  const ending = endings[type] ?? (isMedia ? endingOf(url) : type.startsWith("audio/") ? "mp3" : "mp4");
  return name.toLowerCase().endsWith(`.${ending}`) ? name : `${name}.${ending}`;
}
