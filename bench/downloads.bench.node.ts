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
import { GatewayThread } from "../host/engine/media/gateway-thread.node.ts";
import { DownloadManager } from "../src/downloads/download-manager.ts";
import { downloadWorkers } from "../src/downloads/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import type { BegunDownloads } from "../src/platform/engine/begun-downloads.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { AppLifecycle } from "../src/toolkit/app-lifecycle.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const SIZE = 1024 ** 3;
const ROUNDS = 5;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [{ plain }] = (await once(server, "message")) as [FileServer];
  const gateway = new GatewayThread({}, async () => []);
  const begun: Partial<BegunDownloads> = { list: async () => [] };
  const manager = new DownloadManager({
    directory: path.join(folder, "state"),
    files: new NodeFiles(),
    workers: new NodeBackgroundWorkers(downloadWorkers),
    begun: begun as BegunDownloads,
    network: {
      openSource: ({ url }) => gateway.open({ url, headers: {}, userAgent: "", incognito: false }),
      closeSource: (address) => gateway.revoke(address),
      isMetered: async () => false,
      isOnline: () => true,
    },
    clock: systemClock,
    lifecycle: new AppLifecycle(),
  });
  try {
    await manager.restore();
    const file = path.join(folder, "curl");
    const compare = async (url: string): Promise<number> => {
      const ratios: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        const curl = () => timed(() => promisify(execFile)("curl", ["--silent", "--fail", "--output", file, url]));
        const app = () => timed(() => download(manager, url));
        // Each is as often the one that finds the disk busy with the other's file.
        const times = round % 2 === 0 ? [await curl(), await app()] : [await app(), await curl()].reverse();
        if (process.env.BENCH_DETAILS) console.log(`    curl ${times[0]!.toFixed(0)}, app ${times[1]!.toFixed(0)} ms`);
        ratios.push(times[0]! / times[1]!);
      }
      return percentile(ratios, 0.5);
    };
    await download(manager, plain + SIZE);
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
    await manager.shutdown();
    await gateway.stop();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

async function download(manager: DownloadManager, url: string): Promise<void> {
  const id = await manager.enqueue({ url, fileName: "file.bin" });
  await new Promise<void>((resolve, reject) => {
    const stop = manager.subscribe(() => {
      const view = manager.taskViews.find((one) => one.id === id)!;
      if (view.state !== "completed" && view.state !== "failed") return;
      stop();
      if (view.state === "completed") resolve();
      else reject(new Error(`the download has failed: ${view.error}`));
    });
  });
  await manager.removeTask(id, { deleteFile: true });
}
