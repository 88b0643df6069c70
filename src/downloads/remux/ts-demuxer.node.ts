import { type AudioFrames, aacFrames, mp3Frames } from "./audio-format.node.ts";
import { ByteBuffer } from "./byte-buffer.node.ts";
import { MAX_PICTURE_BYTES, type PictureHandler, PictureSplitter } from "./picture-splitter.node.ts";
import { type AudioCodec, mapPidOf, readProgramMap, type VideoCodec } from "./program-map.node.ts";
import { timeBetween } from "./track-times.ts";
import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";

const PACKET = 188;
const SYNC = 0x47;

export interface SampleHandler extends PictureHandler {
  /**
   * A frame of sound, from its header on; `shownAt` is NaN unless the stream tells the time of this very frame. The
   * data are on loan.
   */
  onFrame(frames: AudioFrames, data: Buffer, at: number, length: number, shownAt: number): void;
  /** What comes next doesn't continue what came before. */
  onPartEnd(): void;
}

/** The packets of one track. */
class Stream<C extends VideoCodec | AudioCodec> {
  readonly codec: C;
  pid: number;
  /** The packet of the stream (PES) that is being gathered from those of the transport. */
  readonly packet = new ByteBuffer(1 << 18);
  /** The last packet's number, of 16; -1 before the first one. */
  counter = -1;
  /** How many packets had the number that was due, and how many another one. */
  due = 0;
  jumps = 0;

  constructor(codec: C, pid: number) {
    this.codec = codec;
    this.pid = pid;
  }
}

/**
 * Takes an MPEG transport stream apart into pictures and frames of sound, those of its first programme.
 *
 * The same bytes always give the same samples: a file is read twice, first to learn all sizes and times, then to copy
 * the samples (`keepsBytes`).
 */
export class TsDemuxer {
  readonly #handler: SampleHandler;
  readonly #keepsBytes: boolean;
  #video: Stream<VideoCodec> | null = null;
  #audio: Stream<AudioCodec> | null = null;
  #pictures: PictureSplitter | null = null;
  /** Sound whose frame hasn't ended yet. */
  readonly #sound = new ByteBuffer(1 << 16);
  #scrambled = 0;
  #soundBytes = 0;
  #noiseBytes = 0;
  #mapPid = -1;
  readonly #map = new ByteBuffer(1 << 12);
  /** Whether the tables have just come with which every segment begins. */
  #isJoint = false;
  /** Whether something is missing in the video packet that is being gathered. */
  #isDamaged = false;

  constructor(handler: SampleHandler, options: { keepsBytes: boolean }) {
    this.#handler = handler;
    this.#keepsBytes = options.keepsBytes;
  }

  /** Null while there are no pictures, whatever the stream announces. */
  get videoCodec(): VideoCodec | null {
    return this.#video && this.#video.counter >= 0 ? this.#video.codec : null;
  }

  get audioCodec(): AudioCodec | null {
    return this.#audio && this.#audio.counter >= 0 ? this.#audio.codec : null;
  }

  /** Answers how many bytes it has taken: the few others must come again, in front of the next ones. */
  feed(chunk: Buffer): number {
    let at = 0;
    for (;;) {
      if (at < chunk.length && !isPacketAt(chunk, at)) at = nextPacket(chunk, at);
      if (at + PACKET > chunk.length) return at;
      this.#readPacket(chunk, at);
      at += PACKET;
    }
  }

  /** Tells that the next packets don't continue the last ones. */
  endPart(): void {
    this.#handOver();
    this.#handler.onPartEnd();
  }

  end(): void {
    this.#handOver();
    // Another kind of sound has frames only by chance.
    if (this.#noiseBytes > this.#soundBytes) throw new TsRemuxUnsupported("音频里找不到帧");
  }

  /** Hands over what only the next packets would have ended. */
  #handOver(): void {
    for (const stream of [this.#video, this.#audio]) if (stream) this.#endPacket(stream);
    this.#pictures?.end();
  }

  #readPacket(data: Buffer, at: number): void {
    const flags = data[at + 1]!;
    const pid = ((flags & 0x1f) << 8) | data[at + 2]!;
    const stream = pid === this.#video?.pid ? this.#video : pid === this.#audio?.pid ? this.#audio : null;
    if (!stream && pid !== 0 && pid !== this.#mapPid) return;
    const control = data[at + 3]!;
    const isBroken = (flags & 0x80) !== 0;
    const isScrambled = (control & 0xc0) !== 0;
    // A single scrambled packet is only damaged.
    if (stream && isScrambled && ++this.#scrambled > 100) throw new TsRemuxUnsupported("没有可转的音视频");
    const hasPayload = (control & 0x10) !== 0;
    const from = at + 4 + (control & 0x20 ? 1 + data[at + 4]! : 0);
    const to = at + PACKET;
    if (isBroken || isScrambled || !hasPayload || from >= to) return;
    const isStart = (flags & 0x40) !== 0;
    if (stream) this.#gather(stream, data, from, to, control & 15, isStart);
    else if (pid === 0) this.#readPrograms(data, from, to, isStart);
    else this.#gatherMap(data, from, to, isStart);
  }

  #gather(
    stream: Stream<VideoCodec | AudioCodec>,
    data: Buffer,
    payload: number,
    to: number,
    counter: number,
    isStart: boolean,
  ): void {
    const { packet } = stream;
    let from = payload;
    // A packet may be sent twice. The counter alone doesn't tell: where two segments meet, it can repeat by chance.
    const before = packet.length - (to - from);
    const isRepeated = counter === stream.counter && before >= 0;
    if (isRepeated && data.compare(packet.data, before, packet.length, from, to) === 0) return;
    if (stream === this.#video) this.#watchForLoss(stream, counter, isStart);
    stream.counter = counter;
    if (isStart) {
      const isTimeless = from + 9 < to && (data[from + 7]! & 0x80) === 0;
      if (stream === this.#video && packet.length > 9 && isTimeless) {
        // What has no time goes on with the picture before, perhaps in the middle of a slice.
        from = Math.min(to, from + 9 + data[from + 8]!);
        packet.data.writeUInt16BE(0, 4);
      } else this.#endPacket(stream);
    } else if (packet.length === 0) return;
    packet.append(data, from, to);
    if (packet.length > MAX_PICTURE_BYTES) throw new TsRemuxUnsupported("片源坏");
  }

  #watchForLoss(stream: Stream<VideoCodec | AudioCodec>, counter: number, isStart: boolean): void {
    if (counter === ((stream.counter + 1) & 15)) stream.due++;
    else {
      stream.jumps++;
      // Segments are counted on their own, and some muxers begin anew with each picture.
      const countsWell = stream.due > 1000 * stream.jumps;
      if (!this.#isJoint && (!isStart || countsWell)) this.#isDamaged = true;
    }
    this.#isJoint = false;
  }

  #readPrograms(data: Buffer, payload: number, to: number, isStart: boolean): void {
    if (!isStart) return;
    this.#isJoint = true;
    const section = data.subarray(payload + 1 + data[payload]!, to);
    if (section.length >= 12 && section[0] === 0) this.#mapPid = mapPidOf(section) ?? this.#mapPid;
  }

  #gatherMap(data: Buffer, payload: number, to: number, isStart: boolean): void {
    const map = this.#map;
    const from = isStart ? payload + 1 + data[payload]! : payload;
    if (isStart) map.length = 0;
    else if (map.length === 0) return;
    if (from >= to) return;
    map.append(data, from, to);
    const length = map.length < 3 ? 3 : 3 + (map.data.readUInt16BE(1) & 0xfff);
    if (map.length < length) return;
    const section = map.data.subarray(0, length);
    map.length = 0;
    if (section[0] !== 2 || length < 16) return;
    const { video, audio } = readProgramMap(section);
    if (video) {
      this.#video = this.#follow(this.#video, video);
      this.#pictures ??= new PictureSplitter(video.codec, this.#handler, this.#keepsBytes);
    }
    if (audio) this.#audio = this.#follow(this.#audio, audio);
  }

  /** A part of another origin, such as an advertisement, may have other numbers for the same tracks. */
  #follow<C extends VideoCodec | AudioCodec>(stream: Stream<C> | null, { codec, pid }: { codec: C; pid: number }) {
    if (!stream) return new Stream(codec, pid);
    if (stream.codec !== codec) throw new TsRemuxUnsupported("没有可转的音视频");
    if (stream.pid !== pid) {
      this.#endPacket(stream);
      stream.pid = pid;
      stream.counter = -1;
    }
    return stream;
  }

  #endPacket(stream: Stream<VideoCodec | AudioCodec>): void {
    const { packet } = stream;
    const { data, length } = packet;
    if (length >= 9 && START_CODE.compare(data, 0, 3) === 0) {
      const from = 9 + data[8]!;
      const announced = data.readUInt16BE(4);
      if (announced > 0) packet.length = Math.min(length, 6 + announced);
      if (from < packet.length) this.#readStream(stream, from);
    }
    packet.length = 0;
  }

  #readStream(stream: Stream<VideoCodec | AudioCodec>, from: number): void {
    const { packet } = stream;
    const times = packet.data[7]! >> 6;
    const shownAt = times >= 2 ? readTime(packet.data, 9) : Number.NaN;
    if (stream === this.#video) {
      const decodedAt = times === 3 ? readTime(packet.data, 14) : shownAt;
      const offset = Number.isNaN(shownAt) ? 0 : timeBetween(decodedAt, shownAt);
      this.#pictures!.add(packet, from, decodedAt, offset, this.#isDamaged);
      this.#isDamaged = false;
    } else this.#readSound(stream.codec === "mp3" ? mp3Frames : aacFrames, packet, from, shownAt);
  }

  #readSound(frames: AudioFrames, packet: ByteBuffer, from: number, packetTime: number): void {
    const sound = this.#sound;
    const fresh = sound.length;
    sound.append(packet.data, from, packet.length);
    const { data, length: end } = sound;
    let shownAt = packetTime;
    let at = 0;
    while (at + SOUND_HEADER <= end) {
      const length = frames.lengthAt(data, at);
      const next = at + length;
      const isFollowed = next + 2 > end || (data[next] === 0xff && (data[next + 1]! & 0xe0) === 0xe0);
      if (length === 0 || !isFollowed) {
        at++;
        this.#noiseBytes++;
      } else if (next > end) break;
      else {
        // The time of a packet is that of the first frame that begins in it.
        const isTimed = at >= fresh;
        this.#handler.onFrame(frames, data, at, length, isTimed ? shownAt : Number.NaN);
        if (isTimed) shownAt = Number.NaN;
        this.#soundBytes += length;
        at = next;
      }
    }
    sound.dropFirst(at);
  }
}

const START_CODE = Buffer.from([0, 0, 1]);
const SOUND_HEADER = 7;

/** What follows the last packet before some noise is no packet. But the noise itself may look like one. */
function isPacketAt(chunk: Buffer, at: number): boolean {
  if (chunk[at] !== SYNC) return false;
  const next = at + PACKET;
  return next >= chunk.length || chunk[next] === SYNC || nextPacket(chunk, at + 1) >= next;
}

/** The next place where packets follow each other. */
function nextPacket(chunk: Buffer, start: number): number {
  const isSync = (at: number) => at >= chunk.length || chunk[at] === SYNC;
  for (let at = chunk.indexOf(SYNC, start); at >= 0; at = chunk.indexOf(SYNC, at + 1)) {
    if (isSync(at + PACKET) && isSync(at + 2 * PACKET)) return at;
  }
  return chunk.length;
}

/** The times of a stream have 33 bits, more than a shift could take. */
function readTime(data: Buffer, at: number): number {
  const low = (data[at + 1]! << 22) | ((data[at + 2]! >> 1) << 15) | (data[at + 3]! << 7) | (data[at + 4]! >> 1);
  return ((data[at]! >> 1) & 7) * 2 ** 30 + low;
}
