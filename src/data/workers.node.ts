/*
 * Maps worker names to their modules, located relative to this one.
 */
import type { WorkerModules } from "../platform/background-workers.node.ts";

export const dataWorkers: WorkerModules = {
  database: new URL("./database.worker.ts", import.meta.url),
  "net-worker": new URL("./net-worker.worker.ts", import.meta.url),
};
