/*
 * Builds short labels for a playback rate and a signed time offset; a zero offset gets a plus.
 */
import { formatDuration } from "../base/format-time.ts";

/** "1.0x", "1.25x". */
export function formatPlaybackRate(rate: number): string {
  return `${Number.isInteger(rate) ? rate.toFixed(1) : rate}x`;
}

/** "+01:30", "-00:10". */
export function formatSignedOffset(milliseconds: number): string {
  return (milliseconds < 0 ? "-" : "+") + formatDuration(Math.abs(milliseconds));
}
