import type { AudioFormat, AudioFrames } from "./audio-format.node.ts";
import { Column } from "./column.ts";
import { CLOSED_KEY, NO_KEY, OPEN_KEY, type Picture } from "./picture-splitter.node.ts";
import { Track } from "./track.node.ts";
import { fillTimes, joinLines, LARGEST_STEP_AHEAD, StreamTimes, TICKS_PER_SECOND } from "./track-times.ts";
import type { SampleHandler, TsDemuxer } from "./ts-demuxer.node.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";
import { type VideoFormat, videoFormatOf } from "./video-format.node.ts";

/** Everything about a film but its bytes. */
export interface Film {
  readonly video: Track<VideoFormat> | null;
  readonly audio: Track<AudioFormat> | null;
  /** How the samples follow each other in the file: so many pictures, or so many frames of sound as a negative number. */
  readonly order: Column<Int32Array>;
  /** Frames of silence that go in front of a frame, by its place among those taken over. */
  readonly silences: ReadonlyMap<number, number>;
}

/**
 * Learns everything about the samples of a stream: which of them can be played, and when.
 *
 * Players stop for good at a picture whose references are missing, and play sound without regard to its times. So
 * pictures are left out from any damage to the next key picture, and gaps in the sound are filled with silence.
 */
export class FilmSurvey implements SampleHandler {
  readonly #video = new Track<VideoFormat>();
  readonly #audio = new Track<AudioFormat>();
  readonly #order = new Column(new Int32Array(1 << 12));
  readonly #times = new StreamTimes();

  readonly #parameterSets = new Map<number, Buffer[]>();
  /** The picture that the parameter sets came with. */
  #picture = -1;
  /** Whether pictures can't be decoded until the next key picture. */
  #isWaiting = true;
  /** When decoding began at an open key picture, those shown before that one can't be decoded either. */
  #openUntil = Number.NEGATIVE_INFINITY;
  #hasLateStart = false;

  /** When the next frame of sound is due, and how much of it has come too early. */
  #nextFrame = Number.NaN;
  #surplus = 0;
  #rate = -1;
  #framesOfOtherRate = 0;

  onPartEnd(): void {
    this.#times.startPart();
  }

  onParameterSet(type: number, unit: Buffer): void {
    const { length, taken } = this.#video;
    // Later parameter sets stay with their pictures.
    if (length > 0) return;
    if (this.#picture !== taken.length) this.#parameterSets.clear();
    this.#picture = taken.length;
    const units = this.#parameterSets.get(type) ?? [];
    if (units.length < 16 && !units.some((known) => known.equals(unit))) units.push(Buffer.from(unit));
    this.#parameterSets.set(type, units);
  }

  onPicture({ size, decodedAt, offset, key, isDamaged }: Picture): void {
    const video = this.#video;
    const time = Number.isNaN(decodedAt) ? decodedAt : this.#times.place(video, this.#audio, decodedAt);
    const shownAt = time + offset;
    if (isDamaged) this.#isWaiting = true;
    else if (this.#isWaiting && key !== NO_KEY) {
      this.#isWaiting = false;
      this.#openUntil = key === OPEN_KEY ? shownAt : Number.NEGATIVE_INFINITY;
    }
    if (shownAt > this.#openUntil) this.#openUntil = Number.NEGATIVE_INFINITY;
    const isTaken = !this.#isWaiting && !(shownAt < this.#openUntil);
    video.taken.push(Number(isTaken));
    if (isTaken) {
      video.add(size, time, offset, key);
      this.#addToOrder(1);
    } else if (video.length === 0) this.#hasLateStart = true;
  }

  onFrame(frames: AudioFrames, data: Buffer, at: number, length: number, shownAt: number): void {
    const audio = this.#audio;
    audio.format ??= frames.formatAt(data, at);
    const rate = frames.rateAt(data, at);
    if (this.#rate < 0) this.#rate = rate;
    // Players would play them at the wrong speed.
    else if (rate !== this.#rate && ++this.#framesOfOtherRate > 8) throw new TsRemuxUnsupported("没有可转的音视频");
    const duration = durationOf(audio.format);
    if (!Number.isNaN(shownAt)) this.#correctTime(shownAt, duration);
    const isTaken = this.#surplus < duration / 2 && !Number.isNaN(this.#nextFrame);
    audio.taken.push(Number(isTaken));
    if (isTaken) {
      audio.add(length - frames.headerLengthAt(data, at), this.#nextFrame, 0, CLOSED_KEY);
      this.#addToOrder(-1);
      this.#nextFrame += duration;
    } else this.#surplus = Math.max(0, this.#surplus - duration);
  }

  /** Times are rounded in the stream: counting is more exact until a frame and a half is missing or too many. */
  #correctTime(shownAt: number, duration: number): void {
    const audio = this.#audio;
    const { line } = audio;
    const time = this.#times.place(audio, this.#video, shownAt);
    const late = time - this.#nextFrame;
    if (Math.abs(late) <= 1.5 * duration) return;
    if (late < 0 && line === audio.line) this.#surplus = -late;
    else this.#nextFrame = time;
  }

  #addToOrder(sign: 1 | -1): void {
    const { values, length } = this.#order;
    if (length > 0 && values[length - 1]! * sign > 0) values[length - 1]! += sign;
    else this.#order.push(sign);
  }

  /** Settles formats and times, once the stream has ended. */
  finish({ videoCodec, audioCodec }: Pick<TsDemuxer, "videoCodec" | "audioCodec">): Film {
    const video = videoCodec && this.#video;
    const audio = audioCodec && this.#audio;
    if (!video && !audio) throw new TsRemuxUnsupported("没有可转的音视频");
    if (audio?.length === 0) throw new TsRemuxUnsupported("音频里找不到帧");
    if (video) {
      video.format = videoFormatOf(videoCodec, this.#parameterSets);
      if (!fillTimes(video)) throw new TsRemuxUnsupported("视频没有能解的关键帧");
      this.#chooseStart(video, audio);
      chooseKeys(video);
    }
    joinLines([video, audio].filter((track) => track !== null));
    return { video, audio, order: this.#order, silences: audio ? this.#fillGaps(audio) : new Map() };
  }

  /** Some players can't start at an open key picture; and the sound of pictures that are left out goes with them. */
  #chooseStart(video: Track<VideoFormat>, audio: Track<AudioFormat> | null): void {
    const times = video.decodedAt.values;
    const closed = video.keys.values.subarray(0, video.length).indexOf(CLOSED_KEY);
    const isSoon = closed > 0 && times[closed]! - times[0]! <= LARGEST_STEP_AHEAD;
    if (isSoon) this.#drop(video, closed, 1);
    if (!audio || !(isSoon || this.#hasLateStart) || audio.parts[0]?.line !== video.parts[0]?.line) return;
    const start = times[0]! + video.offsets.values[0]!;
    let count = 0;
    while (count < audio.length - 1 && audio.decodedAt.values[count + 1]! <= start) count++;
    this.#drop(audio, count, -1);
  }

  #drop(track: Track<VideoFormat> | Track<AudioFormat>, count: number, sign: 1 | -1): void {
    track.dropFirst(count);
    const runs = this.#order.values;
    for (let at = 0, left = count; left > 0; at++) {
      const part = Math.min(left, Math.max(0, runs[at]! * sign));
      runs[at]! -= part * sign;
      left -= part;
    }
  }

  #fillGaps(audio: Track<AudioFormat>): Map<number, number> {
    const { silence } = audio.format!;
    const duration = durationOf(audio.format!);
    const silences = new Map<number, number>();
    const [sizes, times] = [audio.sizes.values.slice(0, audio.length), audio.decodedAt.values.slice(0, audio.length)];
    for (const column of [audio.sizes, audio.decodedAt, audio.offsets, audio.keys]) column.length = 0;
    let time = times[0] ?? 0;
    let frame = 0;
    for (let run = 0; run < this.#order.length; run++) {
      for (let left = -this.#order.values[run]!; left > 0; left--, frame++) {
        const missing = Math.max(0, Math.round((times[frame]! - time) / duration));
        if (missing > 0) silences.set(frame, missing);
        this.#order.values[run]! -= missing;
        for (let n = missing; n >= 0; n--, time += duration) {
          audio.add(n > 0 ? silence.length : sizes[frame]!, time, 0, CLOSED_KEY);
        }
      }
    }
    return silences;
  }
}

/** How long a frame is heard, in ticks. */
function durationOf({ frameSamples, sampleRate }: AudioFormat): number {
  return (frameSamples * TICKS_PER_SECOND) / sampleRate;
}

/**
 * Whoever jumps to an open key picture meets pictures whose references are missing, and some players stop there. So
 * only the closed ones count where there are enough of them.
 */
function chooseKeys({ keys, decodedAt, length }: Track<VideoFormat>): void {
  let last = decodedAt.values[0]!;
  let widest = 0;
  for (let i = 0; i < length; i++) {
    if (keys.values[i] !== CLOSED_KEY && i < length - 1) continue;
    widest = Math.max(widest, decodedAt.values[i]! - last);
    last = decodedAt.values[i]!;
  }
  if (widest > LARGEST_STEP_AHEAD) return;
  for (let i = 1; i < length; i++) if (keys.values[i] === OPEN_KEY) keys.values[i] = NO_KEY;
}
