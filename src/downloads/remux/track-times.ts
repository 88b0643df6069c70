import type { Column } from "./column.ts";

/** All times are in these ticks. */
export const TICKS_PER_SECOND = 90_000;

/** How far the time of a track may step back, or ahead, and still be one with what came before. */
const LARGEST_STEP_BACK = TICKS_PER_SECOND / 4;
export const LARGEST_STEP_AHEAD = 10 * TICKS_PER_SECOND;
/** Some playlists announce another part at every segment, though it goes on as before. */
const LARGEST_STEP_AT_JOINT = TICKS_PER_SECOND / 4;

/** How much later `to` is than `from`: times begin again after 26.5 hours, so the short way round counts. */
export function timeBetween(from: number, to: number): number {
  const ticks = (to - from) % 2 ** 33;
  return ticks >= 2 ** 32 ? ticks - 2 ** 33 : ticks < -(2 ** 32) ? ticks + 2 ** 33 : ticks;
}

/** Where a track has arrived: its last time, the line of time that this lies on, and the part of the stream. */
export interface TrackPosition {
  time: number;
  line: number;
  part: number;
}

/**
 * Makes plain numbers of the times of a stream, which begin again after 26.5 hours and jump where parts were joined.
 *
 * Each part is a line of time of its own, which both tracks follow. Only when the whole film is known, the lines are
 * put one behind the other.
 */
export class StreamTimes {
  #lastLine = 0;
  #part = 0;

  /** A part begins that doesn't continue the one before: its times may only look as if they did. */
  startPart(): void {
    this.#part++;
  }

  /** Moves `track` to a time of the stream, and answers that time on its line. */
  place(track: TrackPosition, other: TrackPosition, raw: number): number {
    const step = timeBetween(track.time, raw);
    const fromOther = timeBetween(other.time, raw);
    const isNearOther = other.part === this.#part && Math.abs(fromOther) < LARGEST_STEP_AHEAD;
    const farthest = track.part === this.#part ? LARGEST_STEP_AHEAD : LARGEST_STEP_AT_JOINT;
    track.part = this.#part;
    if (step >= -LARGEST_STEP_BACK && step <= farthest) track.time += step;
    else if (isNearOther && (other.line > track.line || !(step <= 0))) {
      track.time = other.time + fromOther;
      track.line = other.line;
    } else {
      const isFirst = Number.isNaN(track.time) && Number.isNaN(other.time);
      if (!isFirst) track.line = ++this.#lastLine;
      track.time = raw;
    }
    return track.time;
  }
}

/** A part of a track on one line of time. */
export interface TrackPart {
  readonly line: number;
  /** Its first sample. */
  readonly from: number;
}

export interface TimedSamples {
  readonly length: number;
  readonly decodedAt: Column<Float64Array>;
  /** How much later each sample is shown. */
  readonly offsets: Column<Int32Array>;
  readonly parts: readonly TrackPart[];
}

/** Samples without a time of their own lie evenly between their neighbours. False when no sample has one. */
export function fillTimes({ length, decodedAt, offsets }: TimedSamples): boolean {
  const times = decodedAt.values;
  let at = 0;
  while (at < length && Number.isNaN(times[at])) at++;
  if (at === length) return false;
  for (let i = at - 1; i >= 0; i--) times[i] = times[i + 1]! - USUAL_STEP;
  while (++at < length) {
    if (!Number.isNaN(times[at])) continue;
    let next = at;
    while (next < length && Number.isNaN(times[next])) next++;
    const before = times[at - 1]!;
    const between = next < length ? (times[next]! - before) / (next - at + 1) : 0;
    const step = between > 0 ? between : at > 1 ? before - times[at - 2]! : USUAL_STEP;
    for (let i = at; i < next; i++) {
      times[i] = Math.round(before + step * (i - at + 1));
      offsets.values[i] = offsets.values[at - 1]!;
    }
    at = next;
  }
  return true;
}

const USUAL_STEP = TICKS_PER_SECOND / 30;

/** Puts the lines of time one behind the other, from 0 on; both tracks of a line move alike. */
export function joinLines(tracks: readonly TimedSamples[]): void {
  const lines = new Map<number, { samples: TimedSamples; from: number; to: number }[]>();
  for (const samples of tracks) {
    for (const [index, { line, from }] of samples.parts.entries()) {
      const to = samples.parts[index + 1]?.from ?? samples.length;
      if (to === from) continue;
      if (!lines.has(line)) lines.set(line, []);
      lines.get(line)!.push({ samples, from, to });
    }
  }
  let end = 0;
  for (const line of [...lines.keys()].sort((a, b) => a - b)) {
    const parts = lines.get(line)!;
    let [start, finish] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
    for (const { samples, from, to } of parts) {
      start = Math.min(start, shownAt(samples, from));
      finish = Math.max(finish, endOf(samples, from, to));
    }
    for (const { samples, from, to } of parts) {
      for (let i = from; i < to; i++) samples.decodedAt.values[i]! += end - start;
    }
    end += finish - start;
  }
  for (const samples of tracks) keepOrder(samples);
}

function shownAt({ decodedAt, offsets }: TimedSamples, index: number): number {
  return decodedAt.values[index]! + offsets.values[index]!;
}

/** When the last sample before `to` ends. Pictures are shown in another order than they come, but not far from it. */
export function endOf(samples: TimedSamples, from: number, to: number): number {
  const times = samples.decodedAt.values;
  const step = to - from > 1 ? (times[to - 1]! - times[from]!) / (to - from - 1) : 0;
  let end = Number.NEGATIVE_INFINITY;
  for (let i = Math.max(from, to - 16); i < to; i++) end = Math.max(end, shownAt(samples, i) + step);
  return end;
}

/** Every sample is decoded after the one before, and still shown when it should be. */
function keepOrder({ length, decodedAt, offsets }: TimedSamples): void {
  for (let i = 1; i < length; i++) {
    const late = decodedAt.values[i - 1]! + 1 - decodedAt.values[i]!;
    if (late <= 0) continue;
    decodedAt.values[i]! += late;
    offsets.values[i]! -= late;
  }
}
