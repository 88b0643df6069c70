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
// From now on an uncaught error is only logged, since the worker's other jobs must go on. Up to here an error ends the
// worker: it can't start.
process.on("uncaughtException", (error) => reportError(error, `worker "${name}"`));
// Earlier messages have waited in the port until now, so no call finds the worker without its handlers.
parentPort!.on("message", (frame: Uint8Array) => link.receive(frame));
