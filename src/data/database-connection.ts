import type { BackgroundWorker } from "../platform/background-workers.ts";
import type { MessageHandler, Messenger } from "../platform/messenger.ts";
import type { Platform } from "../platform/platform.ts";
import { hasCode, PlatformCallError } from "../platform/platform-call-error.ts";
import type { DatabaseOptions } from "./database-calls.ts";

/** Starts the database worker. What is sent before it has opened the file waits for that. */
export function openAppDatabaseConnection({ workers, directories }: Platform): Messenger {
  const options: DatabaseOptions = {
    path: `${directories.support}/nimbrel.sqlite`,
    temporaryDirectory: directories.temporary,
  };
  return new WorkerConnection(workers.start("database", options), options.path);
}

class WorkerConnection implements Messenger {
  readonly #worker: Promise<BackgroundWorker>;
  readonly #path: string;

  constructor(worker: Promise<BackgroundWorker>, path: string) {
    this.#worker = worker;
    this.#path = path;
    // A failed start is reported by each call, which awaits the worker.
    worker.catch(() => {});
  }

  async send(channel: string, message: Uint8Array | null): Promise<Uint8Array | null> {
    const { messenger, ended } = await this.#worker;
    try {
      return await messenger.send(channel, message);
    } catch (error) {
      if (!hasCode(error, "closed")) throw error;
      // The reason why the worker has ended, such as a damaged file, says more than that it isn't there.
      throw new PlatformCallError("closed", `${this.#path}: ${(await ended) ?? (error as Error).message}`);
    }
  }

  setHandler(channel: string, handler: MessageHandler | null): void {
    this.#worker.then(({ messenger }) => messenger.setHandler(channel, handler)).catch(() => {});
  }
}
