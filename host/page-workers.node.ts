import type { NodeWorker } from "../src/platform/background-workers.node.ts";
import { PlatformCallError } from "../src/platform/platform-call-error.ts";
import { WORKER_CHANNELS, type WorkerRelay, workerPrefix } from "../src/platform/worker-relay.ts";
import type { PageSession } from "./page-session.node.ts";

/** What runs the workers: threads or processes. */
export interface WorkerStarter {
  start(name: string, options: unknown): Promise<NodeWorker>;
  stopAll(): Promise<void>;
}

/** The workers that one page has started. Messages between page and workers pass through unread. */
export class PageWorkers implements WorkerRelay {
  readonly #workers: WorkerStarter;
  readonly #page: PageSession["messenger"];
  readonly #channels: string;
  readonly #running = new Map<number, NodeWorker>();
  #lastId = 0;

  constructor(page: PageSession["messenger"], workers: WorkerStarter, channels = WORKER_CHANNELS) {
    this.#workers = workers;
    this.#page = page;
    this.#channels = channels;
    page.relay(channels, (channel, message) => this.#pass(channel, message));
  }

  async start(name: string, options: unknown): Promise<number> {
    const worker = await this.#workers.start(name, options);
    const id = ++this.#lastId;
    const prefix = workerPrefix(id, this.#channels);
    this.#running.set(id, worker);
    worker.messenger.relay("", async (channel, message) => {
      try {
        return await this.#page.send(prefix + channel, message);
      } catch {
        // The page has ended, and its workers do so right now.
        return null;
      }
    });
    return id;
  }

  async ended(id: number): Promise<string | null> {
    const worker = this.#running.get(id);
    if (!worker) throw new PlatformCallError("closed", "no such worker");
    const reason = await worker.ended;
    this.#running.delete(id);
    return reason;
  }

  async stop(id: number): Promise<void> {
    await this.#running.get(id)?.stop();
  }

  stopAll(): Promise<void> {
    return this.#workers.stopAll();
  }

  async #pass(channel: string, message: Uint8Array | null): Promise<Uint8Array | null> {
    const [id = ""] = channel.split("/", 1);
    try {
      const worker = this.#running.get(Number(id));
      if (worker) return await worker.messenger.send(channel.slice(id.length + 1), message);
    } catch {
      // The worker ends right now.
    }
    // The page fails its calls when it hears of the worker's end; an empty reply would mean that nobody listens
    // on this channel.
    return new Promise(() => {});
  }
}
