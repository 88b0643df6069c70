import { parentPort, workerData } from "node:worker_threads";
import { reportError } from "../toolkit/error-reporter.ts";
import { STOP_CHANNEL, type WorkerData, type WorkerMain } from "./background-workers.node.ts";
import { linkThread } from "./thread-link.node.ts";

/** The first module on a worker's thread: connects it and hands over to the worker's own module. */
const { name, module, options, http } = workerData as WorkerData;
const link = linkThread(parentPort!);
const finishers: (() => void | Promise<void>)[] = [];
link.setHandler(STOP_CHANNEL, async () => {
  for (const finish of finishers.splice(0)) await finish();
  return null;
});

const { default: main } = (await import(module)) as { default: WorkerMain };
await main({ messenger: link, options, http, onStop: (finish) => finishers.push(finish) });
// One job that fails must not take the others with it. Until here it did: a worker that can't start ends.
process.on("uncaughtException", (error) => reportError(error, `worker "${name}"`));
// Only now: what was sent before waits in the port, so no call finds the worker without its handlers.
parentPort!.on("message", (frame: Uint8Array) => link.receive(frame));
