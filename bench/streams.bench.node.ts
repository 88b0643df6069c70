/** Streams beside ffmpeg: loading an encrypted one from far away, and making an MP4 of a long one. */
import { execFile, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { remuxTsToMp4 } from "../src/downloads/remux/remux-ts-to-mp4.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";
import { OwnDownloads } from "./own-downloads.node.ts";

const REMUXED_BYTES = 600_000_000;
const ROUNDS = 5;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "stream-server.node.ts"), [folder]);
  const downloads = await OwnDownloads.open(folder);
  try {
    // The server sends its message only after ffmpeg has written the whole film, so from here on
    // the playlist and its pieces can also be read straight from the shared folder.
    const [url] = (await once(server, "message")) as [string];
    const copy = (input: string) =>
      ffmpeg("-i", input, "-c", "copy", "-movflags", "faststart", path.join(folder, "copy.mp4"));
    const long = path.join(folder, "long.ts");
    // The playlist's key lies in a file named "key", without an extension, which ffmpeg's HLS
    // reader may refuse among local files unless all extensions are allowed.
    await ffmpeg(
      "-allowed_extensions",
      "ALL",
      "-i",
      path.join(folder, "film.m3u8"),
      "-c",
      "copy",
      path.join(folder, "film.ts"),
    );
    const { size } = await stat(path.join(folder, "film.ts"));
    // The option counts repeats after the first pass, so the result ends up just above the target:
    // a film of 70 MB gives floor(600 / 70) = 8 repeats, 9 passes and 630 MB.
    const loops = ["-stream_loop", String(Math.floor(REMUXED_BYTES / size))];
    await ffmpeg(...loops, "-i", path.join(folder, "film.ts"), "-c", "copy", long);
    let memory: number[] = [];
    const remux = () => {
      // Each run starts a list of its own, so after the comparison it holds the samples of the
      // last run only.
      memory = [];
      return remuxTsToMp4(long, path.join(folder, "own.mp4"), () => memory.push(process.memoryUsage.rss()));
    };
    // The entries are evaluated from top to bottom, and the last one reads what the remux runs of
    // the second have left in `memory`. Moved further up it would find an empty list, and the
    // quotient would be NaN, which meets no goal.
    return [
      {
        what: "loading an encrypted stream, beside ffmpeg",
        value: await compare(
          () => copy(url),
          () => downloads.download(url, "hls"),
        ),
        unit: "×",
        goal: { atLeast: 1 },
      },
      {
        what: "making an MP4 of 600 MB, beside ffmpeg",
        value: await compare(() => copy(long), remux),
        unit: "×",
        goal: { atLeast: 0.7 },
      },
      {
        what: "its memory in the second half, beside the first",
        value: Math.max(...memory.slice(memory.length / 2)) / Math.max(...memory.slice(0, memory.length / 2)),
        unit: "×",
        goal: { atMost: 1.1 },
      },
    ];
  } finally {
    await downloads.close();
    // Closing the channel is enough to end the server, which exits on "disconnect".
    server.disconnect();
    await rm(folder, { recursive: true, force: true });
  }
}

async function ffmpeg(...options: string[]): Promise<void> {
  // Each round writes the same output again, which needs -y. An exit code other than 0 rejects and
  // so fails the bench.
  await promisify(execFile)("ffmpeg", ["-v", "error", "-y", ...options]);
}

/** How many times as fast the second way is. */
async function compare(peer: () => Promise<unknown>, own: () => Promise<unknown>): Promise<number> {
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const times = { peer: 0, own: 0 };
    // Both store their time by name, so the order in which they run can't mix them up. The array
    // is new in each round, so reversing it in place doesn't carry over to the next.
    const ways = [async () => (times.peer = await timed(peer)), async () => (times.own = await timed(own))];
    // Each is as often the one that finds the disk busy with the other's file.
    for (const way of round % 2 === 0 ? ways : ways.reverse()) await way();
    if (process.env.BENCH_DETAILS) console.log(`    ffmpeg ${times.peer.toFixed(0)}, app ${times.own.toFixed(0)} ms`);
    // Above 1 the app was faster: 3000 ms for ffmpeg and 2000 ms for the app make 1.5.
    ratios.push(times.peer / times.own);
  }
  return percentile(ratios, 0.5);
}
