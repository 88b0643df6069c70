import path from "node:path";
import { startHost } from "../host/host.node.ts";
import { readHostSettings } from "../host/host-settings.node.ts";
import { appWorkers } from "../src/app/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import type { DownloadCalls } from "./download.worker.ts";

/**
 * The app's host, with a worker in its process that downloads what the parent asks for.
 *
 * Its first message is the address of the app. From then on it takes the address of a file and answers with
 * the number of bytes once they are on the disk; "stop" ends it in good order.
 */
const settings = readHostSettings(process.env);
const host = await startHost(settings, appWorkers);
const workers = new NodeBackgroundWorkers({ download: new URL("./download.worker.ts", import.meta.url) });
const worker = await workers.start("download");
const { download } = remoteService<DownloadCalls>(worker.messenger, "downloads");

process.on("message", async (request: string) => {
  if (request !== "stop") {
    process.send!(await download(request, path.join(settings.dataFolder, "download")));
    return;
  }
  await Promise.all([host.stop(), workers.stopAll()]);
  process.exit();
});
process.send!(host.open([]));
