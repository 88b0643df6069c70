/*
 * Writes a plan as the text of a finished media playlist, in one pass over `order`, so a unit that
 * is listed twice is written twice.
 */
import type { HlsPlan } from "./hls-unit.node.ts";

/** The stream as it lies in the job's folder while its segments arrive, each named by `fileOf`. */
export function writeLocalPlaylist({ units, order }: HlsPlan, fileOf: (unit: number) => string): string {
  const longest = units.reduce((most, { duration }) => Math.max(most, Math.ceil(duration)), 1);
  const lines = [
    "#EXTM3U",
    `#EXT-X-VERSION:${units.some(({ isInit }) => isInit) ? 7 : 3}`,
    `#EXT-X-TARGETDURATION:${longest}`,
    "#EXT-X-MEDIA-SEQUENCE:0",
    "#EXT-X-PLAYLIST-TYPE:VOD",
  ];
  let lastInit: number | null = null;
  for (const number of order) {
    const { isInit, discontinuity, duration } = units[number]!;
    // The first init section is no break; a later change is, even back to an earlier one.
    const isOtherPart: boolean = isInit ? lastInit !== null && lastInit !== number : discontinuity;
    // A new init section and its first segment may both ask for the marker. Then only the map line
    // lies between, and `at(-2)` finds the marker already there.
    if (isOtherPart && lines.at(-2) !== "#EXT-X-DISCONTINUITY") lines.push("#EXT-X-DISCONTINUITY");
    if (isInit) {
      lines.push(`#EXT-X-MAP:URI="${fileOf(number)}"`);
      lastInit = number;
    } else lines.push(`#EXTINF:${duration > 0 ? Number(duration.toFixed(3)) || 0.001 : 0.001},`, fileOf(number));
  }
  return `${[...lines, "#EXT-X-ENDLIST"].join("\n")}\n`;
}
