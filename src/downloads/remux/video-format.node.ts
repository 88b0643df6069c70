/*
 * Reads the size of the picture out of the first sequence parameter set and packs the sets into
 * the configuration that an MP4 holds for the decoder. `videoFormatOf` picks the sets by codec,
 * lets the branch for AVC or HEVC parse them, then checks the size. Both branches walk the bits
 * strictly in order, so a value that nobody uses must still be read, or whatever follows it is
 * misread.
 */
import { BitReader } from "./bit-reader.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";

/** What a player must know of a video track before its first picture. */
export interface VideoFormat {
  readonly entry: "avc1" | "hvc1";
  readonly width: number;
  readonly height: number;
  /** Width and height of a pixel. */
  readonly pixelAspect: readonly [number, number];
  /** The decoder's configuration, as its box in the file holds it. */
  readonly config: Buffer;
}

/** The parameter sets of the first picture, by their NAL unit type. */
export type ParameterSets = ReadonlyMap<number, readonly Buffer[]>;

/** The pixel shapes that have a number of their own. */
const pixelAspects: readonly (readonly [number, number])[] = [
  ...([
    [1, 1],
    [1, 1],
    [12, 11],
    [10, 11],
    [16, 11],
    [40, 33],
    [24, 11],
    [20, 11],
    [32, 11],
  ] as const),
  ...([
    [80, 33],
    [18, 11],
    [15, 11],
    [64, 33],
    [160, 99],
    [4, 3],
    [3, 2],
    [2, 1],
  ] as const),
];
const profilesWithChroma = [100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135];

export function videoFormatOf(codec: "avc" | "hevc", sets: ParameterSets): VideoFormat {
  // AVC has no set of the first kind: nothing is stored under -1, so `vps` falls back to an empty
  // list.
  const [vps = [], sps = [], pps = []] = (codec === "hevc" ? [32, 33, 34] : [-1, 7, 8]).map((type) => sets.get(type));
  if (sps.length === 0 || pps.length === 0) throw new TsRemuxUnsupported("视频没有能解的关键帧");
  const format = codec === "hevc" ? hevcFormat(vps, sps, pps) : avcFormat(sps, pps);
  // A crop as large as the picture or larger gives zero or less and is refused here; the upper
  // bound is what 16 bits hold.
  const isPossible = [format.width, format.height].every((length) => length > 0 && length <= 0xffff);
  if (!isPossible) throw new TsRemuxUnsupported("视频没有能解的关键帧");
  return format;
}

function avcFormat(sps: readonly Buffer[], pps: readonly Buffer[]): VideoFormat {
  const [first] = sps as [Buffer];
  const profile = first[1] ?? 0;
  const bits = new BitReader(first.subarray(4));
  bits.number();
  let chroma = 1;
  let depth = [0, 0];
  const hasChroma = profilesWithChroma.includes(profile);
  if (hasChroma) {
    chroma = bits.number();
    if (chroma === 3) bits.flag();
    depth = [bits.number(), bits.number()];
    bits.flag();
    if (bits.flag()) skipScalingLists(bits, chroma === 3 ? 12 : 8);
  }
  bits.number();
  const pictureOrder = bits.number();
  if (pictureOrder === 0) bits.number();
  if (pictureOrder === 1) {
    bits.flag();
    bits.signedNumber();
    bits.signedNumber();
    for (let left = Math.min(bits.number(), 255); left > 0; left--) bits.signedNumber();
  }
  bits.number();
  bits.flag();
  const columns = bits.number() + 1;
  const rows = bits.number() + 1;
  // Without the flag, rows are counted for one field, so height and crop count double: 34 rows
  // with a crop of 4 give 34 * 16 * 2 - 4 * 2 = 1080.
  const fields = bits.flag() ? 1 : 2;
  if (fields === 2) bits.flag();
  bits.flag();
  const { cropX, cropY } = readCrop(bits, chroma);
  let pixelAspect = pixelAspects[0]!;
  // The second flag is there only when the first one is set, which `&&` respects. Number 14 means
  // 4:3, 255 is followed by the two sides themselves, and an unlisted number leaves the pixels
  // square.
  if (bits.flag() && bits.flag()) {
    const number = bits.take(8);
    pixelAspect = number === 255 ? [bits.take(16) || 1, bits.take(16) || 1] : (pixelAspects[number] ?? pixelAspect);
  }
  const config = [
    Buffer.from([1, ...first.subarray(1, 4), 0xff, 0xe0 | sps.length]),
    ...sps.flatMap(withLength),
    Buffer.from([pps.length]),
    ...pps.flatMap(withLength),
  ];
  if (hasChroma) config.push(Buffer.from([0xfc | chroma, 0xf8 | depth[0]!, 0xf8 | depth[1]!, 0]));
  return {
    entry: "avc1",
    width: columns * 16 - cropX,
    height: rows * 16 * fields - cropY * fields,
    pixelAspect,
    config: Buffer.concat(config),
  };
}

/**
 * The lists have no length in front, so they must be decoded to find their end. Once `next` is 0,
 * nothing more is read for that list: a first difference of -8 gives (8 - 8 + 256) % 256 = 0 and
 * ends it after one number.
 */
function skipScalingLists(bits: BitReader, count: number): void {
  for (let list = 0; list < count; list++) {
    if (!bits.flag()) continue;
    let last = 8;
    let next = 8;
    for (let i = 0; i < (list < 6 ? 16 : 64); i++) {
      if (next !== 0) next = (last + bits.signedNumber() + 256) % 256;
      if (next !== 0) last = next;
    }
  }
}

/** How many columns and rows of the coded picture aren't shown. */
function readCrop(bits: BitReader, chroma: number): { cropX: number; cropY: number } {
  if (!bits.flag()) return { cropX: 0, cropY: 0 };
  const [left, right, top, bottom] = [bits.number(), bits.number(), bits.number(), bits.number()];
  // Crops are counted in chroma samples: with 4:2:0 (1) a unit is two columns and two rows, with
  // 4:2:2 (2) two columns and one row.
  const unitX = chroma === 1 || chroma === 2 ? 2 : 1;
  const unitY = chroma === 1 ? 2 : 1;
  return { cropX: unitX * (left + right), cropY: unitY * (top + bottom) };
}

function hevcFormat(vps: readonly Buffer[], sps: readonly Buffer[], pps: readonly Buffer[]): VideoFormat {
  const bits = new BitReader(sps[0]!.subarray(2));
  bits.take(4);
  const layers = bits.take(3);
  const isNested = bits.flag();
  const profile = Buffer.from(Array.from({ length: 12 }, () => bits.take(8)));
  // The flags of all layers come before the data of the first, hence two passes. They are padded
  // to eight pairs: 2 layers take 4 bits and 12 of padding.
  const layerBits = Array.from({ length: layers }, () => (bits.flag() ? 88 : 0) + (bits.flag() ? 8 : 0));
  if (layers > 0) bits.take(2 * (8 - layers));
  for (const count of layerBits) bits.take(count);
  bits.number();
  const chroma = bits.number();
  if (chroma === 3) bits.flag();
  const width = bits.number();
  const height = bits.number();
  const { cropX, cropY } = readCrop(bits, chroma);
  const depth = [bits.number(), bits.number()] as const;
  const head = [
    1,
    ...profile,
    0xf0,
    0,
    0xfc,
    0xfc | chroma,
    0xf8 | depth[0],
    0xf8 | depth[1],
    0,
    0,
    ((layers + 1) << 3) | (Number(isNested) << 2) | 3,
    3,
  ];
  const sets = (
    [
      [32, vps],
      [33, sps],
      [34, pps],
    ] as const
  ).flatMap(([type, units]) => [Buffer.from([0x80 | type, 0, units.length]), ...units.flatMap(withLength)]);
  return {
    entry: "hvc1",
    width: width - cropX,
    height: height - cropY,
    pixelAspect: pixelAspects[0]!,
    config: Buffer.concat([Buffer.from(head), ...sets]),
  };
}

function withLength(unit: Buffer): Buffer[] {
  return [Buffer.from([unit.length >> 8, unit.length & 255]), unit];
}
