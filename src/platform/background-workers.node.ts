import { Worker } from "node:worker_threads";
import type { BackgroundWorker, BackgroundWorkers, WorkerName } from "./background-workers.ts";
import { MessageLink } from "./message-link.ts";
import type { Messenger } from "./messenger.ts";

/** What a worker module's default export is given. */
export interface WorkerContext {
  readonly messenger: Messenger;
  readonly options: unknown;
  /** Runs when the worker is asked to stop, before its thread ends: finish what was received. */
  onStop(finish: () => void | Promise<void>): void;
}

export type WorkerMain = (context: WorkerContext) => void | Promise<void>;

const modules: Record<WorkerName, URL> = {
  database: new URL("../data/database.worker.ts", import.meta.url),
  "net-worker": new URL("../data/net-worker.worker.ts", import.meta.url),
};

const STOP_CHANNEL = "worker/stop";

export interface NodeWorker extends BackgroundWorker {
  readonly messenger: MessageLink;
}

/** Runs each worker on a thread of this process. */
export class NodeBackgroundWorkers implements BackgroundWorkers {
  async start(name: WorkerName, options: unknown = null): Promise<NodeWorker> {
    const thread = new Worker(new URL("./worker-entry.node.ts", import.meta.url), {
      name,
      workerData: { module: modules[name].href, options, stopChannel: STOP_CHANNEL },
    });
    const link = new MessageLink((frame) => thread.postMessage(frame));
    let failure: string | null = null;
    thread.on("message", (frame: Uint8Array) => link.receive(frame));
    thread.on("error", (error) => {
      failure = error instanceof Error ? error.message : String(error);
    });
    const ended = new Promise<string | null>((resolve) => {
      thread.on("exit", () => {
        link.close(`the worker "${name}" has ended`);
        resolve(failure);
      });
    });
    return {
      messenger: link,
      ended,
      async stop() {
        // It may end before it can answer: that is what was asked for.
        await link.send(STOP_CHANNEL, null).catch(() => null);
        await thread.terminate();
        await ended;
      },
    };
  }
}
