/*
 * Entry point of the background worker: builds the fetcher, cache and scheduler on the real clock
 * and answers calls under the name "net", which `NetWorker` uses too.
 */
import type { WorkerMain } from "../platform/background-workers.node.ts";
import { NodeFiles } from "../platform/files.node.ts";
import { NodeHttpClient } from "../platform/http.node.ts";
import { serveService } from "../platform/remote-service.ts";
import { systemClock } from "../toolkit/clock.ts";
import { NetFetcher } from "./net-fetcher.ts";
import { NetFileCache } from "./net-file-cache.ts";
import type { NetWorkerCalls } from "./net-worker.ts";
import { NetWorkerScheduler } from "./net-worker-scheduler.ts";

const main: WorkerMain = ({ messenger, http, onStop }) => {
  const cache = new NetFileCache(new NodeFiles(), systemClock);
  const scheduler = new NetWorkerScheduler(new NetFetcher(new NodeHttpClient(http)), cache, systemClock);
  serveService<NetWorkerCalls>(messenger, "net", scheduler);
  // Requests are answered before their files are complete, so stopping has writes to wait for.
  onStop(() => cache.flush());
};

export default main;
