import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { expect, type Locator, type Page } from "@playwright/test";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import type { RecordedAnswer } from "../host/app-shell/app-shell.node.ts";
import { askRunningHost } from "../host/control-socket.node.ts";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { test as base } from "./page-console.ts";

export { expect };

const root = path.dirname(import.meta.dirname);

/**
 * The real app: `app` is a page with the app open on a host and a data folder of its own; `site` serves web pages for it
 * to visit, and `cloud` plays the app's own servers. The app's first run has been done, unless the test wants a
 * `newcomer`.
 */
export const test = base.extend<{ newcomer: boolean; cloud: TestCloud; host: AppHost; app: Page; site: FakeSite }>({
  newcomer: [false, { option: true }],
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
  cloud: async ({}, use) => {
    const cloud = await TestCloud.start();
    await use(cloud);
    await cloud.dispose();
  },
  host: async ({ newcomer, cloud }, use, testInfo) => {
    const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder }, { newcomer });
    await use(host);
    await host.dispose();
    if (testInfo.status !== testInfo.expectedStatus) await testInfo.attach("host.log", { body: host.log });
  },
  app: async ({ host, page }, use) => {
    await page.goto(host.address);
    await page.locator("#app > *").first().waitFor();
    await use(page);
  },
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
  site: async ({}, use) => {
    const site = await FakeSite.start();
    await use(site);
    await site.stop();
  },
});

/** The surface on which the app shows web pages. */
export function pageViewOf(app: Page): Locator {
  return app.locator("canvas:has(+ textarea)");
}

/** Taps a web page until the app shows what that leads to: it is a picture to the app, and may take a moment to appear. */
export function tapPageUntil(app: Page, seen: Locator, position?: { x: number; y: number }): Promise<void> {
  return expect(async () => {
    // What has come late may cover the page, and then nobody could tap it any more.
    if (!(await seen.isVisible())) await pageViewOf(app).tap({ ...(position && { position }), timeout: 5000 });
    await expect(seen).toBeVisible({ timeout: 1000 });
  }).toPass();
}

/** The search field of the new-tab page. */
export function searchFieldOf(app: Page): Locator {
  return app.getByRole("textbox", { name: "Search or enter address" });
}

/** The browser ends a page that is too busy to be told: whoever wants the app to save leaves it when it is at rest. */
export async function untilIdle(app: Page): Promise<void> {
  await app.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
}

/** A host as `npm start` runs it, on a free port and a temporary data folder. */
export class AppHost {
  readonly folder: string;
  readonly #settings: Readonly<Record<string, string>>;
  #process: ChildProcess | null = null;
  address = "";
  log = "";

  private constructor(folder: string, settings: Readonly<Record<string, string>>) {
    this.folder = folder;
    this.#settings = settings;
  }

  static async start(
    settings: Readonly<Record<string, string>> = {},
    { newcomer = false }: { newcomer?: boolean } = {},
  ): Promise<AppHost> {
    const host = new AppHost(await mkdtemp(path.join(os.tmpdir(), "nimbrel-e2e-")), settings);
    if (!newcomer) host.changeSettings({ onboarding_done: "1" });
    await host.startAgain();
    return host;
  }

  get dataFolder(): string {
    return path.join(this.folder, "data");
  }

  /** Starts it on what its last run has left. */
  async startAgain(urls: readonly string[] = []): Promise<void> {
    const child = this.#run(urls);
    this.#process = child;
    this.address = await new Promise((resolve, reject) => {
      const seen = this.log.length;
      const look = () => {
        const found = /Nimbrel is running at (\S+)\n/.exec(this.log.slice(seen));
        if (found) resolve(found[1]!);
      };
      child.stdout!.on("data", look);
      child.once("exit", () => reject(new Error(`the host ended:\n${this.log}`)));
    });
  }

  /** A second start with the same data folder, which hands the addresses to the first. */
  async openElsewhere(...urls: string[]): Promise<void> {
    await once(this.#run(urls), "exit");
  }

  /** Changes stored settings, by their keys, while it isn't running. */
  changeSettings(settings: Readonly<Record<string, string>>): void {
    const file = path.join(this.dataFolder, "support", "nimbrel.sqlite");
    const database = openDatabaseFile(file, path.join(this.dataFolder, "temporary"));
    const change = database.prepare("INSERT OR REPLACE INTO settings_entries VALUES (?, ?)");
    for (const [key, value] of Object.entries(settings)) change.run(key, value);
    database.close();
  }

  /** Ends it in good order, with "SIGINT" as by Ctrl+C in its terminal, or at once with "SIGKILL". */
  async stop(signal: NodeJS.Signals = "SIGTERM"): Promise<void> {
    const child = this.#process;
    this.#process = null;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, "exit");
    // A terminal tells all programs that it runs.
    if (signal === "SIGINT") process.kill(-child.pid!, signal);
    else child.kill(signal);
    await ended;
  }

  async dispose(): Promise<void> {
    await this.stop();
    // After a sudden end the page engine may still be writing its last.
    await rm(this.folder, { recursive: true, force: true, maxRetries: 20 });
  }

  /** Sets what the phone's shell answers to a method from now on; null gives it back to this machine. */
  async recordShell(method: string, answer: RecordedAnswer | null): Promise<void> {
    await askRunningHost(this.dataFolder, { type: "recordShell", method, answer });
  }

  /** Has the app and its pages believe in another network, or in none; null goes back to this machine's own. */
  async pretendNetwork(state: { online: boolean; metered: boolean } | null): Promise<void> {
    await askRunningHost(this.dataFolder, { type: "pretendNetwork", state });
  }

  /** What the app has asked of the phone's shell since the last time; the first time only begins the record. */
  async takeShellCalls(): Promise<{ method: string; argument: unknown }[]> {
    return (await askRunningHost(this.dataFolder, { type: "takeShellCalls" })) as {
      method: string;
      argument: unknown;
    }[];
  }

  #run(urls: readonly string[]): ChildProcess {
    const child = spawn(path.join(root, "node_modules/.bin/node"), ["host/main.node.ts", ...urls], {
      cwd: root,
      env: {
        ...process.env,
        NIMBREL_PORT: "0",
        NIMBREL_DATA: this.dataFolder,
        NIMBREL_KEYS: path.join(this.folder, "keys"),
        NIMBREL_WINDOW: "off",
        NIMBREL_CLOUD: "off",
        ...this.#settings,
      },
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      detached: true,
    });
    for (const output of [child.stdout!, child.stderr!]) {
      output.setEncoding("utf8").on("data", (text: string) => {
        this.log += text;
      });
    }
    return child;
  }
}

type PageAnswer = string | ((request: IncomingMessage, response: ServerResponse) => unknown);

/** A web server whose pages tests write as they need them. */
export class FakeSite {
  readonly #server = createServer((request, response) => this.#answer(request, response));
  readonly #pages = new Map<string, PageAnswer>();
  /** The path of every request, in order. */
  readonly requests: string[] = [];

  static async start(): Promise<FakeSite> {
    const site = new FakeSite();
    site.#server.listen(0, "127.0.0.1");
    await once(site.#server, "listening");
    return site;
  }

  /** Serves HTML, or whatever a function answers, under `path`; gives its address. */
  page(path: string, answer: PageAnswer): string {
    this.#pages.set(path, answer);
    return this.address + path;
  }

  /** Without a slash at its end. */
  get address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async stop(): Promise<void> {
    const closed = once(this.#server, "close");
    this.#server.close();
    this.#server.closeAllConnections();
    await closed;
  }

  #answer(request: IncomingMessage, response: ServerResponse): void {
    const path = request.url!.replace(/\?.*/, "");
    this.requests.push(request.url!);
    const answer = this.#pages.get(path);
    if (typeof answer === "function") answer(request, response);
    else
      response.writeHead(answer === undefined ? 404 : 200, { "Content-Type": "text/html; charset=utf-8" }).end(answer);
  }
}
