/**
 * Draws the pictures of the cloud's content feed, makes its clips, and writes the first page of it that ships with the
 * brand. Needs ffmpeg.
 *
 *     node_modules/.bin/node tools/catalogue-art.node.ts [SCENE …]
 *
 * With names of scenes it draws only those, and leaves the others as they are.
 */
import { execFile } from "node:child_process";
import { copyFile, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import sharp from "sharp";
import { type CatalogueTitle, catalogue } from "../cloud/feed-catalogue.ts";
import { banner, FeedReplies, poster } from "../cloud/feed-replies.ts";
import { sha256Hex } from "../src/formats/hashes.ts";
import { readServerNames } from "../src/platform/cloud-place.node.ts";
import { drawScene, type SceneName } from "./catalogue/scenes.ts";
import { tune } from "./catalogue/tune.ts";

/**
 * The arguments go to the program as a list with no shell in between, so paths need no quoting.
 * The promise rejects when the program ends with an error, and that stops the whole run.
 */
const run = promisify(execFile);
const root = path.dirname(import.meta.dirname);
const feed = path.join(root, "cloud", "feed");
const snapshot = path.join(root, "assets", "brand", "feed");
const work = await mkdtemp(path.join(os.tmpdir(), "catalogue-"));

const CLIP_SECONDS = 12;
/** Long enough that somebody can stop in the middle and go on later. */
const STREAM_SECONDS = 90;
const FRAMES_A_SECOND = 12;
/** How many titles stand on the first page. */
const FIRST_PAGE = 18;

/**
 * The constants have to stand above this point: from here on the module does its work at once,
 * while the functions further down are hoisted and can already be called.
 */
const wanted = process.argv.slice(2);
// With names given, only the snapshot is emptied, since it is built anew in any case. The feed has
// to stay then, because the colours and the snapshot also read pictures that this run does not
// draw.
for (const folder of wanted.length > 0 ? [snapshot] : [feed, snapshot]) {
  await rm(folder, { recursive: true, force: true });
}
for (const folder of ["pictures", "clips", "streams"]) await mkdir(path.join(feed, folder), { recursive: true });
for (const title of catalogue.filter(({ scene }) => wanted.length === 0 || wanted.includes(scene))) {
  await drawPictures(title.scene as SceneName);
  if (!title.article) await makeClip(title);
}
// Comes after the drawing, since it reads the finished pictures of the whole catalogue, not only
// of the scenes wanted.
await writeColours();
await writeSnapshot();
await rm(work, { recursive: true });

async function drawPictures(scene: SceneName): Promise<void> {
  // `subject` is where the scene puts its main thing: 300 of 600 is the middle of the tall
  // picture, 1060 of 1600 about two thirds across the wide one.
  const draw = (width: number, subject: number, size: { width: number; height: number }) =>
    sharp(Buffer.from(drawScene(scene, width, subject))).resize(size.width, size.height);
  const file = (form: string) => path.join(feed, "pictures", `${scene}-${form}.webp`);
  await draw(600, 300, poster).webp({ quality: 80, effort: 6 }).toFile(file("tall"));
  await draw(1600, 1060, banner).webp({ quality: 80, effort: 6 }).toFile(file("wide"));
  // The clips are made from this larger picture, so that the camera still has pixels to show when
  // it is near.
  await draw(1600, 1060, { width: 2560, height: 1440 })
    .png()
    .toFile(path.join(work, `${scene}.png`));
}

/** What the search by picture compares: 8 × 8 colours of each picture, as `parseColours` reads them. */
async function writeColours(): Promise<void> {
  const colours: Record<string, string[]> = {};
  for (const { scene } of catalogue) {
    // Without alpha there are three bytes a pixel, so 8 × 8 pixels give 192 bytes or 384 hex
    // digits. "fill" squeezes the whole picture into the square instead of cropping it.
    const read = (form: string) =>
      sharp(path.join(feed, "pictures", `${scene}-${form}.webp`))
        .removeAlpha()
        .resize(8, 8, { fit: "fill" })
        .raw()
        .toBuffer();
    colours[scene] = [(await read("tall")).toString("hex"), (await read("wide")).toString("hex")];
  }
  await writeFile(path.join(feed, "colours.json"), `${JSON.stringify(colours, null, 2)}\n`);
}

/** The camera comes slowly nearer, to a tune of the title's own. */
async function makeClip({ scene, streams }: CatalogueTitle): Promise<void> {
  const sound = path.join(work, `${scene}.wav`);
  const encode = async (seconds: number, width: number, height: number, file: string, options: readonly string[]) => {
    // Written again for each encoding, since the clip and the stream differ in length and share
    // one file name.
    await writeFile(sound, tune(scene, seconds));
    const frames = seconds * FRAMES_A_SECOND;
    // The zoom grows evenly with the frame number `on`: 12 seconds make 144 frames of 0.16 / 144
    // each, so it ends near 1.16. The 0.66 steers towards the subject at 1060 of 1600.
    const camera = `zoompan=z='1+${0.16 / frames}*on':x='(iw-iw/zoom)*0.66':y='(ih-ih/zoom)*0.5'`;
    const filter = `${camera}:d=${frames}:s=${width}x${height}:fps=${FRAMES_A_SECOND}`;
    const video = ["-c:v", "libx264", "-preset", "veryslow", "-crf", "35", "-pix_fmt", "yuv420p"];
    const audio = ["-c:a", "aac", "-b:a", "24k", "-ac", "1"];
    const input = ["-y", "-loglevel", "error", "-i", path.join(work, `${scene}.png`), "-i", sound];
    await run("ffmpeg", [...input, "-vf", filter, "-t", String(seconds), ...video, ...audio, ...options, file]);
  };
  await encode(CLIP_SECONDS, 512, 288, path.join(feed, "clips", `${scene}.mp4`), ["-movflags", "+faststart"]);
  if (!streams) return;
  const folder = path.join(feed, "streams", scene);
  await mkdir(folder);
  const lines = ["#EXTM3U"];
  for (const [name, width, height, bandwidth] of [
    ["low", 320, 180, 60_000],
    ["high", 640, 360, 140_000],
  ] as const) {
    const pieces = ["-hls_time", "10", "-hls_playlist_type", "vod", "-hls_segment_filename"];
    // A piece can only begin at a key frame, so one is forced every 10 seconds to match
    // `-hls_time`; 90 seconds give nine pieces.
    const keys = ["-force_key_frames", "expr:gte(t,n_forced*10)"];
    await encode(STREAM_SECONDS, width, height, path.join(folder, `${name}.m3u8`), [
      ...keys,
      ...pieces,
      path.join(folder, `${name}%d.mpegts`),
    ]);
    lines.push(`#EXT-X-STREAM-INF:BANDWIDTH=${bandwidth},RESOLUTION=${width}x${height}`, `${name}.m3u8`);
  }
  await writeFile(path.join(folder, "master.m3u8"), `${lines.join("\n")}\n`);
}

/** The first page in both languages, in the form in which the app keeps it, with the pictures that it shows. */
async function writeSnapshot(): Promise<void> {
  await mkdir(path.join(snapshot, "images"), { recursive: true });
  const address = (file: string) => `https://${readServerNames().media}${file}`;
  const document: Record<string, object> = {};
  for (const [tag, language] of [
    ["zh-CN", "zh"],
    ["en", "en"],
  ] as const) {
    const replies = new FeedReplies(language, address);
    const channels = replies.channels().map((channel) => ({ ...channel, filters: [] }));
    const { items, next_cursor } = replies.page("picks", null, FIRST_PAGE) as Record<string, unknown>;
    document[tag] = { saved_at: "2027-01-01T00:00:00.000", channels, channel: "picks", items, next_cursor };
  }
  await writeFile(path.join(snapshot, "snapshot.json"), `${JSON.stringify(document)}\n`);
  for (const { kind, scene } of catalogue.slice(0, FIRST_PAGE)) {
    const name = `${scene}-${kind === "short" || kind === "video" ? "wide" : "tall"}.webp`;
    // The copy is named after the hash of the picture's full address, so the address has to be
    // formed by the same function as those in the document.
    const key = sha256Hex(address(`/media/feed/pictures/${name}`));
    await copyFile(path.join(feed, "pictures", name), path.join(snapshot, "images", `${key}.webp`));
  }
}
