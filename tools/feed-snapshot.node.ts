/**
 * Writes what follows from the cloud's content feed: the colours by which its pictures are searched, and the first page
 * that ships with the brand. To be run after a change of `cloud/feed-catalogue.ts`.
 *
 * A new title needs files of its own in `cloud/feed/`: `pictures/SCENE-tall.webp` (480 × 720), `pictures/SCENE-wide.webp`
 * (1280 × 720) and, if there is something to watch, `clips/SCENE.mp4` (12 s of 512 × 288). With `streams` it also needs
 * `streams/SCENE/master.m3u8`.
 *
 *     node_modules/.bin/node tools/feed-snapshot.node.ts
 */
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import sharp from "sharp";
import { catalogue } from "../cloud/feed-catalogue.ts";
import { FeedReplies } from "../cloud/feed-replies.ts";
import { sha256Hex } from "../src/formats/hashes.ts";
import { readServerNames } from "../src/platform/cloud-place.node.ts";

const root = path.dirname(import.meta.dirname);
const feed = path.join(root, "cloud", "feed");
const snapshot = path.join(root, "assets", "brand", "feed");

/** How many titles stand on the first page. */
const FIRST_PAGE = 18;

await writeColours();
await rm(snapshot, { recursive: true, force: true });
await writeSnapshot();

/** What the search by picture compares: 8 × 8 colours of each picture, as `parseColours` reads them. */
async function writeColours(): Promise<void> {
  const colours: Record<string, string[]> = {};
  for (const { scene } of catalogue) {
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
    const key = sha256Hex(address(`/media/feed/pictures/${name}`));
    await copyFile(path.join(feed, "pictures", name), path.join(snapshot, "images", `${key}.webp`));
  }
}
