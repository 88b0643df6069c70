import type { AudioFormat } from "./audio-format.node.ts";
import { Column } from "./column.ts";
import type { TimedSamples, TrackPart, TrackPosition } from "./track-times.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";
import type { VideoFormat } from "./video-format.node.ts";

/** Two days of sound. A stream that claims more would only fill the memory. */
const MAX_SAMPLES = 2 ** 23;
/** More than a stream has segments. */
const MAX_PARTS = 200_000;

/** The samples that a film takes over from one track of its stream, in their order there. */
export class Track<F extends VideoFormat | AudioFormat> implements TimedSamples, TrackPosition {
  format: F | null = null;
  readonly sizes = new Column(new Uint32Array(1 << 14));
  readonly decodedAt = new Column(new Float64Array(1 << 14));
  readonly offsets = new Column(new Int32Array(1 << 14));
  readonly keys = new Column(new Uint8Array(1 << 14));
  readonly parts: TrackPart[] = [];
  time = Number.NaN;
  line = 0;
  part = 0;
  /** For every sample that the stream has: 1 when it is taken over. */
  readonly taken = new Column(new Uint8Array(1 << 14));

  get length(): number {
    return this.sizes.length;
  }

  add(size: number, decodedAt: number, offset: number, key: number): void {
    if (this.length >= MAX_SAMPLES || this.parts.length > MAX_PARTS) throw new TsRemuxUnsupported("片源坏");
    if (this.parts.at(-1)?.line !== this.line) this.parts.push({ line: this.line, from: this.length });
    this.sizes.push(size);
    this.decodedAt.push(decodedAt);
    this.offsets.push(offset);
    this.keys.push(key);
  }

  /** Leaves out the first samples after all. */
  dropFirst(count: number): void {
    for (const column of [this.sizes, this.decodedAt, this.offsets, this.keys]) column.dropFirst(count);
    for (const [index, { line, from }] of this.parts.entries()) {
      this.parts[index] = { line, from: Math.max(0, from - count) };
    }
    for (let at = 0, left = count; left > 0; at++) {
      left -= this.taken.values[at]!;
      this.taken.values[at] = 0;
    }
  }
}
