import { errorText } from "../toolkit/error-reporter.ts";
import type { BackgroundWorker, BackgroundWorkers } from "./background-workers.ts";
import type { Messenger } from "./messenger.ts";
import { PlatformCallError } from "./platform-call-error.ts";

/** Workers for the other side of a messenger; each one's channels begin with `workerPrefix` of its number. */
export interface WorkerRelay {
  start(name: string, options: unknown): Promise<number>;
  /** Answers when the worker has ended, with the reason when it failed. */
  ended(id: number): Promise<string | null>;
  stop(id: number): Promise<void>;
}

/** How the channels of relayed workers begin; those of film players begin with `PLAYER_CHANNELS`. */
export const WORKER_CHANNELS = "worker/";
export const PLAYER_CHANNELS = "player/";

export function workerPrefix(id: number, channels: string): string {
  return `${channels}${id}/`;
}

/** Starts workers on the other side of `messenger`. */
export class RelayedWorkers implements BackgroundWorkers {
  readonly #messenger: Messenger;
  readonly #relay: WorkerRelay;
  readonly #channels: string;

  constructor(messenger: Messenger, relay: WorkerRelay, channels = WORKER_CHANNELS) {
    this.#messenger = messenger;
    this.#relay = relay;
    this.#channels = channels;
  }

  async start(name: string, options: unknown = null): Promise<BackgroundWorker> {
    const id = await this.#relay.start(name, options);
    const ended = this.#relay.ended(id).catch(errorText);
    return {
      messenger: untilEnded(this.#messenger, workerPrefix(id, this.#channels), name, ended),
      ended,
      stop: () => this.#relay.stop(id),
    };
  }
}

/** Talks with a worker until it ends: then its calls fail, also those that wait for an answer. */
function untilEnded(messenger: Messenger, prefix: string, name: string, ended: Promise<unknown>): Messenger {
  const waiting = new Set<(error: Error) => void>();
  const handled = new Set<string>();
  let isOver = false;
  const closed = () => new PlatformCallError("closed", `the worker "${name}" has ended`);
  void ended.then(() => {
    isOver = true;
    for (const fail of waiting) fail(closed());
    // The handlers would keep everything in memory that has ever listened to a worker.
    for (const channel of handled) messenger.setHandler(prefix + channel, null);
  });
  return {
    async send(channel, message) {
      if (isOver) throw closed();
      const { promise, resolve, reject } = Promise.withResolvers<Uint8Array | null>();
      waiting.add(reject);
      messenger.send(prefix + channel, message).then(resolve, reject);
      try {
        return await promise;
      } finally {
        waiting.delete(reject);
      }
    },
    setHandler(channel, handler) {
      if (isOver) return;
      handled.add(channel);
      messenger.setHandler(prefix + channel, handler);
    },
  };
}
