import { parentPort, workerData } from "node:worker_threads";
import type { WorkerMain } from "./background-workers.node.ts";
import { MessageLink } from "./message-link.ts";

/** The first module on a worker's thread: connects it and hands over to the worker's own module. */
const { module, options, stopChannel } = workerData as { module: string; options: unknown; stopChannel: string };
const port = parentPort!;
const link = new MessageLink((frame) => {
  // It answers with a value of its own, which is no promise.
  port.postMessage(frame);
});
const finishers: (() => void | Promise<void>)[] = [];
link.setHandler(stopChannel, async () => {
  for (const finish of finishers.splice(0)) await finish();
  return null;
});

const { default: main } = (await import(module)) as { default: WorkerMain };
await main({ messenger: link, options, onStop: (finish) => finishers.push(finish) });
// Only now: what was sent before waits in the port, so no call finds the worker without its handlers.
port.on("message", (frame: Uint8Array) => link.receive(frame));
