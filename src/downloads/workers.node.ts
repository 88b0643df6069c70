import type { WorkerModules } from "../platform/background-workers.node.ts";

/** The worker that loads a kind of download has its name: "download-file" those of the kind "file". */
export const downloadWorkers: WorkerModules = {
  "download-file": new URL("./file-download.worker.ts", import.meta.url),
  "download-hls": new URL("./hls/hls-download.worker.ts", import.meta.url),
};
