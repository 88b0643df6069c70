import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { reportError } from "../toolkit/error-reporter.ts";
import type { BackgroundWorker, BackgroundWorkers } from "./background-workers.ts";
import type { NodeHttpOptions } from "./http.node.ts";
import type { MessageLink } from "./message-link.ts";
import type { Messenger } from "./messenger.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import { linkThread } from "./thread-link.node.ts";

/** What a worker module's default export is given. It uses files and HTTP of its own, not those of the app. */
export interface WorkerContext {
  /** Calls are taken, and answers to the worker's own calls arrive, once the module's function has ended. */
  readonly messenger: Messenger;
  readonly options: unknown;
  /** For the worker's `NodeHttpClient`: it reaches the same servers as the app's. */
  readonly http: NodeHttpOptions;
  /** Runs when the worker is asked to stop, before its thread ends: finish what was received. */
  onStop(finish: () => void | Promise<void>): void;
}

export type WorkerMain = (context: WorkerContext) => void | Promise<void>;

/** What a new thread is started with. */
export interface WorkerData {
  readonly name: string;
  readonly module: string;
  readonly options: unknown;
  readonly http: NodeHttpOptions;
}

/** The modules of workers by their names. Each subsystem that has some lists them in its `workers.node.ts`. */
export type WorkerModules = Readonly<Record<string, URL>>;

/** Compiled modules are kept here, beside the packages: a worker starts in a quarter of the time with them. */
export const compiledModules = path.resolve(import.meta.dirname, "../../node_modules/.cache/compiled");

export const STOP_CHANNEL = "worker/stop";

/** How long a worker may take to finish. One that takes longer is taken for stuck. */
const STOP_LIMIT_MS = 10_000;
/** How long `stop` waits for the thread of a worker that has finished. */
const END_LIMIT_MS = 300;

export interface NodeWorker extends BackgroundWorker {
  readonly messenger: MessageLink;
}

/** Runs each worker on a thread of this process. */
export class NodeBackgroundWorkers implements BackgroundWorkers {
  readonly #modules: WorkerModules;
  readonly #http: NodeHttpOptions;
  readonly #running = new Set<NodeWorker>();

  constructor(modules: WorkerModules, options: { http?: NodeHttpOptions } = {}) {
    this.#modules = modules;
    this.#http = options.http ?? {};
  }

  async start(name: string, options: unknown = null): Promise<NodeWorker> {
    const module = Object.hasOwn(this.#modules, name) ? this.#modules[name] : undefined;
    if (!module) throw new PlatformCallError("noWorker", `there is no worker "${name}"`);
    const workerData: WorkerData = { name, module: module.href, options, http: this.#http };
    const env = { NODE_COMPILE_CACHE: compiledModules, ...process.env };
    const thread = new Worker(new URL("./worker-entry.node.ts", import.meta.url), { name, workerData, env });
    const link = linkThread(thread);
    let failure: Error | null = null;
    let isStopping = false;
    thread.on("message", (frame: Uint8Array) => link.receive(frame));
    thread.on("error", (error) => {
      failure = error instanceof Error ? error : new Error(String(error));
    });
    const ended = new Promise<string | null>((resolve) => {
      thread.on("exit", (code) => {
        if (code !== 0 && !isStopping) failure ??= new Error(`exit code ${code}`);
        if (failure) reportError(failure, `worker "${name}"`);
        this.#running.delete(worker);
        link.close(`the worker "${name}" has ended${failure ? `: ${failure.message}` : ""}`);
        resolve(failure?.message ?? null);
      });
    });
    const worker: NodeWorker = {
      messenger: link,
      ended,
      stop: async () => {
        isStopping = true;
        // The worker may end before it can answer, which is no failure here.
        const finished = link.send(STOP_CHANNEL, null).catch(() => null);
        const isStuck = await Promise.race([
          finished.then(() => false),
          setTimeout(STOP_LIMIT_MS, true, { ref: false }),
        ]);
        void thread.terminate();
        // A thread can't end before the name service has answered its last question, and the app's next start can't
        // wait.
        await (isStuck ? ended : Promise.race([ended, setTimeout(END_LIMIT_MS, null, { ref: false })]));
        this.#running.delete(worker);
      },
    };
    this.#running.add(worker);
    return worker;
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#running].map((worker) => worker.stop()));
  }
}
