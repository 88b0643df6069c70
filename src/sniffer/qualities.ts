import { type MasterPlaylist, rankVariants, type Variant } from "../downloads/hls/hls-playlist.ts";
import { hlsRefusalOf } from "../downloads/hls/hls-refusal.ts";
import type { Quality } from "./sniffed-item.ts";

/** Some streams name dozens: nobody wants to choose from more than these. */
const MOST_QUALITIES = 12;
const usualLines = [144, 240, 360, 480, 540, 576, 720, 900, 1080, 1440, 2160, 4320];

/** What a stream offers, the best first, each only once. `seconds` tells how long it is, where somebody knows. */
export function qualitiesOf(master: MasterPlaylist, seconds: number | null): Quality[] {
  const { variants } = master;
  const standard = variants.reduce<Variant | null>(
    (best, next) => (best === null || (next.bandwidth ?? 0) > (best.bandwidth ?? 0) ? next : best),
    null,
  );
  const qualities = new Map<string, Quality>();
  for (const variant of rankVariants(variants)) {
    const { uri, width, height, bandwidth, codecs } = variant;
    const lines = linesOf(width, height);
    const isAudioOnly = lines === null && codecs !== null && !/avc|hvc|hev|vp0?[89]|av01|dvh|mp4v/i.test(codecs);
    const name = isAudioOnly ? "audio" : String(lines ?? `${bandwidth}`);
    if (qualities.has(name)) continue;
    qualities.set(name, {
      variant: uri,
      lines,
      bandwidth,
      isAudioOnly,
      size: bandwidth !== null && seconds !== null ? Math.round((bandwidth * seconds) / 8) : null,
      refusal: hlsRefusalOf(master, variant),
      isDefault: variant === standard,
    });
  }
  return [...qualities.values()].slice(0, MOST_QUALITIES);
}

/** The quality that a person likes, or else the next lower one; what can't be downloaded comes last. */
export function preferredQuality(qualities: readonly Quality[], wanted: number | null): Quality {
  const downloadable = qualities.filter(({ refusal }) => refusal === null);
  const offered = downloadable.length > 0 ? downloadable : qualities;
  const exact = offered.find((quality) => preferenceOf(quality) === wanted);
  const lower = offered.find(({ lines }) => wanted !== null && wanted > 0 && lines !== null && lines < wanted);
  return exact ?? lower ?? offered[0]!;
}

/** How a choice is remembered: by its lines, 0 for the sound alone. */
export function preferenceOf({ lines, isAudioOnly }: Quality): number | null {
  return isAudioOnly ? 0 : lines;
}

/** What people call a picture of that size: films are cut above and below, and phones hold them upright. */
export function linesOf(width: number | null, height: number | null): number | null {
  if (!width || !height) return null;
  const lines = Math.round(Math.max(Math.min(width, height), (Math.max(width, height) * 9) / 16));
  return usualLines.find((usual) => Math.abs(usual - lines) <= usual * 0.04) ?? lines;
}
