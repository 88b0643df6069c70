import { TsRemuxUnsupported } from "./ts-remux-unsupported.ts";

export type VideoCodec = "avc" | "hevc";
export type AudioCodec = "aac" | "mp3";

export interface ProgramMap {
  readonly video: { readonly codec: VideoCodec; readonly pid: number } | null;
  readonly audio: { readonly codec: AudioCodec; readonly pid: number } | null;
}

/** By the stream types of a programme map. */
const videoCodecs = new Map<number, VideoCodec>([
  [0x1b, "avc"],
  [0x24, "hevc"],
]);
const audioCodecs = new Map<number, AudioCodec>([
  [0x0f, "aac"],
  [0x03, "mp3"],
  [0x04, "mp3"],
]);
const otherVideo = [0x01, 0x02, 0x10, 0x21, 0x33, 0x42, 0xd1, 0xd2, 0xdb, 0xea];
const otherAudio = [0x11, 0x1c, 0x80, 0x81, 0x82, 0x83, 0x84, 0x85, 0x87, 0x8a, 0xc1, 0xc2, 0xcf];
/** Private data that a descriptor says to be sound. */
const PRIVATE_DATA = 0x06;
const otherAudioDescriptors = [0x6a, 0x7a, 0x7b, 0x7c];

/** Where the map of the first programme lies; null when the section names none. */
export function mapPidOf(section: Buffer): number | null {
  const end = 3 + (section.readUInt16BE(1) & 0xfff) - 4;
  for (let at = 8; at + 4 <= Math.min(end, section.length); at += 4) {
    if (section.readUInt16BE(at) !== 0) return section.readUInt16BE(at + 2) & 0x1fff;
  }
  return null;
}

/**
 * The first picture and the first sound of a programme. Fails when there is only such a picture or sound as an MP4
 * doesn't get here: leaving it out would lose it for good.
 */
export function readProgramMap(section: Buffer): ProgramMap {
  const end = section.length - 4;
  let video: ProgramMap["video"] = null;
  let audio: ProgramMap["audio"] = null;
  let hasOtherVideo = false;
  let hasOtherAudio = false;
  for (let at = 12 + (section.readUInt16BE(10) & 0xfff); at + 5 <= end; ) {
    const type = section[at]!;
    const pid = section.readUInt16BE(at + 1) & 0x1fff;
    const next = at + 5 + (section.readUInt16BE(at + 3) & 0xfff);
    const [videoCodec, audioCodec] = [videoCodecs.get(type), audioCodecs.get(type)];
    if (videoCodec) video ??= { codec: videoCodec, pid };
    else if (audioCodec) audio ??= { codec: audioCodec, pid };
    else if (type === PRIVATE_DATA) hasOtherAudio ||= describesAudio(section.subarray(at + 5, Math.min(next, end)));
    hasOtherVideo ||= otherVideo.includes(type);
    hasOtherAudio ||= otherAudio.includes(type);
    at = next;
  }
  if ((hasOtherVideo && !video) || (hasOtherAudio && !audio)) throw new TsRemuxUnsupported("没有可转的音视频");
  return { video, audio };
}

function describesAudio(descriptors: Buffer): boolean {
  for (let at = 0; at + 2 <= descriptors.length; at += 2 + descriptors[at + 1]!) {
    if (otherAudioDescriptors.includes(descriptors[at]!)) return true;
  }
  return false;
}
