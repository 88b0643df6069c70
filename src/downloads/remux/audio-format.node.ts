/** What a player must know of a sound track before its first frame. */
export interface AudioFormat {
  /** Of the MPEG-4 system: 0x40 for AAC, 0x6b for MP3, 0x69 for MP3 at low sample rates. */
  readonly objectType: number;
  readonly sampleRate: number;
  readonly channels: number;
  readonly frameSamples: number;
  /** The decoder's configuration; MP3 has none. */
  readonly config: Buffer;
  /** A frame in which nothing is heard. */
  readonly silence: Buffer;
}

/** How the frames of one kind of sound lie in a stream. Each has a header of at least 7 bytes. */
export interface AudioFrames {
  /** The bytes of the frame that begins at `at`, or 0 when none does. */
  lengthAt(data: Buffer, at: number): number;
  /** How many of its first bytes an MP4 leaves out. */
  headerLengthAt(data: Buffer, at: number): number;
  /** Tells frames apart that can't follow each other in one track. */
  rateAt(data: Buffer, at: number): number;
  formatAt(data: Buffer, at: number): AudioFormat;
}

const aacRates = [96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350];

export const aacFrames: AudioFrames = {
  lengthAt(data, at) {
    const [b1, b2, b3] = [data[at + 1]!, data[at + 2]!, data[at + 3]!];
    const length = ((b3 & 3) << 11) | (data[at + 4]! << 3) | (data[at + 5]! >> 5);
    const isHeader = data[at] === 0xff && (b1 & 0xf6) === 0xf0 && ((b2 >> 2) & 15) < aacRates.length;
    // Several blocks in one frame, or channels that only the frame itself tells, don't fit into an MP4 as they are.
    const isPlain = (data[at + 6]! & 3) === 0 && aacChannelsAt(data, at) > 0;
    return isHeader && isPlain && length > this.headerLengthAt(data, at) ? length : 0;
  },
  headerLengthAt: (data, at) => (data[at + 1]! & 1 ? 7 : 9),
  rateAt: (data, at) => (data[at + 2]! >> 2) & 15,
  formatAt(data, at) {
    const rate = this.rateAt(data, at);
    const channels = aacChannelsAt(data, at);
    const profile = (data[at + 2]! >> 6) + 1;
    return {
      objectType: 0x40,
      sampleRate: aacRates[rate]!,
      channels: channels === 7 ? 8 : channels,
      frameSamples: 1024,
      config: Buffer.from([(profile << 3) | (rate >> 1), ((rate & 1) << 7) | (channels << 3)]),
      silence: silentAacFrame(channels),
    };
  },
};

function aacChannelsAt(data: Buffer, at: number): number {
  return ((data[at + 2]! & 1) << 2) | (data[at + 3]! >> 6);
}

/** Its elements are those that the number of channels demands, and no band of any carries anything. */
function silentAacFrame(channels: number): Buffer {
  const single = (tag: number) => `000${tag.toString(2).padStart(4, "0")}${"0".repeat(22)}`;
  const pair = (tag: number) => `001${tag.toString(2).padStart(4, "0")}1${"0".repeat(35)}`;
  const low = `0110000${"0".repeat(22)}`;
  const elements = [
    [],
    [single(0)],
    [pair(0)],
    [single(0), pair(0)],
    [single(0), pair(0), single(1)],
    [single(0), pair(0), pair(1)],
    [single(0), pair(0), pair(1), low],
    [single(0), pair(0), pair(1), pair(2), low],
  ][channels]!;
  const bits = `${elements.join("")}111`;
  return Buffer.from(bits.match(/.{1,8}/g)!.map((byte) => Number.parseInt(byte.padEnd(8, "0"), 2)));
}

const mp3Rates = [44100, 48000, 32000];
/** In thousands of bits a second, for the full sample rates and for the halved ones. */
const mp3Bitrates = [
  [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
];

export const mp3Frames: AudioFrames = {
  lengthAt(data, at) {
    const [b1, b2] = [data[at + 1]!, data[at + 2]!];
    const version = (b1 >> 3) & 3;
    const isHeader = data[at] === 0xff && (b1 & 0xe6) === 0xe2 && version !== 1 && ((b2 >> 2) & 3) < 3;
    const bitrate = mp3Bitrates[version === 3 ? 0 : 1]![b2 >> 4];
    if (!isHeader || !bitrate) return 0;
    const size = ((version === 3 ? 144 : 72) * bitrate * 1000) / mp3RateAt(data, at);
    return Math.floor(size) + ((b2 >> 1) & 1);
  },
  headerLengthAt: () => 0,
  rateAt: mp3RateAt,
  formatAt(data, at) {
    const isFullRate = ((data[at + 1]! >> 3) & 3) === 3;
    const silence = Buffer.alloc(this.lengthAt(data, at));
    data.copy(silence, 0, at, at + 4);
    // The silent frame has no checksum.
    silence[1]! |= 1;
    return {
      objectType: isFullRate ? 0x6b : 0x69,
      sampleRate: mp3RateAt(data, at),
      channels: data[at + 3]! >> 6 === 3 ? 1 : 2,
      frameSamples: isFullRate ? 1152 : 576,
      config: Buffer.alloc(0),
      silence,
    };
  },
};

function mp3RateAt(data: Buffer, at: number): number {
  const version = (data[at + 1]! >> 3) & 3;
  return mp3Rates[(data[at + 2]! >> 2) & 3]! >> (version === 3 ? 0 : version === 2 ? 1 : 2);
}
