import { execFileSync } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { type BegunDownloads, openBegunDownloads } from "../../src/platform/engine/begun-downloads.ts";
import { type EngineApi, openEngineApi } from "../../src/platform/engine/engine-api.ts";
import { type EngineHandlers, serveEngineGroup, tabSuffix } from "../../src/platform/engine/engine-channels.ts";
import {
  type EngineEvents,
  engineEventMethods,
  type TabEvents,
  tabEventMethods,
} from "../../src/platform/engine/engine-events.ts";
import { NavigationState } from "../../src/platform/engine/engine-messages.ts";
import { type EngineStage, openEngineStage } from "../../src/platform/engine/engine-stage.ts";
import { type EngineStorages, openEngineStorages } from "../../src/platform/engine/engine-storages.ts";
import { type EngineVisits, openEngineVisits } from "../../src/platform/engine/engine-visits.ts";
import { openTabHostApi, type TabHostApi } from "../../src/platform/engine/tab-host-api.ts";
import { encodeViewMessage } from "../../src/platform/engine/view/view-messages.ts";
import type { FrameSocket } from "../../src/platform/frame-socket.ts";
import { linkedMessengers, type MessageLink } from "../../src/platform/message-link.ts";
import { PageEngine } from "./page-engine.node.ts";

/** The app's side of the engine, for tests: it writes down what is reported and answers as it is told. */
export class TestEngine {
  engine!: PageEngine;
  readonly #folder: string;
  readonly #flags: readonly string[];

  private constructor(folder: string, flags: readonly string[]) {
    this.#folder = folder;
    this.#flags = flags;
  }

  static async start(...flags: string[]): Promise<TestEngine> {
    const engine = new TestEngine(await mkdtemp(path.join(tmpdir(), "page-engine-")), flags);
    await engine.#start();
    return engine;
  }

  /** Ends the engine in good order and starts it again on the same folders. */
  async restart(): Promise<void> {
    await this.engine.stop();
    await this.#start();
  }

  get downloads(): string {
    return path.join(this.#folder, "downloads");
  }

  get profile(): string {
    return path.join(this.#folder, "profile");
  }

  get extensions(): string {
    return path.join(this.#folder, "extensions");
  }

  async #start(): Promise<void> {
    this.engine = await PageEngine.start({
      profile: this.profile,
      temporary: this.#folder,
      downloads: this.downloads,
      extensions: this.extensions,
      flags: ["--use-fake-device-for-media-stream", ...this.#flags],
    });
  }

  /** Begins a run of the app. */
  openApp(answers: Partial<EngineHandlers<EngineEvents>> = {}): TestApp {
    return new TestApp(this.engine, answers);
  }

  /** Kills, or stops for a while, the Chromium of the ordinary storage or of another one, or only the processes that run its pages. */
  kill(what: "browser" | "pages", storage = "", signal: NodeJS.Signals = "SIGKILL"): void {
    const lines = execFileSync("ps", ["-eo", "pid=,ppid=,args="], { encoding: "utf8" }).trim().split("\n");
    const processes = lines.map((line) => {
      const [, pid, parent, args] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line)!;
      return { pid: Number(pid), parent: Number(parent), args: args! };
    });
    const folder = `--user-data-dir=${this.profile}${storage && `-identities/${storage}`} `;
    const browser = processes.find(({ args }) => args.includes(folder) && !args.includes("--type="));
    if (!browser) throw new Error("no Chromium runs");
    if (what === "browser") return void process.kill(browser.pid, signal);
    const isBelow = ({ parent }: { parent: number }): boolean =>
      parent === browser.pid || processes.some((other) => other.pid === parent && isBelow(other));
    for (const one of processes) {
      if (one.args.includes("--type=renderer") && isBelow(one)) process.kill(one.pid, signal);
    }
  }

  async stop(): Promise<void> {
    await this.engine.stop();
    await rm(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export class TestApp {
  readonly api: EngineApi;
  readonly begun: BegunDownloads;
  readonly visits: EngineVisits;
  readonly stage: EngineStage;
  readonly storages: EngineStorages;
  /** The socket for pictures: what the engine has sent through it, and a way to send the engine something. */
  readonly frames: { readonly socket: FrameSocket; readonly sent: Uint8Array[]; send(message: Uint8Array): void };
  readonly #messenger: MessageLink;
  readonly #finishers: (() => void | Promise<void>)[] = [];
  readonly #answers: Partial<EngineHandlers<EngineEvents>>;
  readonly #events: unknown[][] = [];
  readonly #waiting = new Set<() => void>();

  constructor(engine: PageEngine, answers: Partial<EngineHandlers<EngineEvents>>) {
    const [app, host] = linkedMessengers();
    this.#messenger = app;
    this.#answers = answers;
    this.api = openEngineApi(app);
    this.begun = openBegunDownloads(app);
    this.visits = openEngineVisits(app);
    this.stage = openEngineStage(app);
    this.storages = openEngineStorages(app);
    const listeners = new Set<(message: Uint8Array) => void>();
    const sent: Uint8Array[] = [];
    this.frames = {
      sent,
      send: (message) => {
        for (const listener of listeners) listener(message);
      },
      socket: {
        isBehind: false,
        send: (message) => void sent.push(message),
        listen: (listener) => {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      },
    };
    const record = (name: string) => [name, (...args: unknown[]) => this.#record([name, ...args])];
    serveEngineGroup(app, "EngineEvents", engineEventMethods, {
      ...Object.fromEntries(Object.keys(engineEventMethods).map(record)),
      ...answers,
    });
    engine.attach({
      messenger: host,
      languages: ["de-DE", "de"],
      frames: this.frames.socket,
      onEnd: (finish) => this.#finishers.push(finish),
    });
  }

  async openTab(url: string | null = null, incognito = false): Promise<TestTab> {
    return new TestTab(this.#messenger, this, await this.api.createTab(url, incognito));
  }

  /** The first event of that name, past or to come; it is then forgotten. */
  async next<Name extends keyof EngineEvents>(name: Name): Promise<Parameters<EngineEvents[Name]>> {
    for (;;) {
      const index = this.#events.findIndex((event) => event[0] === name);
      if (index >= 0) return this.#events.splice(index, 1)[0]!.slice(1) as Parameters<EngineEvents[Name]>;
      await this.changed();
    }
  }

  /** All events of that name that `next` hasn't taken yet. */
  seen<Name extends keyof EngineEvents>(name: Name): Parameters<EngineEvents[Name]>[] {
    return this.#events.filter((event) => event[0] === name).map((event) => event.slice(1)) as never;
  }

  /** Settles with the next event of any kind. */
  changed(): Promise<void> {
    return new Promise((resolve) => this.#waiting.add(resolve));
  }

  announce(): void {
    for (const resolve of this.#waiting) resolve();
    this.#waiting.clear();
  }

  /** Taps the page that is shown, as a person does. */
  tap(x: number, y: number, button: "left" | "middle" | "right" = "left"): void {
    const mouse = { type: "mouse", x, y, button, clickCount: 1, modifiers: 0 } as const;
    this.frames.send(encodeViewMessage({ ...mouse, phase: "down", buttons: 1 }));
    this.frames.send(encodeViewMessage({ ...mouse, phase: "up", buttons: 0 }));
  }

  async close(): Promise<void> {
    for (const finish of this.#finishers) await finish();
  }

  #record(event: unknown[]): unknown {
    this.#events.push(event);
    this.announce();
    const answer = this.#answers[event[0] as keyof EngineEvents] as ((...args: unknown[]) => unknown) | undefined;
    return answer?.(...event.slice(1));
  }
}

export class TestTab {
  readonly id: bigint;
  readonly api: TabHostApi;
  /** All states in order. */
  readonly states: NavigationState[] = [NavigationState.empty];
  /** All other events in order: the name, then what came with it. */
  readonly events: [name: keyof TabEvents, ...args: unknown[]][] = [];
  readonly #app: TestApp;

  constructor(messenger: MessageLink, app: TestApp, id: bigint) {
    this.id = id;
    this.#app = app;
    this.api = openTabHostApi(messenger, id);
    const record = (name: string) => [
      name,
      (...args: unknown[]) => {
        if (name === "onStateChanged") this.states.push(args[0] as NavigationState);
        else this.events.push([name as keyof TabEvents, ...args]);
        app.announce();
      },
    ];
    const handlers = Object.fromEntries(Object.keys(tabEventMethods).map(record));
    serveEngineGroup(messenger, "TabEvents", tabEventMethods, handlers, tabSuffix(id));
  }

  get state(): NavigationState {
    return this.states.at(-1)!;
  }

  /** Waits until a condition holds; it is looked at again with every event. */
  async until(condition: (tab: TestTab) => boolean): Promise<void> {
    while (!condition(this)) await this.#app.changed();
  }

  /** Loads an address and waits for its end. */
  async load(url: string): Promise<void> {
    const before = this.events.length;
    await this.api.loadUrl(url);
    await this.until(() =>
      this.events.slice(before).some(([name]) => name === "onPageLoaded" || name === "onLoadError"),
    );
  }

  /** The result of the promise that a script gives. */
  async outcome(script: string): Promise<unknown> {
    await this.api.evaluateJavascript(`outcome = null; ${script}.then((result) => { outcome = result })`);
    for (;;) {
      const outcome = await this.run("outcome");
      if (outcome !== null) return outcome;
    }
  }

  async run(script: string): Promise<unknown> {
    return JSON.parse(await this.api.evaluateJavascript(script));
  }
}

export type TestPage = string | ((request: IncomingMessage, response: ServerResponse) => void);

/** Serves pages from this machine; a text is an HTML document. `requests` lists what was asked for. */
export async function servePages(pages: Record<string, TestPage>) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const address = request.url ?? "/";
    requests.push(address);
    const page = pages[address.replace(/\?.*/, "")];
    if (typeof page === "function") return page(request, response);
    response.writeHead(page === undefined ? 404 : 200, { "content-type": "text/html; charset=utf-8" });
    response.end(page ?? "nothing here");
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // If the engine can't start, nobody closes it.
  server.unref();
  const { port } = server.address() as AddressInfo;
  return {
    requests,
    /** The same server under another name is another site. */
    origin: `http://127.0.0.1:${port}`,
    otherOrigin: `http://localhost:${port}`,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
