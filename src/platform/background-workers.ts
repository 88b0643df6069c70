import type { Messenger } from "./messenger.ts";

export interface BackgroundWorker {
  /** To talk with the worker: usually through `remoteService` and `serveService`. */
  readonly messenger: Messenger;
  /** Settles when the worker has ended, with the reason when it failed. Calls to it then fail with "closed". */
  readonly ended: Promise<string | null>;
  /** Lets the worker finish what it has received, then ends it. */
  stop(): Promise<void>;
}

/**
 * The jobs that run beside the bytes. Each name stands for a module `*.worker.ts`, see `src/app/workers.node.ts`;
 * it offers its services on the messenger that it is given and has files and HTTP of its own.
 */
export interface BackgroundWorkers {
  /** Starts a new worker; `options` is a plain value that its module receives. */
  start(name: string, options?: unknown): Promise<BackgroundWorker>;
}
