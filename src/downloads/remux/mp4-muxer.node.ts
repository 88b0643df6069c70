import type { AudioFormat } from "./audio-format.node.ts";
import type { Film } from "./film-survey.node.ts";
import { BoxWriter } from "./mp4-boxes.node.ts";
import type { Track } from "./track.node.ts";
import { endOf, TICKS_PER_SECOND } from "./track-times.ts";
import type { VideoFormat } from "./video-format.node.ts";

/** Units of time a second for the film as a whole; each track has a scale of its own. */
const MOVIE_SCALE = 1000;
/** Neighbouring samples of a track lie in one piece until it has so many bytes: players read a piece at once. */
const CHUNK_BYTES = 1 << 20;
/** Neither turned nor stretched. */
const MATRIX = [0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000];
const UNDETERMINED_LANGUAGE = 0x55c40000;

/** A track with its pieces in the file, whose places count from the first sample of the film. */
interface MuxedTrack {
  readonly track: Track<VideoFormat> | Track<AudioFormat>;
  readonly offsets: number[];
  /** How many samples each piece has. */
  readonly counts: number[];
}

/**
 * Writes what stands in front of a film's samples: `header`, then come `payloadSize` bytes in the order of the film.
 * Since the tables stand at the beginning, a player can start before it has the whole file.
 */
export class Mp4Muxer {
  readonly header: Buffer;
  readonly payloadSize: number;
  readonly #tracks: readonly MuxedTrack[];
  readonly #isLarge: boolean;

  constructor(film: Film) {
    const { tracks, size } = layOut(film);
    this.#tracks = tracks;
    this.payloadSize = size;
    this.#isLarge = size > 2 ** 32 - 2 ** 28;
    // The places in the header depend on its length, but not its length on them.
    this.header = this.#writeHeader(this.#writeHeader(0).length);
  }

  #writeHeader(payloadAt: number): Buffer {
    const out = new BoxWriter(1 << 20);
    const video = this.#tracks.map(({ track }) => videoFormatOf(track)).find((format) => format !== null);
    out.box("ftyp", () => {
      // Resuming, the downloads tell by the first brand that there is only sound.
      out.text(video ? "isom" : "M4A ");
      out.u32(0x200);
      out.text(video ? `isomiso2${video.entry}mp41` : "M4A isomiso2mp41");
    });
    out.box("moov", () => {
      const length = Math.max(...this.#tracks.map(({ track }) => movieTime(endOf(track, 0, track.length))));
      out.fullBox("mvhd", 0, 0, () => {
        out.u32(0, 0, MOVIE_SCALE, length, 0x10000, 0x01000000, 0, 0, ...MATRIX);
        out.u32(0, 0, 0, 0, 0, 0, this.#tracks.length + 1);
      });
      for (const [index, track] of this.#tracks.entries()) this.#writeTrack(out, track, index + 1, payloadAt);
    });
    const size = this.payloadSize + (this.#isLarge ? 16 : 8);
    out.u32(this.#isLarge ? 1 : size);
    out.text("mdat");
    if (this.#isLarge) out.u32(Math.floor(size / 2 ** 32), size % 2 ** 32);
    return out.data.subarray(0, out.length);
  }

  #writeTrack(out: BoxWriter, muxed: MuxedTrack, id: number, payloadAt: number): void {
    const { track } = muxed;
    const video = videoFormatOf(track);
    const end = movieTime(endOf(track, 0, track.length));
    const firstOffset = Math.max(0, track.offsets.values[0]!);
    const start = movieTime(track.decodedAt.values[0]! + firstOffset);
    out.box("trak", () => {
      out.fullBox("tkhd", 0, 3, () => {
        out.u32(0, 0, id, 0, end, 0, 0, 0, video ? 0 : 0x01000000, ...MATRIX);
        const [x, y] = video?.pixelAspect ?? [1, 1];
        out.u32(fixed(((video?.width ?? 0) * x) / y), fixed(video?.height ?? 0));
      });
      out.box("edts", () => {
        out.fullBox("elst", 0, 0, () => {
          out.u32(start > 0 ? 2 : 1);
          if (start > 0) out.u32(start, 0xffffffff, 0x10000);
          // The first picture is shown later than it is decoded: without this, all would be late against the sound.
          out.u32(end - start, firstOffset, 0x10000);
        });
      });
      out.box("mdia", () => writeMedia(out, track, () => this.#writePlaces(out, muxed, payloadAt)));
    });
  }

  #writePlaces(out: BoxWriter, { offsets, counts }: MuxedTrack, payloadAt: number): void {
    out.fullBox("stsc", 0, 0, () => {
      out.counted(() => {
        const changes = counts.flatMap((count, index) => (count === counts[index - 1] ? [] : [index]));
        for (const index of changes) out.u32(index + 1, counts[index]!, 1);
        return changes.length;
      });
    });
    out.fullBox(this.#isLarge ? "co64" : "stco", 0, 0, () => {
      out.u32(offsets.length);
      for (const offset of offsets) {
        if (this.#isLarge) out.appendU32(Math.floor((payloadAt + offset) / 2 ** 32));
        out.appendU32((payloadAt + offset) % 2 ** 32);
      }
    });
  }
}

function layOut({ video, audio, order }: Film): { tracks: MuxedTrack[]; size: number } {
  const muxed = (track: MuxedTrack["track"] | null) =>
    track && { track, offsets: [] as number[], counts: [] as number[], next: 0 };
  const [pictures, sound] = [muxed(video), muxed(audio)];
  let size = 0;
  for (const run of order.values.subarray(0, order.length)) {
    const target = run > 0 ? pictures : sound;
    let room = 0;
    for (let left = Math.abs(run); left > 0 && target; left--) {
      if (room <= 0) {
        target.offsets.push(size);
        target.counts.push(0);
        room = CHUNK_BYTES;
      }
      const length = target.track.sizes.values[target.next++]!;
      target.counts[target.counts.length - 1]!++;
      room -= length;
      size += length;
    }
  }
  return { tracks: [pictures, sound].filter((track) => track !== null), size };
}

function videoFormatOf({ format }: MuxedTrack["track"]): VideoFormat | null {
  return format && "entry" in format ? format : null;
}

function movieTime(ticks: number): number {
  return Math.round((ticks * MOVIE_SCALE) / TICKS_PER_SECOND);
}

/** As a number with 16 bits behind the point. */
function fixed(value: number): number {
  return Math.min(Math.round(value * 0x10000), 0xffffffff);
}

function writeMedia(out: BoxWriter, track: MuxedTrack["track"], writePlaces: () => void): void {
  const video = videoFormatOf(track);
  const audio = video ? null : (track.format as AudioFormat);
  const scale = audio?.sampleRate ?? TICKS_PER_SECOND;
  const { decodedAt, length } = track;
  const start = decodedAt.values[0]!;
  const timeAt = (index: number) => Math.round(((decodedAt.values[index]! - start) * scale) / TICKS_PER_SECOND);
  const usual = audio?.frameSamples ?? (length > 1 ? Math.round(timeAt(length - 1) / (length - 1)) : scale / 30);
  const duration = timeAt(length - 1) + usual;
  // 32 bits last for 13 hours of pictures.
  const isLong = duration >= 2 ** 32;
  out.fullBox("mdhd", isLong ? 1 : 0, 0, () => {
    if (isLong) out.u32(0, 0, 0, 0, scale, Math.floor(duration / 2 ** 32), duration % 2 ** 32);
    else out.u32(0, 0, scale, duration);
    out.u32(UNDETERMINED_LANGUAGE);
  });
  out.fullBox("hdlr", 0, 0, () => {
    out.u32(0);
    out.text(video ? "vide" : "soun");
    out.u32(0, 0, 0);
    out.u8(0);
  });
  out.box("minf", () => {
    if (video) out.fullBox("vmhd", 0, 1, () => out.u32(0, 0));
    else out.fullBox("smhd", 0, 0, () => out.u32(0));
    out.box("dinf", () => {
      out.fullBox("dref", 0, 0, () => {
        out.u32(1);
        out.fullBox("url ", 0, 1, () => {});
      });
    });
    out.box("stbl", () => {
      out.fullBox("stsd", 0, 0, () => {
        out.u32(1);
        if (video) writeVideoEntry(out, video);
        if (audio) writeAudioEntry(out, audio);
      });
      const lengthOf = (index: number) => (index + 1 < length ? timeAt(index + 1) - timeAt(index) : usual);
      out.fullBox("stts", 0, 0, () => out.runs(length, lengthOf));
      if (video) writePictureTables(out, track);
      out.fullBox("stsz", 0, 0, () => {
        out.u32(0, length);
        for (const size of track.sizes.values.subarray(0, length)) out.appendU32(size);
      });
      writePlaces();
    });
  });
}

function writePictureTables(out: BoxWriter, { offsets, keys, length }: MuxedTrack["track"]): void {
  const isSigned = offsets.values.subarray(0, length).some((offset) => offset < 0);
  out.fullBox("ctts", isSigned ? 1 : 0, 0, () => out.runs(length, (index) => offsets.values[index]!));
  out.fullBox("stss", 0, 0, () => {
    out.counted(() => {
      let count = 0;
      for (let index = 0; index < length; index++) {
        if (keys.values[index] === 0) continue;
        out.appendU32(index + 1);
        count++;
      }
      return count;
    });
  });
}

function writeVideoEntry(out: BoxWriter, { entry, width, height, config, pixelAspect }: VideoFormat): void {
  out.box(entry, () => {
    out.u32(0, 1, 0, 0, 0, 0);
    out.u16(width, height);
    out.u32(0x480000, 0x480000, 0);
    out.u16(1);
    // The name of the encoder, which nobody knows.
    out.append(Buffer.alloc(32));
    out.u16(24, 0xffff);
    out.box(entry === "avc1" ? "avcC" : "hvcC", () => out.append(config));
    if (pixelAspect[0] !== pixelAspect[1]) out.box("pasp", () => out.u32(...pixelAspect));
  });
}

function writeAudioEntry(out: BoxWriter, { channels, sampleRate, objectType, config }: AudioFormat): void {
  out.box("mp4a", () => {
    out.u32(0, 1, 0, 0);
    out.u16(channels, 16, 0, 0);
    // A rate that doesn't fit is in the decoder's configuration only.
    out.u32(sampleRate < 0x10000 ? fixed(sampleRate) : 0);
    out.fullBox("esds", 0, 0, () => {
      const configSize = config.length === 0 ? 0 : config.length + 2;
      out.u8(3, 21 + configSize, 0, 1, 0);
      out.u8(4, 13 + configSize, objectType, 0x15, 0, 0, 0);
      out.u32(0, 0);
      if (config.length > 0) {
        out.u8(5, config.length);
        out.append(config);
      }
      out.u8(6, 1, 2);
    });
  });
}
