/*
 * Turns the numbers, parts and extras recognized in a video's name into short Chinese or English
 * texts. The full episode label and the cell label rest on the same part and number helpers, so
 * that both call an episode alike. Nothing here keeps state: the language is decided by the
 * localizations handed in.
 */
import { counted } from "../../base/counted.ts";
import type { NimbrelDriveLocalizations } from "../../base/localizations.ts";
import type { SeriesEpisode, VideoSeries } from "./video-series.ts";
import type { EpisodeExtra } from "./video-title.ts";

type Episode = Omit<SeriesEpisode<unknown>, "file">;
type Text = readonly [chinese: string, english: string];

const parts: readonly Text[] = [
  ["上", "Part 1"],
  ["中", "Part 2"],
  ["下", "Part 3"],
];

/**
 * As a record over the union, this table doesn't compile until a new kind of extra has its texts.
 */
const extras: Readonly<Record<EpisodeExtra, Text>> = {
  trailer: ["预告", "Trailer"],
  behindScenes: ["花絮", "Behind the scenes"],
  special: ["特别篇", "Special"],
  ova: ["OVA", "OVA"],
  creditless: ["无字幕片头片尾", "Creditless opening and ending"],
};

/** Null for a part that has no name. */
export function partLabel(texts: NimbrelDriveLocalizations, { part }: Episode): string | null {
  // Parts count from 1, so part 2 reads index 1; a part of 4 finds nothing and becomes null.
  const label = part === null ? undefined : parts[part - 1];
  return label ? texts.pick(...label) : null;
}

/** "Episode 5 · Part 1", "Episodes 1–3", "Trailer 2". */
export function episodeLabel(texts: NimbrelDriveLocalizations, episode: Episode): string {
  const { number, extra, isPart } = episode;
  // A first extra goes without its number: 1 gives "Trailer", 2 gives "Trailer 2".
  if (extra !== null) return texts.pick(...extras[extra]) + (number >= 2 ? ` ${number}` : "");
  const part = partLabel(texts, episode);
  // Where the part is the episode itself, its name is enough; a part without a name falls through
  // to the number.
  if (isPart && part) return part;
  const numbers = numbersOf(episode);
  const label = texts.pick(`第 ${numbers} 集`, `${episode.last === null ? "Episode" : "Episodes"} ${numbers}`);
  return part ? `${label} · ${part}` : label;
}

/** As short as a cell needs it: "5", "1–3". */
export function episodeChipLabel(texts: NimbrelDriveLocalizations, episode: Episode): string {
  return (episode.isPart ? partLabel(texts, episode) : null) ?? numbersOf(episode);
}

function numbersOf({ number, last }: Episode): string {
  return last === null ? String(number) : `${number}–${last}`;
}

export function seasonLabel(texts: NimbrelDriveLocalizations, season: number): string {
  return texts.pick(`第 ${season} 季`, `Season ${season}`);
}

export function videoCountLabel(texts: NimbrelDriveLocalizations, count: number): string {
  return texts.pick(`${count} 个视频`, counted(count, "video"));
}

/** "Season 2 · 10 videos" */
export function seriesSubtitle(texts: NimbrelDriveLocalizations, series: VideoSeries<unknown>): string {
  const count = videoCountLabel(texts, series.episodes.length);
  // Without a season the count stands alone, so no separator is left dangling.
  return series.season === null ? count : `${seasonLabel(texts, series.season)} · ${count}`;
}

export function seriesNotice(texts: NimbrelDriveLocalizations): string {
  return texts.pick(
    "合集是按文件名认出来的，只是换一种看法：不改文件名，也不移动文件。",
    "Series are detected from file names. Nothing is renamed or moved.",
  );
}
