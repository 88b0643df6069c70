import type { Messenger } from "./messenger.ts";

/**
 * The jobs that run beside the bytes. Each name is a module `*.worker.ts` that the host knows; it offers
 * its services on the messenger that it is given and has files and HTTP of its own.
 */
export type WorkerName = "database" | "net-worker";

export interface BackgroundWorker {
  /** To talk with the worker: usually through `remoteService` and `serveService`. */
  readonly messenger: Messenger;
  /** Settles when the worker has ended, with the reason when it failed. Calls to it then fail with "closed". */
  readonly ended: Promise<string | null>;
  /** Lets the worker finish what it has received, then ends it. */
  stop(): Promise<void>;
}

export interface BackgroundWorkers {
  /** Starts a new worker; `options` is a plain value that its module receives. */
  start(name: WorkerName, options?: unknown): Promise<BackgroundWorker>;
}
