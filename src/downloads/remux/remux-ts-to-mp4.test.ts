/*
 * Remuxes small streams that ffmpeg makes in a temporary folder, then decodes the resulting MP4s
 * with ffmpeg to judge them by what is shown and heard. Intact streams must match ffmpeg's own
 * copy, broken or joined ones must keep a known number of frames and even times, and refused ones
 * must leave no target. One stream, `usual.ts`, is made before the tests and is the raw material
 * for the broken and joined cases, so it is only read.
 */
import assert from "node:assert/strict";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { after, before, test } from "node:test";
import { remuxTsToMp4 } from "./remux-ts-to-mp4.node.ts";
import { ffmpeg, playToEnd, testPictures, testTone, usualCodecs } from "./test-streams.node.ts";

const folder = mkdtempSync(path.join(tmpdir(), "nimbrel-remux-"));
const place = (name: string) => path.join(folder, name);
/**
 * Both test sources run without end; this limit on the output is what lets ffmpeg finish.
 */
const length = ["-t", "4"];
after(() => rmSync(folder, { recursive: true, force: true }));
before(() => ffmpeg(...testPictures, ...testTone, ...length, ...usualCodecs, place("usual.ts")));

/**
 * The options follow `usualCodecs`, so a codec named here replaces the usual one. Stream times
 * have 33 bits at 90,000 ticks a second and begin again after about 95,443.7 seconds: an offset of
 * 95,440 puts that moment inside the four seconds.
 */
const streams: [what: string, options: string[]][] = [
  ["H.264 with AAC", []],
  ["HEVC with MP3", ["-c:v", "libx265", "-x265-params", "log-level=none", "-c:a", "libmp3lame"]],
  ["several slices and pixels that aren't square", ["-x264-params", "slices=4", "-vf", "setsar=4/3"]],
  ["times that begin again", ["-output_ts_offset", "95440", "-muxdelay", "0"]],
  ["sound alone", ["-vn"]],
  ["pictures alone", ["-an"]],
];
for (const [index, [what, options]] of streams.entries()) {
  test(`${what}: an MP4 shows the same at the same times as ffmpeg's copy`, async () => {
    const [stream, own, copy] = [place(`${index}.ts`), place(`${index}.mp4`), place(`${index}-copy.mp4`)];
    await ffmpeg(...testPictures, ...testTone, ...length, ...usualCodecs, ...options, stream);
    await ffmpeg("-i", stream, "-c", "copy", copy);
    assert.deepEqual(await remuxTsToMp4(stream, own), { hasVideo: !options.includes("-vn") });
    // Complaints about ffmpeg's copy don't count, but our own file must cause none.
    assert.deepEqual(await playToEnd(own), { ...(await playToEnd(copy)), complaints: "" });
  });
}

const PACKET = 188;
const PICTURES = 0x100;
const SOUND = 0x101;

/** The usual stream with other packets in the place of some; `count` is that of its track so far. */
function change(edit: (packet: Buffer, pid: number, count: number) => Buffer[]): Buffer {
  // Edits run inside the tests, as the file isn't there while the cases are being listed.
  const bytes = readFileSync(place("usual.ts"));
  const counts = new Map<number, number>();
  const packets: Buffer[] = [];
  for (let at = 0; at < bytes.length; at += PACKET) {
    const packet = bytes.subarray(at, at + PACKET);
    const pid = packet.readUInt16BE(1) & 0x1fff;
    const count = (counts.get(pid) ?? -1) + 1;
    counts.set(pid, count);
    // An empty list drops the packet, a longer one repeats it or puts bytes around it.
    packets.push(...edit(packet, pid, count));
  }
  return Buffer.concat(packets);
}

const same = (packet: Buffer) => [packet];
/** Of the usual stream. With a damaged picture go those up to the next key picture. */
const [allPictures, allSound] = [120, 189];
/**
 * Four seconds at 30 pictures make 120; 192,000 samples of sound and the encoder's 1,024 of
 * lead-in fill 189 frames of 1,024. The hole takes 49 sound packets, yet the count stays, since
 * silent frames fill the gap. "GIF89a" starts with G, 0x47, the very byte that starts a packet.
 */
const troubles: [what: string, make: () => Buffer, pictures: number, sound: number][] = [
  [
    "a missing packet",
    () => change((packet, pid, count) => (pid === PICTURES && count === 60 ? [] : [packet])),
    ...([allPictures - 17, allSound] as const),
  ],
  [
    "packets that come twice, and noise",
    () => change((packet, _, count) => (count % 7 === 0 ? [packet, packet, Buffer.alloc(count % 3, 1)] : [packet])),
    ...([allPictures, allSound] as const),
  ],
  [
    "segments that begin like pictures",
    () => change((packet, pid) => (pid === 0 ? [Buffer.from("GIF89a with a picture of one pixel"), packet] : [packet])),
    ...([allPictures, allSound] as const),
  ],
  [
    "a hole in the sound",
    () => change((packet, pid, count) => (pid === SOUND && count > 50 && count < 100 ? [] : [packet])),
    ...([allPictures, allSound] as const),
  ],
  ["times that jump back", () => Buffer.concat([change(same), change(same)]), 2 * allPictures, 2 * allSound],
];
for (const [index, [what, make, pictures, sound]] of troubles.entries()) {
  test(`a stream with ${what} plays without a complaint, its sound in time`, async () => {
    const [stream, own] = [place(`trouble-${index}.ts`), place(`trouble-${index}.mp4`)];
    writeFileSync(stream, make());
    await remuxTsToMp4(stream, own);
    const played = await playToEnd(own);
    assert.equal(played.complaints, "");
    assert.deepEqual([played.pictures.length, played.sound.length], [pictures, sound]);
    // Each entry is a time, a space and a hash; parsing stops at the space.
    const ends = [played.pictures, played.sound].map((frames) => Number.parseInt(frames.at(-1)!, 10));
    assert.ok(Math.abs(ends[0]! - ends[1]!) < 50, `the last ones at ${ends.join(" and ")} ms`);
  });
}

test("what begins at a joint follows at once, though its times are ahead", async () => {
  const [later, stream, own] = [place("later.ts"), place("joined.ts"), place("joined.mp4")];
  const offset = ["-output_ts_offset", "9"];
  await ffmpeg(...testPictures, ...testTone, ...length, ...usualCodecs, ...offset, later);
  const film = readFileSync(place("usual.ts"));
  writeFileSync(stream, Buffer.concat([film, readFileSync(later)]));
  // The second half starts some five seconds after the first ends. Without the joint, a step below
  // ten seconds would count as a gap in the same part and stay.
  await remuxTsToMp4(stream, own, () => {}, [film.length]);
  const { complaints, pictures, sound } = await playToEnd(own);
  assert.equal(complaints, "");
  assert.equal(pictures.length, 2 * allPictures);
  for (const frames of [pictures, sound]) {
    const times = frames.map((frame) => Number.parseInt(frame, 10));
    const widest = Math.max(...times.slice(1).map((time, i) => time - times[i]!));
    assert.ok(widest < 100, `nothing for ${widest} ms`);
  }
});

const refused: [what: string, make: (stream: string) => Promise<void> | void][] = [
  ["Dolby sound", (stream) => ffmpeg(...testPictures, ...testTone, "-t", "1", ...usualCodecs, "-c:a", "ac3", stream)],
  ["MP2 sound", (stream) => ffmpeg(...testPictures, ...testTone, "-t", "1", ...usualCodecs, "-c:a", "mp2", stream)],
  [
    "no key picture",
    (stream) => {
      // The opening tables still announce the tracks, but the last twenty packets hold only the
      // tail of a group of pictures.
      const bytes = readFileSync(place("usual.ts"));
      writeFileSync(stream, Buffer.concat([bytes.subarray(0, 3 * PACKET), bytes.subarray(-20 * PACKET)]));
    },
  ],
  ["nothing but noise", (stream) => writeFileSync(stream, Buffer.alloc(100_000, "G noise"))],
];
for (const [index, [what, make]] of refused.entries()) {
  test(`a stream with ${what} stays as it is`, async () => {
    const [stream, own] = [place(`refused-${index}.ts`), place(`refused-${index}.mp4`)];
    await make(stream);
    // The target must be missing whether the refusal comes before it is opened or after.
    await assert.rejects(remuxTsToMp4(stream, own), { name: "TsRemuxUnsupported" });
    assert.equal(existsSync(own), false);
  });
}
