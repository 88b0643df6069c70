import { readSync, writeSync } from "node:fs";
import { type FileHandle, open, rm, stat } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import type { AudioFrames } from "./audio-format.node.ts";
import { ByteBuffer } from "./byte-buffer.node.ts";
import { type Film, FilmSurvey } from "./film-survey.node.ts";
import { Mp4Muxer } from "./mp4-muxer.node.ts";
import type { Picture } from "./picture-splitter.node.ts";
import type { Track } from "./track.node.ts";
import { type SampleHandler, TsDemuxer } from "./ts-demuxer.node.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";

const BLOCK = 1 << 20;
/** After so many blocks the thread's other work has its turn. */
const BLOCKS_AT_ONCE = 4;

/**
 * Makes an MP4 file of a transport stream, without touching picture or sound. It reads the stream twice and keeps
 * little of it in memory. `joints` are the places in it where something else begins, such as an advertisement.
 *
 * Fails with `TsRemuxUnsupported` when the MP4 would be worth less than the stream, and with whatever `checkStop`
 * throws; then there is no target.
 */
export async function remuxTsToMp4(
  input: string,
  target: string,
  checkStop: () => void = () => {},
  joints: readonly number[] = [],
): Promise<{ hasVideo: boolean }> {
  const survey = new FilmSurvey();
  const demuxer = new TsDemuxer(survey, { keepsBytes: false });
  await feedDemuxer(input, demuxer, { joints, checkStop });
  const film = guardDemuxStep(() => survey.finish(demuxer));
  const muxer = guardDemuxStep(() => new Mp4Muxer(film));
  const { size: inputSize } = await stat(input);
  // Only wrong times in the stream make so much silence.
  if (muxer.payloadSize > 2 * inputSize) throw new TsRemuxUnsupported("片源坏");
  const file = await open(target, "w");
  let isWhole = false;
  try {
    const sink = new RemuxSink(file);
    sink.write(muxer.header);
    const copy = new SampleCopy(film, sink);
    await feedDemuxer(input, new TsDemuxer(copy, { keepsBytes: true }), { joints, checkStop, sink });
    sink.flush();
    await file.datasync();
    const { size } = await file.stat();
    if (!copy.isComplete || size !== muxer.header.length + muxer.payloadSize) {
      throw new TsRemuxUnsupported("两遍读到的内容对不上");
    }
    isWhole = true;
  } finally {
    await file.close();
    if (!isWhole) await rm(target, { force: true }).catch(() => {});
  }
  return { hasVideo: film.video !== null };
}

/** Writes to a file in large blocks. */
class RemuxSink {
  readonly #file: FileHandle;
  readonly #bytes = new ByteBuffer(2 * BLOCK);

  constructor(file: FileHandle) {
    this.#file = file;
  }

  write(source: Buffer, from = 0, to = source.length): void {
    this.#bytes.append(source, from, to);
  }

  /** Writes what it holds when that is at least so much. */
  flush(least = 1): void {
    const { data, length } = this.#bytes;
    if (length < least) return;
    for (let done = 0; done < length; ) done += writeSync(this.#file.fd, data, done, length - done);
    this.#bytes.length = 0;
  }
}

/** Copies the samples that the survey of the same stream has chosen. */
class SampleCopy implements SampleHandler {
  readonly #film: Film;
  readonly #sink: RemuxSink;
  #pictures = 0;
  #frames = 0;
  #framesTaken = 0;

  constructor(film: Film, sink: RemuxSink) {
    this.#film = film;
    this.#sink = sink;
  }

  /** Whether the stream has had as many samples as before. */
  get isComplete(): boolean {
    const { video, audio } = this.#film;
    return this.#pictures === (video?.taken.length ?? 0) && this.#frames === (audio?.taken.length ?? 0);
  }

  onParameterSet(): void {}

  onPartEnd(): void {}

  onPicture({ bytes }: Picture): void {
    if (isTaken(this.#film.video, this.#pictures++)) this.#sink.write(bytes.data, 0, bytes.length);
  }

  onFrame(frames: AudioFrames, data: Buffer, at: number, length: number): void {
    const { audio, silences } = this.#film;
    if (!isTaken(audio, this.#frames++)) return;
    for (let left = silences.get(this.#framesTaken++) ?? 0; left > 0; left--) this.#sink.write(audio!.format!.silence);
    this.#sink.write(data, at + frames.headerLengthAt(data, at), at + length);
  }
}

function isTaken(track: Pick<Track<never>, "taken"> | null, index: number): boolean {
  return track !== null && index < track.taken.length && track.taken.values[index] === 1;
}

async function feedDemuxer(
  input: string,
  demuxer: TsDemuxer,
  { joints, checkStop, sink }: { joints: readonly number[]; checkStop: () => void; sink?: RemuxSink },
): Promise<void> {
  const file = await open(input);
  try {
    const block = Buffer.allocUnsafeSlow(BLOCK);
    let kept = 0;
    let place = 0;
    let passed = 0;
    for (let count = 1; ; count++) {
      checkStop();
      while (joints[passed]! <= place) passed++;
      const untilJoint = (joints[passed] ?? Number.POSITIVE_INFINITY) - place;
      const size = readSync(file.fd, block, kept, Math.min(BLOCK - kept, untilJoint), null);
      if (size === 0) break;
      place += size;
      const end = kept + size;
      const taken = guardDemuxStep(() => demuxer.feed(block.subarray(0, end)));
      block.copyWithin(0, taken, end);
      kept = end - taken;
      if (size === untilJoint) {
        guardDemuxStep(() => demuxer.endPart());
        kept = 0;
      }
      sink?.flush(BLOCK);
      if (count % BLOCKS_AT_ONCE === 0) await setImmediate();
    }
    guardDemuxStep(() => demuxer.end());
  } finally {
    await file.close();
  }
}

/** Whatever trips over the contents of a broken stream says only that: it can't be remuxed. */
function guardDemuxStep<T>(step: () => T): T {
  try {
    return step();
  } catch (error) {
    if (error instanceof RangeError) throw new TsRemuxUnsupported("片源坏（越界）");
    if (error instanceof TypeError) throw new TsRemuxUnsupported("片源坏");
    throw error;
  }
}
