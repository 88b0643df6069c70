/**
 * How long the app waits for a small answer of its host while a worker there downloads a large file and the
 * page animates; beside the same calls in peace.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { DownloadingApp } from "./downloading-app.node.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile } from "./measure.ts";
import { frameOf, measureCalls } from "./page-calls.node.ts";

const SIZE = 1024 ** 3;
/** Downloads and peace take turns, so that whatever else the machine does meets both. */
const ROUNDS = 5;
const PEACE_MS = 1500;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [files] = await once(server, "message");
  const app = await DownloadingApp.start(folder);
  try {
    const { page, host } = app;
    const call = await frameOf((files) => files.info(path.join(folder, "data", "support")));

    const inPeace: number[] = [];
    const meanwhile: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      inPeace.push(...(await measureCalls(page, call, setTimeout(PEACE_MS))));
      const downloaded = once(host, "message");
      host.send((files as FileServer).plain + SIZE);
      meanwhile.push(...(await measureCalls(page, call, downloaded)));
      const [bytes] = await downloaded;
      if (bytes !== SIZE) throw new Error(`only ${bytes} bytes were downloaded`);
    }
    const usual = percentile(inPeace, 0.95);
    return [
      { what: "in peace, 95 % within", value: usual, unit: "ms" },
      { what: "during downloads, 50 % within", value: percentile(meanwhile, 0.5), unit: "ms" },
      {
        what: "during downloads, 95 % within",
        value: percentile(meanwhile, 0.95),
        unit: "ms",
        // On a machine that is too busy for that by itself, the download may double it.
        goal: { atMost: Math.max(10, 2 * usual) },
      },
    ];
  } finally {
    await app.stop();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}
