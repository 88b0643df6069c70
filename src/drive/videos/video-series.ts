/*
 * Gathers video files into series by what their names tell and lists the others as ungrouped. The
 * load pages through the drive's recent videos, asks for the names of folders whose files say
 * nothing by themselves, and hands both to the grouping. That guesses an episode for each item,
 * drops lone mere numbers, collects the rest by series key, joins seasonless episodes to a first
 * season and sorts. Entries carry only their item's place in the input, by which the item is found
 * again at the end.
 */
import type { DriveApi } from "../drive-api.ts";
import type { DriveFile } from "../drive-file.ts";
import { normalizedTitleKey } from "./title-text.ts";
import { type EpisodeExtra, type EpisodeGuess, episodeExtras, parseVideoTitleSafely } from "./video-title.ts";

/** The files of one season, as their names tell. */
export interface VideoSeries<T> {
  readonly title: string;
  readonly season: number | null;
  /** Never empty. */
  readonly episodes: readonly SeriesEpisode<T>[];
  /** No name says clearly that it is an episode. */
  readonly unconfirmed: boolean;
}

export interface SeriesEpisode<T> {
  readonly file: T;
  readonly number: number;
  readonly last: number | null;
  readonly part: number | null;
  readonly extra: EpisodeExtra | null;
  readonly isPart: boolean;
}

export interface SeriesGrouping<T> {
  readonly series: readonly VideoSeries<T>[];
  /** What belongs to no series, in its old order. */
  readonly ungrouped: readonly T[];
}

export interface VideoSeriesLoad extends SeriesGrouping<DriveFile> {
  /** The drive has more films than were looked at. */
  readonly truncated: boolean;
}

const PAGE = 200;
/**
 * Looked at between pages, so 25 full pages reach it exactly, while shorter pages can let the
 * total go somewhat beyond.
 */
const MOST_VIDEOS = 5000;
/**
 * Each folder costs a request of its own, and they are sent together.
 */
const MOST_FOLDERS = 60;

/** Finds the series among the newest films of the drive. Nothing of it is stored, and no file changes. */
export async function loadVideoSeries(api: DriveApi): Promise<VideoSeriesLoad> {
  const files: DriveFile[] = [];
  let cursor: string | null = null;
  do {
    const page = await api.recentFiles({ category: "video", cursor, limit: PAGE });
    files.push(...page.items);
    cursor = page.nextCursor;
  } while (cursor !== null && files.length < MOST_VIDEOS);
  const folders = await folderNames(api, files);
  const folderOf = ({ parentId }: DriveFile) => (parentId === null ? null : (folders.get(parentId) ?? null));
  // A cursor is left over only when the limit ended the loop, not when the last page was reached.
  return { ...groupVideosIntoSeries(({ name }) => name, folderOf, files), truncated: cursor !== null };
}

/** The names of folders that hold files whose own names say nothing. Two folders called "Season 1" say nothing either. */
async function folderNames(api: DriveApi, files: readonly DriveFile[]): Promise<ReadonlyMap<string, string>> {
  const ids = new Set<string>();
  for (const { parentId, name } of files) {
    // Parsed without a folder on purpose: a name that is understood alone needs no request.
    if (parentId === null || ids.has(parentId) || parseVideoTitleSafely(name, null)) continue;
    if (ids.size === MOST_FOLDERS) break;
    ids.add(parentId);
  }
  const nameOf = async (id: string) => {
    // A failed request becomes an empty path and then a null name, so one missing folder doesn't
    // make the whole `Promise.all` fail.
    const path = await api.folderPath(id).catch(() => []);
    return [id, path.at(-1)?.name ?? null] as const;
  };
  const names = await Promise.all([...ids].map(nameOf));
  // Files from two folders of the same name would get the same series key and mix their episodes.
  const isUnique = (name: string) => names.filter(([, other]) => other === name).length === 1;
  return new Map(names.filter((entry): entry is [string, string] => entry[1] !== null && isUnique(entry[1])));
}

interface SeriesEntry {
  readonly position: number;
  readonly guess: EpisodeGuess;
  readonly titleKey: string;
}

interface SeriesBucket {
  readonly seriesKey: string;
  readonly title: string;
  readonly titleKey: string;
  readonly season: number | null;
  /**
   * Replaced when another bucket is merged into this one.
   */
  entries: readonly SeriesEntry[];
}

/** Gathers what belongs together by the names of the items, or of the folders that hold them. */
export function groupVideosIntoSeries<T>(
  nameOf: (item: T) => string,
  fallbackOf: (item: T) => string | null,
  items: readonly T[],
): SeriesGrouping<T> {
  const entries = items.flatMap((item, position): SeriesEntry[] => {
    const guess = guessFor(item, nameOf, fallbackOf);
    return guess ? [{ position, guess, titleKey: normalizedTitleKey(guess.title) }] : [];
  });
  // The predicate is built once from all the entries, since whether one belongs depends on the
  // others.
  const grouped = entries.filter(isPartOfSeries(entries));
  const buckets = mergeFirstSeasons([...bucketsOf(grouped).values()]);
  buckets.sort(
    (one, other) =>
      compareTexts(one.titleKey, other.titleKey) ||
      (one.season ?? -1) - (other.season ?? -1) ||
      compareTexts(one.seriesKey, other.seriesKey),
  );
  // By position and not by item, so equal items, such as two identical names, are told apart.
  const taken = new Set(grouped.map(({ position }) => position));
  return {
    series: buckets.map((bucket) => seriesOf(bucket, items)),
    ungrouped: items.filter((_, position) => !taken.has(position)),
  };
}

function guessFor<T>(item: T, nameOf: (item: T) => string, fallbackOf: (item: T) => string | null) {
  // The folder's name is read under a guard of its own: if that fails, the item's name is still
  // tried. If the item's name can't be read, the item stays ungrouped.
  try {
    return parseVideoTitleSafely(
      nameOf(item),
      orNull(() => fallbackOf(item)),
    );
  } catch {
    return null;
  }
}

function orNull<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/** One mere number makes no series: "Movie 2" needs a "Movie 1" beside it. */
function isPartOfSeries(entries: readonly SeriesEntry[]): (entry: SeriesEntry) => boolean {
  // Sets, not counts: "Show 01" twice gives one number, and so no series.
  const numbers = new Map<string, Set<number>>();
  for (const { guess } of entries) {
    // A trailer's number must not confirm a mere number beside it.
    if (guess.extra !== null) continue;
    const known = numbers.get(guess.seriesKey);
    if (known) known.add(guess.number);
    else numbers.set(guess.seriesKey, new Set([guess.number]));
  }
  // The check for an extra has to come first: only keys of entries without one were put into the
  // map, so `get` finds a set for each that gets past it.
  const isEpisode = ({ guess }: SeriesEntry) =>
    guess.extra === null && (guess.strong || numbers.get(guess.seriesKey)!.size > 1);
  // Extras are matched by title and not by series key: "Show Trailer" has no season, yet belongs
  // with "Show S01E05".
  const titles = new Set(entries.filter(isEpisode).map(({ titleKey }) => titleKey));
  return (entry) => (entry.guess.extra === null ? isEpisode(entry) : entry.guess.strong || titles.has(entry.titleKey));
}

function bucketsOf(entries: readonly SeriesEntry[]): Map<string, SeriesBucket> {
  const buckets = new Map<string, SeriesBucket & { entries: SeriesEntry[] }>();
  for (const entry of entries) {
    const { seriesKey, title, season } = entry.guess;
    const bucket = buckets.get(seriesKey);
    if (bucket) bucket.entries.push(entry);
    else buckets.set(seriesKey, { seriesKey, title, titleKey: entry.titleKey, season, entries: [entry] });
  }
  return buckets;
}

/** Episodes without a season are those of the first one, unless that has the same numbers itself. */
function mergeFirstSeasons(buckets: readonly SeriesBucket[]): SeriesBucket[] {
  const merged = new Set<SeriesBucket>();
  for (const same of Map.groupBy(buckets, ({ titleKey }) => titleKey).values()) {
    const [first, ...others] = same.filter(({ season }) => season === 1);
    const seasonless = same.filter(({ season }) => season === null);
    if (!first || seasonless.length === 0) continue;
    const numbers = coveredNumbers([first, ...others]);
    // Seasonless 1 to 3 beside S1 with 4 and 5 have nothing in common and are merged. A seasonless
    // 4 as well would keep the two apart, since it could be another show or numbering.
    if (!coveredNumbers(seasonless).isDisjointFrom(numbers)) continue;
    for (const bucket of [...others, ...seasonless]) {
      // The first bucket is changed in place, so the filter at the end returns it with what it has
      // gained.
      first.entries = [...first.entries, ...bucket.entries];
      merged.add(bucket);
    }
  }
  return buckets.filter((bucket) => !merged.has(bucket));
}

function coveredNumbers(buckets: readonly SeriesBucket[]): Set<number> {
  const numbers = new Set<number>();
  for (const { guess } of buckets.flatMap(({ entries }) => entries)) {
    if (guess.extra !== null) continue;
    // A file of episodes 5 to 7 covers 5, 6 and 7, so a single 6 elsewhere counts as a clash.
    for (let number = guess.number; number <= (guess.last ?? guess.number); number++) numbers.add(number);
  }
  return numbers;
}

function seriesOf<T>({ title, season, entries }: SeriesBucket, items: readonly T[]): VideoSeries<T> {
  // Episodes rank as -1 and a trailer as 0, so extras come after them in the order of
  // `episodeExtras`.
  const kindOf = ({ guess }: SeriesEntry) => (guess.extra === null ? -1 : episodeExtras.indexOf(guess.extra));
  // A whole episode counts as part 0 and stands before its parts. Position settles what is equal
  // otherwise, which keeps duplicates in their old order.
  const sorted = entries.toSorted(
    (one, other) =>
      kindOf(one) - kindOf(other) ||
      one.guess.number - other.guess.number ||
      (one.guess.part ?? 0) - (other.guess.part ?? 0) ||
      one.position - other.position,
  );
  return {
    title,
    season,
    episodes: sorted.map(({ position, guess: { number, last, part, extra, isPart } }) => ({
      file: items[position]!,
      number,
      last,
      part,
      extra,
      isPart,
    })),
    unconfirmed: !entries.some(({ guess }) => guess.strong),
  };
}

/**
 * Compares by code units, so the order doesn't depend on the locale. Equal texts must give 0, or
 * the next criterion of the sort would never be asked.
 */
function compareTexts(one: string, other: string): number {
  return one < other ? -1 : Number(one !== other);
}
