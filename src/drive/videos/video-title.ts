import {
  blank,
  cleanTitle,
  foldWidth,
  isSeparator,
  isTitleCharacter,
  normalizedTitleKey,
  parseEpisodeNumeral,
} from "./title-text.ts";
import { blankTags } from "./video-title-tags.ts";

/** In the order in which they are listed. */
export const episodeExtras = ["trailer", "behindScenes", "special", "ova", "creditless"] as const;
export type EpisodeExtra = (typeof episodeExtras)[number];

/** What a file's name says of the film in it. */
export interface EpisodeGuess {
  readonly title: string;
  readonly season: number | null;
  readonly number: number;
  /** The last episode, when the file holds several. */
  readonly last: number | null;
  /** 1 to 3 for the first, middle or last part of an episode. */
  readonly part: number | null;
  readonly extra: EpisodeExtra | null;
  /** The number is that of a part: there is no other. */
  readonly isPart: boolean;
  /** The name says in so many words that this is an episode. */
  readonly strong: boolean;
  /** The same for all files of a season. */
  readonly seriesKey: string;
}

/** Null also when something goes wrong: one odd name never keeps the others from being understood. */
export function parseVideoTitleSafely(name: string, fallback: string | null): EpisodeGuess | null {
  try {
    return parseVideoTitle(name, fallback);
  } catch {
    return null;
  }
}

const LONGEST_NAME = 300;
const HIGHEST_EPISODE = 9999;
const LONGEST_RANGE = 200;

/**
 * Guesses show, season and episode from the name of a file; null when it looks like no episode at all. `fallback` is the
 * name of its folder, for names that tell only a number.
 *
 * The rules are tried one after the other, from those that can hardly be wrong to mere numbers. What belongs to neither
 * title nor number is blanked out, not cut out, so a place in one text is the same in all of them.
 */
export function parseVideoTitle(name: string, fallback: string | null): EpisodeGuess | null {
  const written = withoutGroup(foldWidth(withoutExtension(name).slice(0, LONGEST_NAME)));
  if (written.trim() === "") return null;
  const texts = new NameTexts(written, fallback);
  const episode = findEpisode(texts.tagless);
  if (episode) return texts.guessEpisode(episode);
  if (looksDated(texts.tagless)) return null;
  return guessExtra(texts) ?? guessNumber(texts);
}

const extensions = new Set(
  (
    "mp4 mkv avi mov wmv flv ts m2ts webm rmvb rm mpg mpeg m4v 3gp srt ass ssa vtt sub idx mp3 m4a flac aac wav ogg " +
    "opus pdf txt nfo jpg jpeg png zip rar 7z torrent iso strm f4v vob m3u8 mts asf divx ogv"
  ).split(" "),
);

function withoutExtension(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot >= 0 && extensions.has(name.slice(dot + 1).toLowerCase()) ? name.slice(0, dot) : name;
}

/** "[Group] Title" begins with whoever has made the file. A number there is an episode. */
function withoutGroup(text: string): string {
  const start = /^ */.exec(text)![0].length;
  const end = text.indexOf("]", start);
  if (text[start] !== "[" || end < 0 || end - start > 80) return text;
  const group = text.slice(start + 1, end).trim();
  const rest = text.slice(end + 1);
  return group === "" || /^[0-9]+$/.test(group) || rest.trim() === "" ? text : rest;
}

const dates = /(?<![0-9])(?:19|20)[0-9]{2}[-_.][0-9]{1,2}(?:[-_.][0-9]{1,2})?(?![0-9])/gi;
const years = /(?<![0-9])(?:19|20)[0-9]{2}(?![0-9])/gi;
const yearAndDash = /(?<![0-9])(?:19|20)[0-9]{2} *- *$/i;

/** A name in the forms in which the rules look at it. */
class NameTexts {
  /** Without what is said of pictures, sound and subtitles. */
  readonly tagless: string;
  /** Without dates as well. */
  readonly dateless: string;
  /** Without years as well. */
  readonly yearless: string;
  readonly #fallback: string | null;

  constructor(written: string, fallback: string | null) {
    this.tagless = blankTags(written);
    this.dateless = blank(this.tagless, dates);
    this.yearless = blank(this.dateless, years);
    this.#fallback = fallback?.trim() ?? null;
  }

  get hasFallback(): boolean {
    return this.#fallback !== null && normalizedTitleKey(this.#fallback) !== "";
  }

  titleBefore(end: number): string {
    return cleanTitle(this.yearless.slice(0, end)) || cleanTitle(this.dateless.slice(0, end));
  }

  titleAfter(start: number): string {
    return cleanTitle(this.yearless.slice(start)) || cleanTitle(this.dateless.slice(start));
  }

  /** Null when neither the name nor the folder has a title. */
  makeGuess(title: string, found: Partial<EpisodeGuess> & { readonly number: number }): EpisodeGuess | null {
    let shown = title;
    let key = normalizedTitleKey(title);
    if (key === "") {
      shown = this.#fallback ?? "";
      key = normalizedTitleKey(shown);
    }
    if (key === "") return null;
    const season = found.season ?? null;
    return {
      title: shown,
      last: null,
      part: null,
      extra: null,
      isPart: false,
      strong: false,
      ...found,
      season,
      seriesKey: `v1:${key}#${season ?? ""}`,
    };
  }

  guessEpisode(episode: EpisodeMatch): EpisodeGuess | null {
    const { start, end, titleEnd, season, number, last } = episode;
    const part = findPartMarker(this.tagless, end);
    const title = this.titleBefore(Math.min(titleEnd ?? start, start)) || this.titleAfter(part?.end ?? end);
    const extra = findExtra(this.tagless, start)?.kind ?? null;
    return this.makeGuess(title, { season, number, last, part: part?.number ?? null, extra, strong: true });
  }
}

interface EpisodeMatch {
  readonly start: number;
  readonly end: number;
  readonly season: number | null;
  readonly number: number;
  readonly last: number | null;
  /** Where the title ends, when that isn't at the start. */
  readonly titleEnd: number | null;
}

const seasonAndEpisode = /(?<![A-Za-z0-9])s([0-9]{1,2})[ ._-]?e(?:p)?([0-9]{1,4})(?:[-~]e?p?([0-9]{1,4}))?(?![0-9])/i;
const seasonTimesEpisode = /(?<![0-9A-Za-z])([0-9]{1,2})x([0-9]{2,4})(?![0-9A-Za-z])/i;
const numeral = "[0-9]{1,4}|[零〇一二两三四五六七八九十百]{1,6}";
const chineseEpisodes = new RegExp(`第 ?(${numeral})(?: ?[-~] ?(${numeral}))? ?([集话話回期])`, "gi");
const episodeWord = /(?<![A-Za-z0-9])(?:episode|ep)[ ._-]{0,2}([0-9]{1,4})(?:[-~]e?p?([0-9]{1,4}))?(?![0-9])/i;
const episodeLetter = /(?<![A-Za-z0-9])e([0-9]{1,4})(?:[-~]e?([0-9]{1,4}))?(?![0-9A-Za-z])/i;
const chineseSeasonAndEpisode = new RegExp(`第 ?(${numeral}) ?季[ ._-]{0,2}([0-9]{1,4})(?![0-9])`, "gi");

/** With one of these behind it, the unit is the beginning of a common word. */
const wordEndings: Readonly<Record<string, string>> = {
  集: "团合中锦结装市",
  回: "合忆家归响",
  期: "间待末中货刊",
  话: "题说剧筒",
  話: "题说剧筒",
};

/** What names an episode by a pattern of its own. */
function findEpisode(text: string): EpisodeMatch | null {
  const coded = seasonAndEpisode.exec(text) ?? seasonTimesEpisode.exec(text);
  if (coded) {
    const number = Number(coded[2]);
    const place = { start: coded.index, end: coded.index + coded[0].length, titleEnd: coded.index };
    return { ...place, season: Number(coded[1]), number, last: validRangeEnd(number, coded[3]) };
  }
  const named = [findChineseEpisode(text), findNamedEpisode(text, episodeWord), findNamedEpisode(text, episodeLetter)];
  const first = named.reduce((best, match) => (match && (!best || match.start < best.start) ? match : best), null);
  if (!first) return findChineseSeason(text);
  const season = findSeasonMarker(text, first.start);
  return { ...first, season: season?.value ?? null, titleEnd: season?.position ?? null };
}

type NumberMatch = Pick<EpisodeMatch, "start" | "end" | "number" | "last">;

function findChineseEpisode(text: string): NumberMatch | null {
  for (const match of text.matchAll(chineseEpisodes)) {
    const number = parseEpisodeNumeral(match[1]!);
    const end = match.index + match[0].length;
    if (number === null || number > HIGHEST_EPISODE || wordEndings[match[3]!]!.includes(text[end] ?? "\n")) continue;
    const last = validRangeEnd(number, match[2]);
    if (match[2] === undefined || last !== null) return { start: match.index, end, number, last };
  }
  return null;
}

function findNamedEpisode(text: string, pattern: RegExp): NumberMatch | null {
  const match = pattern.exec(text);
  if (!match) return null;
  const number = Number(match[1]);
  return { start: match.index, end: match.index + match[0].length, number, last: validRangeEnd(number, match[2]) };
}

function findChineseSeason(text: string): EpisodeMatch | null {
  for (const match of text.matchAll(chineseSeasonAndEpisode)) {
    const season = parseEpisodeNumeral(match[1]!);
    const end = match.index + match[0].length;
    const isYear = /^(?:19|20)[0-9]{2}$/.test(match[2]!);
    if (season === null || season > 99 || isYear || /^集[全完]/.test(text.slice(end, end + 2))) continue;
    return { start: match.index, end, season, number: Number(match[2]), last: null, titleEnd: match.index };
  }
  return null;
}

function validRangeEnd(start: number, text: string | undefined): number | null {
  const end = text === undefined ? null : parseEpisodeNumeral(text);
  return end !== null && isRange(start, end) ? end : null;
}

function isRange(start: number, end: number): boolean {
  return start < end && end - start <= LONGEST_RANGE && end <= HIGHEST_EPISODE;
}

const seasons = [
  new RegExp(`第 ?(${numeral}) ?季`, "gi"),
  /(?<![A-Za-z0-9])season[ ._-]?([0-9]{1,2})(?![0-9])/gi,
  /(?<![A-Za-z0-9])s([0-9]{1,2})(?![A-Za-z0-9])/gi,
];

/** The first season that is named before a place. */
function findSeasonMarker(text: string, before: number): { readonly value: number; readonly position: number } | null {
  let first: { value: number; position: number } | null = null;
  for (const pattern of seasons) {
    for (const match of text.matchAll(pattern)) {
      if (match.index >= (first?.position ?? before)) break;
      const value = parseEpisodeNumeral(match[1]!);
      if (value === null || value > 99) continue;
      first = { value, position: match.index };
      break;
    }
  }
  return first;
}

/** "上", "(中)": the part of an episode, right behind its number. */
function findPartMarker(text: string, from: number): { readonly number: number; readonly end: number } | null {
  const match = /^ *(?:([上中下])(?=[\t ()+,\-.[\]_~]|$)|[([] *([上中下]) *[)\]])/.exec(text.slice(from));
  if (!match) return null;
  return { number: "上中下".indexOf(match[1] ?? match[2]!) + 1, end: from + match[0].length };
}

const extras: readonly (readonly [pattern: RegExp, kind: EpisodeExtra])[] = [
  [/(?<![A-Za-z0-9])(?:trailer|teaser|pv)(?![A-Za-z])/gi, "trailer"],
  [/(?:预告片?)(?:(?![㐀-鿿])|(?=第))/gi, "trailer"],
  [/(?<![A-Za-z0-9])(?:bts|making(?![ ._-]of(?![A-Za-z])))(?![A-Za-z])/gi, "behindScenes"],
  [/(?:花絮|幕后)(?:(?![㐀-鿿])|(?=第))/gi, "behindScenes"],
  [/(?<![A-Za-z0-9])(?:sp|special)(?![A-Za-z])/gi, "special"],
  [/(?:特别篇|番外篇?)(?:(?![㐀-鿿])|(?=第))/gi, "special"],
  [/(?<![A-Za-z0-9])(?:ova|oad)(?![A-Za-z])/gi, "ova"],
  [/(?<![A-Za-z0-9])(?:ncop|nced)(?![A-Za-z])/gi, "creditless"],
];

interface ExtraMatch {
  readonly start: number;
  readonly end: number;
  readonly kind: EpisodeExtra;
}

function findExtra(text: string, from: number): ExtraMatch | null {
  let first: ExtraMatch | null = null;
  for (const [pattern, kind] of extras) {
    pattern.lastIndex = from;
    const match = pattern.exec(text);
    if (match && (!first || match.index < first.start)) {
      first = { start: match.index, end: match.index + match[0].length, kind };
    }
  }
  return first;
}

/** Recordings of cameras and phones are called so, and no show is. */
function looksDated(text: string): boolean {
  return /[0-9]{8}/.test(text) || /(?<![0-9])(?:19|20)[0-9]{2}[-_.][0-9]{1,2}[-_.][0-9]{1,2}(?![0-9])/.test(text);
}

/** "Title Trailer 2" */
function guessExtra(texts: NameTexts): EpisodeGuess | null {
  const extra = findExtra(texts.tagless, 0);
  if (!extra) return null;
  const season = findSeasonMarker(texts.yearless, extra.start);
  const title = texts.titleBefore(season?.position ?? extra.start);
  const [written = "", digits = ""] = /^[ ._-]{0,2}([0-9]{1,4})(?![0-9])/.exec(texts.tagless.slice(extra.end)) ?? [];
  const rest = texts.yearless.slice(extra.end + written.length);
  if (title === "" && !(texts.hasFallback && normalizedTitleKey(rest) === "")) return null;
  return texts.makeGuess(title, { season: season?.value ?? null, number: Number(digits) || 1, extra: extra.kind });
}

interface NumberPlace {
  readonly start: number;
  readonly number: number;
  readonly last?: number | null;
  readonly isPart?: boolean;
  /** How long the number is written. */
  readonly digits?: number;
  readonly isBracketed?: boolean;
  /** Where the title may begin when there is none before the number. */
  readonly titleStart?: number;
}

/** No further rule may try this name. */
const noEpisode = Symbol("no episode");

type NumberGuess = EpisodeGuess | typeof noEpisode | null;

/** Mere numbers: in brackets, at the end, at the beginning. */
function guessNumber(texts: NameTexts): EpisodeGuess | null {
  const text = texts.yearless;
  const end = trimTitleEnd(text);
  if (end === 0) return null;
  for (const find of [guessBracketed, guessPart, guessTrailing, guessLeading]) {
    const guess = find(texts, text, end);
    if (guess === noEpisode) return null;
    if (guess) return guess;
  }
  return null;
}

function guessBracketed(texts: NameTexts, text: string): NumberGuess {
  const found = text
    .matchAll(/[[(] ?([0-9]{1,4})(?: ?[-~] ?([0-9]{1,4}))? ?[\])]/g)
    .filter(([, from, to]) => to === undefined || isRange(Number(from), Number(to)));
  const match = [...found].at(-1);
  if (!match) return null;
  const [written, from = "", to] = match;
  return makeWeakGuess(texts, {
    start: match.index,
    number: Number(from),
    last: to === undefined ? null : Number(to),
    digits: from.length,
    isBracketed: true,
    titleStart: match.index + written.length,
  });
}

/** "Title 上集" */
function guessPart(texts: NameTexts, text: string, end: number): NumberGuess {
  const place = end - (end > 1 && "集部篇".includes(text[end - 1]!) ? 2 : 1);
  const number = "上中下".indexOf(text[place]!) + 1;
  if (number === 0 || place === 0 || !isSeparator(text[place - 1])) return null;
  return makeWeakGuess(texts, { start: place, number, isPart: true });
}

function guessTrailing(texts: NameTexts, text: string, end: number): NumberGuess {
  const start = beforeDigits(text, end);
  const digits = end - start;
  if (digits === 0 || digits > 4) return null;
  if (!isSeparator(text[start - 1]) && cleanTitle(text.slice(0, start)) !== "") return null;
  const number = Number(text.slice(start, end));
  const [range, from = ""] =
    /(?<![^\t ()+,\-.[\]_~])([0-9]{1,4})[-~]$/.exec(text.slice(Math.max(start - 6, 0), start)) ?? [];
  if (range !== undefined && isRange(Number(from), number)) {
    const place = { start: start - range.length, number: Number(from), last: number, digits: from.length };
    const guess = makeWeakGuess(texts, place);
    if (guess) return guess;
  }
  // Whatever comes of it: a number at the beginning means nothing beside one at the end.
  return makeWeakGuess(texts, { start, number, digits }) ?? noEpisode;
}

function guessLeading(texts: NameTexts, text: string): NumberGuess {
  const match = /^( *)([0-9]{1,4})(?=[\t ()+,\-.[\]_~])/.exec(text);
  if (!match) return null;
  const [{ length: titleStart }, { length: start }, digits] = match as unknown as [string, string, string];
  if (normalizedTitleKey(text.slice(titleStart)) === "") return null;
  return makeWeakGuess(texts, { start, number: Number(digits), digits: digits.length, titleStart });
}

function makeWeakGuess(texts: NameTexts, place: NumberPlace): NumberGuess {
  const { start, number, last = null, isPart = false, digits = 0, isBracketed = false, titleStart } = place;
  if (number < 1 || number > HIGHEST_EPISODE) return null;
  const season = findSeasonMarker(texts.yearless, start);
  const titleEnd = season?.position ?? start;
  // "Doctor Who 2005 - 03": that year belongs to the title.
  const hasYear = !season && yearAndDash.test(texts.tagless.slice(0, start));
  let title = hasYear ? cleanTitle(texts.dateless.slice(0, titleEnd)) : "";
  title ||= texts.titleBefore(titleEnd);
  if (title === "" && titleStart !== undefined) title = texts.titleAfter(titleStart);
  if (title !== "" && isCameraName(texts.yearless.slice(0, titleEnd), digits, isBracketed)) return noEpisode;
  return texts.makeGuess(title, { season: season?.value ?? null, number, last, part: isPart ? number : null, isPart });
}

/** The end without separators and without words that only say that the show is complete. */
function trimTitleEnd(text: string): number {
  let end = beforeSeparators(text, text.length);
  for (let pass = 0; pass < 6; pass++) {
    const tail = text.slice(Math.max(end - 4, 0), end).toLowerCase();
    const word = completionWords.find(
      (candidate) => tail.endsWith(candidate) && /[\t ()+,\-.[\]_~0-9]/.test(text[end - candidate.length - 1] ?? "x"),
    );
    if (word === undefined) break;
    end = beforeSeparators(text, end - word.length);
  }
  return end;
}

const completionWords = ["fin", "end", "fhd", "uhd", "hd", "sd", "完结", "完", "终"];

const cameras = new Set(
  (
    "img vid mvimg pxl dsc dscn dscf gopr dji mvi cimg screenshot screenrecording screenrecord mmexport snapshot " +
    "bandicam 截图 屏幕截图 录屏 屏幕录制 微信图片 微信视频"
  ).split(" "),
);
/** Words that cameras and messengers use, and people too. */
const likelyCameras = new Set(
  (
    "img image vid video mov mvimg pxl dsc dscn dscf gopr gh gx p wp photo pic screenshot screenrecording screenrecord " +
    "record recording wechat mmexport wx qq tg telegram whatsapp signal scan doc file untitled new copy dji mvi cimg " +
    "sam rec clip capture camera vlc zoom obs bandicam snapshot snap shot 截图 屏幕截图 录屏 屏幕录制 微信图片 微信视频 " +
    "视频 照片 图片 录像"
  ).split(" "),
);

function isCameraName(prefix: string, digits: number, isBracketed: boolean): boolean {
  const number = beforeSeparators(prefix, prefix.length);
  const numberStart = beforeDigits(prefix, number);
  const end = beforeSeparators(prefix, numberStart);
  if (end === 0) return false;
  const word = [...prefix.slice(0, end).toLowerCase()]
    .filter((character) => isTitleCharacter(character.codePointAt(0)!))
    .join("");
  if (cameras.has(word)) return true;
  if (!likelyCameras.has(word)) return false;
  const hasUnderscore = (prefix.slice(end, numberStart) + prefix.slice(number)).includes("_");
  return hasUnderscore || digits > 2 || number - numberStart > 2 || isBracketed;
}

/** Where the separators begin that end at `end`. */
function beforeSeparators(text: string, end: number): number {
  let start = end;
  while (start > 0 && isSeparator(text[start - 1])) start--;
  return start;
}

function beforeDigits(text: string, end: number): number {
  let start = end;
  while (start > 0 && text[start - 1]! >= "0" && text[start - 1]! <= "9") start--;
  return start;
}
