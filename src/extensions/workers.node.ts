/*
 * Gives the worker's module by name, resolved against this module's URL, whatever the working
 * directory.
 */
import type { WorkerModules } from "../platform/background-workers.node.ts";

export const extensionWorkers: WorkerModules = {
  "brand-plugins": new URL("./plugins/brand-plugins.worker.ts", import.meta.url),
};
