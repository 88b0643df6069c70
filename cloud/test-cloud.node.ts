import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { type CloudPlace, cloudPlaceIn } from "../src/platform/cloud-place.node.ts";
import { Cloud } from "./cloud.node.ts";
import { CloudReply } from "./subject.node.ts";

export type Fault =
  /** The request waits before anything happens. */
  | { readonly delayMs: number }
  /** The connection breaks off: before the request has done anything, or instead of its answer. */
  | { readonly cut: "request" | "answer" }
  /** Something else answers in the cloud's place. */
  | { readonly status?: number; readonly body?: string };

/**
 * A cloud of a test's own, with the faults that networks and servers have.
 *
 *     const cloud = await TestCloud.start(t);
 *     const platform = openTestPlatform(t, { http: { cloud: cloud.place } });
 *     cloud.fail("/api/v1/account/token/refresh", { cut: "answer" }, 1);
 */
export class TestCloud {
  /** For the `cloud` of an HTTP client; the host takes its `folder` as NIMBREL_CLOUD. */
  readonly place: CloudPlace;
  /** Method and path of every request, in order. */
  readonly requests: string[] = [];
  /** What the terminals of the app have shown. */
  readonly lines: string[] = [];
  /** How far its clock is off. */
  clockOffsetMs = 0;
  readonly #faults = new Map<string, { fault: Fault; left: number }>();
  #cloud: Cloud | null = null;

  private constructor(folder: string) {
    this.place = cloudPlaceIn(folder);
  }

  static async start(test?: { after(release: () => Promise<void>): void }): Promise<TestCloud> {
    const cloud = new TestCloud(await mkdtemp(path.join(os.tmpdir(), "nimbrel-cloud-")));
    await cloud.startAgain();
    test?.after(() => cloud.dispose());
    return cloud;
  }

  /** Starts it on what its last run has left. */
  async startAgain(): Promise<void> {
    this.#cloud = await Cloud.start(this.place.folder, {
      now: () => Date.now() + this.clockOffsetMs,
      onLine: (line) => this.lines.push(line),
      interfere: async (request, path, answer) => {
        this.requests.push(`${request.method} ${path}`);
        const fault = this.#take(path);
        if (!fault) return answer();
        if ("delayMs" in fault) {
          await wait(fault.delayMs);
          return answer();
        }
        if ("cut" in fault) {
          if (fault.cut === "answer") await answer();
          return null;
        }
        const { status = 200, body = "" } = fault;
        return new CloudReply(status, { headers: { "Content-Type": "application/json" }, body });
      },
    });
  }

  /** Has requests of a path fail, the next `times` of them; null ends that. */
  fail(path: string, fault: Fault | null, times = Number.POSITIVE_INFINITY): void {
    if (fault) this.#faults.set(path, { fault, left: times });
    else this.#faults.delete(path);
  }

  /** As if the servers couldn't be reached, until it is started again. */
  async stop(): Promise<void> {
    const cloud = this.#cloud;
    this.#cloud = null;
    await cloud?.stop();
  }

  async dispose(): Promise<void> {
    await this.stop();
    await rm(this.place.folder, { recursive: true, force: true });
  }

  #take(path: string): Fault | null {
    const entry = this.#faults.get(path);
    if (!entry) return null;
    entry.left--;
    if (entry.left <= 0) this.#faults.delete(path);
    return entry.fault;
  }
}
