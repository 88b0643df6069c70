/** From the load of a page in a tab to its loaded state, beside the same Chromium driven directly. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { CdpSession } from "../host/engine/chromium/cdp-connection.node.ts";
import { ChromiumProcess } from "../host/engine/chromium/chromium-process.node.ts";
import { servePages, TestEngine } from "../host/engine/test-engine.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 40;
/**
 * Rounds 0 to 4 are loaded but not recorded, which leaves 40 times for each side.
 */
const WARM_UP = 5;

/**
 * Each number becomes a query of its own, so the page asks for 30 different images instead of
 * sharing one.
 */
const numbers = Array.from({ length: 30 }, (_, index) => index);
const script = `for (let i = 0; i < 200; i++) document.body.append(document.createElement("p"))`;

/**
 * Starts a Chromium with one blank page and drives it over its own session. The caller has to stop
 * it, also after a failure.
 */
async function openAlone(profile: string): Promise<{ load(url: string): Promise<void>; stop(): Promise<void> }> {
  const chromium = await ChromiumProcess.start({ profile });
  const { browser } = chromium.connection;
  const { targetId } = await browser.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
  const page: CdpSession = chromium.connection.session(sessionId);
  // Without this, Chromium sends no Page events, and `load` would wait forever.
  await page.send("Page.enable");
  return {
    async load(url) {
      // Listens before it navigates, as a quick page could otherwise finish unheard. The listener
      // leaves after one event, so that each load waits for its own.
      const loaded = new Promise<void>((resolve) => {
        const stop = page.on("Page.frameStoppedLoading", () => {
          stop();
          resolve();
        });
      });
      await page.send("Page.navigate", { url });
      await loaded;
    },
    stop: () => chromium.stop(),
  };
}

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const site = await servePages({
    "/": `<!doctype html><title>Page</title>${numbers.map((n) => `<img src="/part?${n}"><p>${"text ".repeat(200)}`).join("")}
      <script>${script}</script>`,
    "/part": (_, response) =>
      response.writeHead(200, { "content-type": "image/svg+xml" }).end(`<svg xmlns="http://www.w3.org/2000/svg"/>`),
  });
  const alone = await openAlone(path.join(folder, "profile"));
  const engine = await TestEngine.start();
  try {
    const app = engine.openApp();
    const tab = await app.openTab();
    await app.api.showTab(tab.id);
    const times = { alone: [] as number[], tab: [] as number[] };
    // In turns, so that whatever else the machine does meets both.
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      // The query changes with the round, so each one navigates to a new address; both sides get
      // the same one.
      const url = `${site.origin}/?${round}`;
      // Even rounds begin with Chromium alone and odd ones with the tab, so neither gains from
      // always being second.
      for (const one of round % 2 === 0 ? (["alone", "tab"] as const) : (["tab", "alone"] as const)) {
        const time = await timed(() => (one === "tab" ? tab : alone).load(url));
        if (round >= WARM_UP) times[one].push(time);
      }
    }
    await app.close();
    // Of the quicker ones, which the rest of the machine has held up least.
    const [inTab, direct] = [times.tab, times.alone].map((values) => percentile(values, 0.25));
    // The goal concerns the ratio: 60 ms in the tab beside 50 ms alone gives 1.2, which just meets
    // it.
    return [
      { what: "a page in a tab", value: inTab!, unit: "ms" },
      {
        what: "beside Chromium alone",
        value: inTab! / direct!,
        unit: "×",
        goal: { atMost: 1.2 },
      },
    ];
  } finally {
    // Both browsers stop before the folder goes, because the profile of the one driven directly
    // lies in it.
    await alone.stop();
    await engine.stop();
    site.close();
    await rm(folder, { recursive: true, force: true });
  }
}
