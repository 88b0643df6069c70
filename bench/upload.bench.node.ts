/** The drive's worker uploads a large file from the disk to this machine, beside `curl`. */
import { execFile, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, open, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { UploadTransport } from "../src/drive/uploads/upload-transport.ts";
import { driveWorkers } from "../src/drive/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const SIZE = 1024 ** 3;
const ROUNDS = 8;
const MB = 1e6;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  // The workers get the certificate when they are created, so the server's message has to be
  // awaited first.
  const [{ plain, secure, certificate }] = (await once(server, "message")) as [FileServer];
  const workers = new NodeBackgroundWorkers(driveWorkers, { http: { certificateAuthorities: [certificate] } });
  const transport = new UploadTransport(workers);
  const file = path.join(folder, "film");
  const upload = (url: string) =>
    transport.sendFileRange(
      { path: file, offset: 0, length: null, method: "PUT", url, headers: {} },
      new AbortController().signal,
      () => {},
    );
  try {
    await writeFile(path.join(folder, "certificate"), certificate);
    // The handle stays open during the uploads and is closed when this block is left, before
    // `finally` removes the folder.
    await using film = await open(file, "w");
    // Each write goes on where the last one ended, so 1,024 pieces of 1 MiB make the 1 GiB without
    // ever holding it in memory as a whole.
    for (let size = 0; size < SIZE; size += 2 ** 20) await film.writeFile(Buffer.alloc(2 ** 20, "film"));
    const curl = (url: string) =>
      promisify(execFile)("curl", [
        "--silent",
        "--fail",
        "--cacert",
        path.join(folder, "certificate"),
        "--upload-file",
        file,
        url,
      ]);
    // One upload goes ahead untimed, so that what is set up only once counts neither as time nor
    // as growth of memory.
    await upload(plain);
    const memory = process.memoryUsage.rss();
    // The second comparison starts when the first has ended, so no two uploads share the machine.
    const measures = [
      await compare(
        "speed beside curl",
        () => upload(plain),
        () => curl(plain),
      ),
      await compare(
        "speed beside curl, encrypted",
        () => upload(secure),
        () => curl(secure),
      ),
    ];
    const grown = (process.memoryUsage.rss() - memory) / MB;
    // The 16 in the text are two comparisons of 8 rounds with one upload by the app in each, so it
    // has to change along with ROUNDS.
    return [...measures, { what: "memory after 16 more films", value: grown, unit: "MB", goal: { atMost: 100 } }];
  } finally {
    await workers.stopAll();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

async function compare(what: string, app: () => Promise<unknown>, curl: () => Promise<unknown>): Promise<Measure> {
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // In odd rounds curl goes first, and reversing puts the pair back in order: the app's time is
    // at 0 in either case.
    const times =
      round % 2 === 0 ? [await timed(app), await timed(curl)] : [await timed(curl), await timed(app)].reverse();
    if (process.env.BENCH_DETAILS) console.log(`    app ${times[0]!.toFixed(0)}, curl ${times[1]!.toFixed(0)} ms`);
    // Here too more is better for the app: 800 ms for curl and 1,000 ms for the app make 0.8,
    // which just meets the goal. The median keeps a single disturbed round from deciding.
    ratios.push(times[1]! / times[0]!);
  }
  return { what, value: percentile(ratios, 0.5), unit: "×", goal: { atLeast: 0.8 } };
}
