/**
 * The app's own downloads beside `curl`: through the manager, the media gateway and a worker, to the last name of the
 * file on the disk.
 */
import { execFile, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";
import { OwnDownloads } from "./own-downloads.node.ts";

const SIZE = 1024 ** 3;
const ROUNDS = 5;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [{ plain }] = (await once(server, "message")) as [FileServer];
  const downloads = await OwnDownloads.open(folder);
  try {
    const file = path.join(folder, "curl");
    const compare = async (url: string): Promise<number> => {
      const ratios: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        const curl = () => timed(() => promisify(execFile)("curl", ["--silent", "--fail", "--output", file, url]));
        const app = () => timed(() => downloads.download(url));
        // Each is as often the one that finds the disk busy with the other's file.
        const times = round % 2 === 0 ? [await curl(), await app()] : [await app(), await curl()].reverse();
        if (process.env.BENCH_DETAILS) console.log(`    curl ${times[0]!.toFixed(0)}, app ${times[1]!.toFixed(0)} ms`);
        ratios.push(times[0]! / times[1]!);
      }
      return percentile(ratios, 0.5);
    };
    await downloads.download(plain + SIZE);
    return [
      {
        what: "speed beside curl, from a server with 200 MB/s",
        value: await compare(`${plain}${SIZE}?200`),
        unit: "×",
        goal: { atLeast: 0.95 },
      },
      { what: "speed beside curl", value: await compare(plain + SIZE), unit: "×", goal: { atLeast: 0.3 } },
    ];
  } finally {
    await downloads.close();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}
