import { dataWorkers } from "../data/workers.node.ts";
import { downloadWorkers } from "../downloads/workers.node.ts";
import { driveWorkers } from "../drive/workers.node.ts";
import { extensionWorkers } from "../extensions/workers.node.ts";
import type { WorkerModules } from "../platform/background-workers.node.ts";

/** All workers of the app, for the host that runs them. A subsystem that gets some joins here. */
export const appWorkers: WorkerModules = { ...dataWorkers, ...downloadWorkers, ...driveWorkers, ...extensionWorkers };
