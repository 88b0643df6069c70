/** A worker downloads a large file from this machine to the disk, beside `curl`. */
import { execFile, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import type { DownloadCalls } from "./download.worker.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

/**
 * Joined to the server's address, the size becomes the name of the file, and the server reads it
 * as a number of bytes.
 */
const SIZE = 1024 ** 3;
/**
 * Even, so that each way goes first in four rounds.
 */
const ROUNDS = 8;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [{ plain, secure, certificate }] = (await once(server, "message")) as [FileServer];
  const workers = new NodeBackgroundWorkers(
    { download: new URL("./download.worker.ts", import.meta.url) },
    { http: { certificateAuthorities: [certificate] } },
  );
  try {
    // curl takes the authority from a file, the worker from the options above. Without it the
    // encrypted download would fail in both.
    await writeFile(path.join(folder, "certificate"), certificate);
    const worker = await workers.start("download");
    const { download } = remoteService<DownloadCalls>(worker.messenger, "downloads");
    return [
      await compareWithCurl("speed beside curl", plain + SIZE, folder, download),
      await compareWithCurl("speed beside curl, encrypted", secure + SIZE, folder, download),
    ];
  } finally {
    // The worker may still have a file open in the folder, so it ends before the folder goes.
    await workers.stopAll();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

async function compareWithCurl(
  what: string,
  url: string,
  folder: string,
  download: DownloadCalls["download"],
): Promise<Measure> {
  const file = path.join(folder, "file");
  const curlArguments = ["--silent", "--fail", "--cacert", path.join(folder, "certificate"), "--output", file, url];
  const times = { app: 0, curl: 0 };
  const ways = [
    async () => {
      times.app = await timed(() => download(url, file));
    },
    async () => {
      times.curl = await timed(() => promisify(execFile)("curl", curlArguments));
    },
  ];
  // Not measured: it gets the worker's first download out of the way and leaves a file there, so
  // that the measured downloads all replace an existing one.
  await download(url, file);
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    for (const way of ways) await way();
    // Each is as often the one that finds the disk busy with the other's file.
    ways.reverse();
    if (process.env.BENCH_DETAILS) console.log(`    app ${times.app.toFixed(0)}, curl ${times.curl.toFixed(0)} ms`);
    // Above 1 the app is faster: 2000 ms for curl and 2500 ms for the app give 0.8, which just
    // meets the goal. Both times come from the same round, so they met the machine in about the
    // same state.
    ratios.push(times.curl / times.app);
  }
  return { what, value: percentile(ratios, 0.5), unit: "×", goal: { atLeast: 0.8 } };
}
