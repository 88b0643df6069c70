import { blank, charactersOf, isSeparator } from "./title-text.ts";

/**
 * What release names say of pictures, sound and subtitles, each with characters of which it has at least one. Each is
 * looked for in what the ones before it have left.
 */
const tags = [
  ["pi", /(?<![A-Za-z0-9])(?:2160|1440|1080|720|576|540|480|360)[pi](?:[0-9]{2,3})?(?![A-Za-z])/gi],
  ["x\u00d7", /(?<![0-9])[0-9]{3,4}[x\u00d7][0-9]{3,4}(?![0-9])/gi],
  ["k", /(?<![A-Za-z0-9])[48]k(?![A-Za-z0-9])/gi],
  ["hx", /(?<![A-Za-z0-9])[hx]\.?26[45](?![A-Za-z0-9])/gi],
  ["v", /(?<![A-Za-z0-9])(?:hevc|avc|av1|vp9|xvid|divx)(?![A-Za-z0-9])/gi],
  ["b", /(?<![0-9A-Za-z])(?:8|10|12)[ -]?bit(?![A-Za-z])/gi],
  [
    "dr",
    /(?<![A-Za-z0-9])(?:web[-. ]?dl|webrip|blu[-. ]?ray|bdrip|brrip|bdremux|hdtv|hdrip|dvdrip|tvrip|remux|uhd|fhd|hdr10\+?|hdr|sdr)(?![A-Za-z0-9])/gi,
  ],
  [".", /(?<![A-Za-z0-9])(?:aac|ac3|eac3|dts(?:-hd)?|ddp|dd|truehd|atmos|flac|opus)[ ._-]?[0-9]\.[0-9](?![0-9])/gi],
  ["ads", /(?<![A-Za-z0-9])(?:aac|ac3|eac3|dts(?:-hd)?|ddp|truehd|atmos|flac|opus)(?![A-Za-z0-9])/gi],
  [".", /(?<![0-9])[257]\.[01](?![0-9])/gi],
  ["f", /(?<![0-9])[0-9]{2,3}(?:\.[0-9]{1,3})?fps(?![A-Za-z])/gi],
  ["b", /(?<![0-9])[0-9]{1,5}(?:\.[0-9]{1,3})? ?(?:gb|mb|kb|tb)(?![A-Za-z])/gi],
  ["gm", /(?<![0-9A-Za-z])(?:[0-9]{1,2}\.[0-9]{1,3}|[0-9]{3,5}) ?[gm](?![A-Za-z0-9])/gi],
  ["v", /(?<=[0-9])v[0-9]{1,2}(?![A-Za-z0-9])/gi],
  ["[", /\[[0-9a-f]{8}\]/gi],
  [
    "中",
    /(?:中英双字|中英字幕|中英双语|简繁英|简繁|简中|繁中|简体|繁体|简日|繁日|中英|双语|双字|国粤|国语|粤语|中字|英字|内封|内嵌|外挂)/gi,
  ],
  ["ghj", /(?<![A-Za-z0-9])(?:chs|cht|big5|eng|jpn|gb)(?![A-Za-z0-9])/gi],
].map(([oneOf, pattern]) => ({ needs: charactersOf(oneOf as string), pattern: pattern as RegExp }));

const bareHeights = /(?<![0-9])(?:2160|1080|720)(?![0-9])/gi;

export function blankTags(text: string): string {
  let left = text;
  const characters = charactersOf(text);
  for (const { needs, pattern } of tags) if (needs & characters) left = blank(left, pattern);
  // "1080" alone may be an episode or a part of the title, but not beside another tag.
  for (const { 0: height, index } of text.matchAll(bareHeights)) {
    const end = index + height.length;
    if (!touchesTag(text, left, index - 1, -1) && !touchesTag(text, left, end, 1)) continue;
    left = left.slice(0, index) + " ".repeat(height.length) + left.slice(end);
  }
  return left;
}

/** Whether something was blanked there, at most some separators further on. */
function touchesTag(text: string, left: string, from: number, step: 1 | -1): boolean {
  for (let at = from, steps = 0; steps < 3 && at >= 0 && at < text.length; at += step, steps++) {
    if (left[at] === " " && text[at] !== " ") return true;
    if (!isSeparator(text[at])) return false;
  }
  return false;
}
