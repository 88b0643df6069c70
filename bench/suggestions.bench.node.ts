/**
 * From a key press in the address bar until the suggestions for it can be seen, with 10,000 bookmarks and 100,000
 * visits; and beside it how long the browser takes to show any change at all.
 */
import path from "node:path";
import type { Page } from "@playwright/test";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { fillDatabase } from "./full-database.node.ts";
import { type Measure, percentile } from "./measure.ts";

const WORDS = 40;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const host = await AppHost.start();
  const browser = await launchBrowser();
  try {
    const folder = (name: string) => path.join(host.dataFolder, name);
    fillDatabase({ support: folder("support"), temporary: folder("temporary") });
    const app = await browser.newPage({ viewport: { width: 412, height: 900 } });
    // This must come before the page is opened, since an init script only runs in documents that
    // load after it was added. The function is sent as text, so it can't use anything from this
    // module.
    await app.addInitScript(timeKeys);
    await app.goto(host.address);
    await host.openElsewhere("http://127.0.0.1:1/");
    await app.getByRole("button", { name: /^Address bar/ }).click();
    const times: number[] = [];
    const frames: number[] = [];
    for (let word = 0; word < WORDS; word++) {
      // Filling replaces the word before and sends no key events, so only the digits below are
      // timed.
      await app.getByLabel("Address bar").fill("article ");
      // The numbers go from 10000 to 10000 + 39 × 2003 = 88117, so each has five digits, which
      // makes 200 timed keys.
      for (const digit of String(10_000 + word * 2_003)) {
        await app.keyboard.press(digit);
        // The page's listener has replaced the promise by the time the press returns. Waiting for
        // it here, before the next digit, keeps each time with its own key.
        times.push(await app.evaluate(() => (globalThis as unknown as { shown: Promise<number> }).shown));
        frames.push(await timeFrame(app));
      }
    }
    return [
      { what: "half of the keys", value: percentile(times, 0.5), unit: "ms" },
      { what: "95 % of the keys", value: percentile(times, 0.95), unit: "ms", goal: { atMost: 50 } },
      { what: "95 % of the browser's own frames", value: percentile(frames, 0.95), unit: "ms" },
    ];
  } finally {
    await browser.close();
    await host.dispose();
  }
}

/** Notes for each key when every row that is shown fits what has been typed. Runs in the page. */
function timeKeys(): void {
  const timed = globalThis as unknown as { shown: Promise<number> };
  const isShown = (field: HTMLInputElement) => {
    const rows = [...document.querySelectorAll("section [role=button]")].map((row) => row.textContent!.toLowerCase());
    const suggestions = rows.filter((text) => text.includes("://"));
    // An empty list doesn't count as shown, because `every` would be true for it. Rows left from
    // the key before do count if all of them contain the longer text too.
    return suggestions.length > 0 && suggestions.every((text) => text.includes(field.value));
  };
  addEventListener("keydown", ({ target, timeStamp }) => {
    timed.shown = new Promise((resolve) => {
      const look = () => {
        // Both times are counted from the same origin, the start of the page, so the difference
        // begins with the key event itself and not with this listener.
        if (isShown(target as HTMLInputElement)) resolve(performance.now() - timeStamp);
        else requestAnimationFrame(look);
      };
      // The key goes down before its character is in the field. A look right now would compare the
      // old rows with the old text and find them fitting.
      requestAnimationFrame(look);
    });
  });
}

function timeFrame(app: Page): Promise<number> {
  return app.evaluate(() => {
    const start = performance.now();
    return new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now() - start)));
  });
}
