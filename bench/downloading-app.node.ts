import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import type { Browser, Page } from "@playwright/test";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { openApp } from "./page-calls.node.ts";

/** The real app on the data folder in `folder`, with a host that downloads on demand: `downloading-host.node.ts`. */
export class DownloadingApp {
  readonly host: ChildProcess;
  readonly page: Page;
  readonly #browser: Browser;

  private constructor(host: ChildProcess, browser: Browser, page: Page) {
    this.host = host;
    this.#browser = browser;
    this.page = page;
  }

  static async start(folder: string): Promise<DownloadingApp> {
    await buildApp();
    const host = fork(path.join(import.meta.dirname, "downloading-host.node.ts"), {
      env: {
        ...process.env,
        NIMBREL_PORT: "0",
        NIMBREL_DATA: path.join(folder, "data"),
        NIMBREL_KEYS: path.join(folder, "keys"),
        NIMBREL_WINDOW: "off",
      },
    });
    const browser = await launchBrowser();
    const [address] = await once(host, "message");
    const page = await browser.newPage({ viewport: { width: 412, height: 900 }, locale: "en-US" });
    const app = new DownloadingApp(host, browser, page);
    await openApp(page, address);
    return app;
  }

  async openDownloads(): Promise<void> {
    await this.page.getByRole("button", { name: "Menu", exact: true }).click();
    // The home page below the menu has such a button too.
    await this.page.getByRole("button", { name: "Downloads", exact: true }).last().click();
  }

  /** Watches the page from now on. The returned function answers how many milliseconds its longest task has taken. */
  async watchLongTasks(): Promise<() => Promise<number>> {
    await this.page.evaluate(() => {
      const longTasks = [0];
      Object.assign(globalThis, { longTasks });
      new PerformanceObserver((list) => longTasks.push(...list.getEntries().map(({ duration }) => duration))).observe({
        type: "longtask",
      });
    });
    return () => this.page.evaluate(() => Math.max(...(globalThis as unknown as { longTasks: number[] }).longTasks));
  }

  async stop(): Promise<void> {
    await this.#browser.close();
    const ended = once(this.host, "exit");
    this.host.send("stop");
    await ended;
  }
}
