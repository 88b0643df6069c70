import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { announceCloud, type CloudPlace, cloudPlaceIn, findCloud } from "../src/platform/cloud-place.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { Cloud } from "./cloud.node.ts";
import { Lifeline } from "./lifeline.node.ts";
import { CloudReply } from "./subject.node.ts";

export type Fault =
  /** The answer is on its way until then. */
  | { readonly until: Promise<unknown> }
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
  readonly #faults = new Map<string | RegExp, { fault: Fault; left: number }>();
  readonly #http: NodeHttpClient;
  /** Stays open while the cloud is stopped, or the app would start a cloud of its own. */
  readonly #lifeline = new Lifeline();
  readonly #limits: Readonly<Record<string, number>>;
  #cloud: Cloud | null = null;

  private constructor(folder: string, limits: Readonly<Record<string, number>>) {
    this.#limits = limits;
    this.place = cloudPlaceIn(folder);
    this.#http = new NodeHttpClient({ cloud: this.place });
  }

  /** `limits` take the place of the subjects' own. */
  static async start(
    test?: { after(release: () => Promise<void>): void },
    limits: Readonly<Record<string, number>> = {},
  ): Promise<TestCloud> {
    const cloud = new TestCloud(await mkdtemp(path.join(os.tmpdir(), "nimbrel-cloud-")), limits);
    await cloud.startAgain();
    await cloud.#lifeline.open(cloud.place.folder);
    test?.after(() => cloud.dispose());
    return cloud;
  }

  /** Starts it on what its last run has left. */
  async startAgain(): Promise<void> {
    this.#cloud = await Cloud.start(this.place.folder, {
      limits: this.#limits,
      now: () => Date.now() + this.clockOffsetMs,
      tell: (line) => {
        this.lines.push(line);
        this.#lifeline.tell(line);
      },
      interfere: async (request, path, answer) => {
        this.requests.push(`${request.method} ${path}`);
        const fault = this.#take(path);
        if (!fault) return answer();
        if ("until" in fault) {
          const reply = await answer();
          await fault.until;
          return reply;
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

  /** A request as another device would send it: status and JSON of the answer. */
  async call(
    method: string,
    path: string,
    { token, body, headers = {} }: { token?: string; body?: unknown; headers?: Record<string, string> } = {},
    // biome-ignore lint/suspicious/noExplicitAny: a test looks for what it expects.
  ): Promise<{ status: number; json: any }> {
    const response = await this.#http.send({
      method,
      url: `https://api.nimbrel.example${path}`,
      headers: Object.entries({ ...headers, ...(token !== undefined && { authorization: `Bearer ${token}` }) }),
      body: body === undefined ? null : JSON.stringify(body),
    });
    const text = await response.text();
    return { status: response.status, json: text === "" ? null : JSON.parse(text) };
  }

  /** The last code that was sent to an email or phone. */
  codeFor(address: string): string {
    const codes = this.lines.flatMap(
      (line) => new RegExp(`${RegExp.escape(address)} is (\\d{6})$`).exec(line)?.[1] ?? [],
    );
    if (codes.length === 0) throw new Error(`no code was sent to ${address}`);
    return codes.at(-1)!;
  }

  /** The events that apps have reported, in the order in which they came. */
  // biome-ignore lint/suspicious/noExplicitAny: a test looks for what it expects.
  reportedEvents(): any[] {
    if (!this.#cloud) throw new Error("the cloud doesn't run");
    const rows = this.#cloud.database.all<{ event: string }>`SELECT event FROM reports ORDER BY rowid`;
    return rows.map(({ event }) => JSON.parse(event));
  }

  /** Has requests of a path fail, the next `times` of them; null ends that. */
  fail(path: string | RegExp, fault: Fault | null, times = Number.POSITIVE_INFINITY): void {
    if (fault) this.#faults.set(path, { fault, left: times });
    else this.#faults.delete(path);
  }

  /** As if the servers couldn't be reached, until it is started again. */
  async stop(): Promise<void> {
    const cloud = this.#cloud;
    this.#cloud = null;
    if (!cloud) return;
    const address = await findCloud(this.place);
    await cloud.stop();
    // Whoever looks for it is turned away at once.
    await announceCloud(this.place.folder, { ...address, port: 1 });
  }

  async dispose(): Promise<void> {
    await this.stop();
    this.#lifeline.close();
    await this.#http.close();
    await rm(this.place.folder, { recursive: true, force: true });
  }

  #take(path: string): Fault | null {
    const place = this.#faults.keys().find((known) => (typeof known === "string" ? known === path : known.test(path)));
    if (place === undefined) return null;
    const entry = this.#faults.get(place)!;
    entry.left--;
    if (entry.left <= 0) this.#faults.delete(place);
    return entry.fault;
  }
}
