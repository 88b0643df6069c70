import { ByteBuffer } from "./byte-buffer.node.ts";
import type { VideoCodec } from "./program-map.node.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";

const START_CODE = Buffer.from([0, 0, 1]);
/** No picture is that large: something is wrong with the stream. */
export const MAX_PICTURE_BYTES = 64 * 1024 * 1024;

/** Whether a player can start here: at a closed key picture, everything that follows can be decoded. */
export const NO_KEY = 0;
export const OPEN_KEY = 1;
export const CLOSED_KEY = 2;

/** One picture of the stream, on loan until the next one. */
export class Picture {
  /** As an MP4 takes it, when the splitter was asked for the bytes. */
  readonly bytes = new ByteBuffer(1 << 18);
  size = 0;
  /** When it is decoded, in the stream's ticks; NaN when the stream doesn't say. */
  decodedAt = Number.NaN;
  /** How much later it is shown. */
  offset = 0;
  key = NO_KEY;
  isDamaged = false;
}

export interface PictureHandler {
  /** Sizes and decoders' settings; each comes before the end of its picture. */
  onParameterSet(type: number, unit: Buffer): void;
  onPicture(picture: Picture): void;
}

/** What one codec's units are, by their first bytes. */
interface UnitKinds {
  typeOf(first: number): number;
  isSlice(type: number): boolean;
  /** Whether a picture begins with this unit: for a slice, its second or third byte tells. */
  opensPicture(type: number, data: Buffer, at: number): boolean;
  isParameterSet(type: number): boolean;
  /** Delimiters and padding say nothing in an MP4. */
  isFiller(type: number): boolean;
  keyOf(type: number, data: Buffer, at: number, hasParameters: boolean): number;
}

const avcUnits: UnitKinds = {
  typeOf: (first) => first & 31,
  isSlice: (type) => type === 1 || type === 5,
  opensPicture: (type, data, at) => (type <= 5 ? (data[at + 1]! & 0x80) !== 0 : type <= 9),
  isParameterSet: (type) => type === 7 || type === 8,
  isFiller: (type) => type === 9 || type === 12,
  keyOf(type, data, at, hasParameters) {
    if (type === 5) return CLOSED_KEY;
    // Macroblock 0, then the type of the slice: 7 and 2 need no other picture.
    const isIntra = data[at + 1] === 0x88 || (data[at + 1]! & 0xf0) === 0xb0;
    return hasParameters && isIntra ? OPEN_KEY : NO_KEY;
  },
};

const hevcUnits: UnitKinds = {
  typeOf: (first) => (first >> 1) & 63,
  isSlice: (type) => type < 32,
  opensPicture: (type, data, at) => (type < 32 ? (data[at + 2]! & 0x80) !== 0 : type <= 35 || type === 39),
  isParameterSet: (type) => type >= 32 && type <= 34,
  isFiller: (type) => type === 35 || type === 38,
  keyOf: (type) => (type === 21 ? OPEN_KEY : type >= 16 && type <= 20 ? CLOSED_KEY : NO_KEY),
};

/** Finds the pictures in a video stream: each ends where the next one begins, whatever packets they came in. */
export class PictureSplitter {
  readonly #handler: PictureHandler;
  readonly #kinds: UnitKinds;
  readonly #keepsBytes: boolean;
  readonly #picture = new Picture();
  #isOpen = false;
  #hasSlices = false;
  #hasParameters = false;

  constructor(codec: VideoCodec, handler: PictureHandler, keepsBytes: boolean) {
    this.#kinds = codec === "hevc" ? hevcUnits : avcUnits;
    this.#handler = handler;
    this.#keepsBytes = keepsBytes;
  }

  /** Takes what a packet of the stream holds from `from` to its end. Its time belongs to the first picture in it. */
  add(packet: ByteBuffer, from: number, decodedAt: number, offset: number, isDamaged: boolean): void {
    const kinds = this.#kinds;
    const picture = this.#picture;
    const to = packet.length;
    // A start code behind the end stops the search there, not in what an older packet has left.
    packet.reserve(START_CODE.length);
    const { data } = packet;
    START_CODE.copy(data, to);
    let time = decodedAt;
    for (let at = data.indexOf(START_CODE, from) + 3, next = 0; at < to; at = next + 3) {
      next = data.indexOf(START_CODE, at);
      let end = next;
      while (end > at && data[end - 1] === 0) end--;
      if (end === at) continue;
      const type = kinds.typeOf(data[at]!);
      const isSlice = kinds.isSlice(type);
      const opens = kinds.opensPicture(type, data, at);
      if (opens && this.#hasSlices) this.end();
      if (!this.#isOpen) {
        this.#isOpen = true;
        picture.decodedAt = time;
        picture.offset = offset;
        time = Number.NaN;
      }
      picture.isDamaged ||= isDamaged;
      if (isSlice) {
        this.#hasSlices = true;
        if (opens) picture.key = kinds.keyOf(type, data, at, this.#hasParameters);
      } else if (kinds.isParameterSet(type)) {
        this.#hasParameters = true;
        this.#handler.onParameterSet(type, data.subarray(at, end));
      }
      if (!kinds.isFiller(type)) this.#take(data, at, end);
    }
  }

  /** Hands over the last picture. */
  end(): void {
    const picture = this.#picture;
    if (this.#hasSlices) this.#handler.onPicture(picture);
    picture.bytes.length = picture.size = 0;
    picture.key = NO_KEY;
    picture.isDamaged = false;
    this.#isOpen = this.#hasSlices = this.#hasParameters = false;
  }

  #take(data: Buffer, from: number, to: number): void {
    const picture = this.#picture;
    picture.size += 4 + to - from;
    if (picture.size > MAX_PICTURE_BYTES) throw new TsRemuxUnsupported("片源坏");
    if (!this.#keepsBytes) return;
    picture.bytes.appendU32(to - from);
    picture.bytes.append(data, from, to);
  }
}
