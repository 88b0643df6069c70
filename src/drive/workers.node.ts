/*
 * Maps a worker's name to its script, located relative to this module.
 */
import type { WorkerModules } from "../platform/background-workers.node.ts";

export const driveWorkers: WorkerModules = {
  "drive-upload": new URL("./uploads/upload.worker.ts", import.meta.url),
};
