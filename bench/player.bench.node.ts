/**
 * A film in the app, as a plain Chromium shows it, while the app downloads; beside it `mpv`, the player that comes
 * with the same library (Debian's package mpv).
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import { AppHost, FakeSite } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import type { CdpSession } from "../host/engine/chromium/cdp-connection.node.ts";
import { ChromiumProcess } from "../host/engine/chromium/chromium-process.node.ts";
import { ffmpeg, testTone, usualCodecs } from "../src/downloads/remux/test-streams.node.ts";
import { type Measure, percentile } from "./measure.ts";
import { leaveDownloads } from "./own-downloads.node.ts";

const SIZE = { width: 1280, height: 720 };
const FRAMES_A_SECOND = 30;
const FILM = "film.mp4";
const ROUNDS = 10;
const WATCH_MS = 5_000;

/** What the page of the app counts. */
interface Counter {
  /** Pictures of the film that were there when the browser drew the page. */
  shown: number;
  /** After the last press: the film's first picture, and the first change of a control that was drawn. */
  picture: number | null;
  answer: number | null;
}

/** Runs in the page. */
function count(): void {
  const counter: Counter = { shown: 0, picture: null, answer: null };
  Object.assign(globalThis, { counter });
  let [isNew, pressedAt] = [false, 0];
  const since = () => performance.now() - pressedAt;
  // A thread of their own draws the pictures, and the player's page sees each one.
  globalThis.Worker = class extends Worker {
    constructor(...started: ConstructorParameters<typeof Worker>) {
      super(...started);
      this.addEventListener("message", ({ data }) => {
        if (!data?.width) return;
        isNew = true;
        counter.picture ??= since();
      });
    }
  };
  const look = () => {
    if (isNew) counter.shown++;
    isNew = false;
    requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
  const press = ({ timeStamp }: Event) => {
    pressedAt = timeStamp;
    Object.assign(counter, { picture: null, answer: null });
  };
  addEventListener("pointerup", press, true);
  const controls = new MutationObserver(() =>
    requestAnimationFrame(() => {
      counter.answer ??= since();
    }),
  );
  controls.observe(document, { subtree: true, attributeFilter: ["aria-label", "inert"] });
}

/** The app in a Chromium that nobody listens to: Playwright would have every message of a socket copied. */
class PlainPage {
  readonly #session: CdpSession;

  private constructor(session: CdpSession) {
    this.#session = session;
  }

  static async open({ connection }: ChromiumProcess, address: string): Promise<PlainPage> {
    const { targetId } = await connection.browser.send("Target.createTarget", { url: "about:blank" });
    const { sessionId } = await connection.browser.send("Target.attachToTarget", { targetId, flatten: true });
    const session = connection.session(sessionId);
    await session.send("Page.enable");
    await session.send("Emulation.setDeviceMetricsOverride", { ...SIZE, deviceScaleFactor: 1, mobile: true });
    await session.send("Emulation.setTouchEmulationEnabled", { enabled: true });
    await session.send("Page.addScriptToEvaluateOnNewDocument", { source: `(${count})()` });
    await session.send("Page.navigate", { url: address });
    return new PlainPage(session);
  }

  async run<T>(expression: string): Promise<T> {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.#session.send("Runtime.evaluate", options);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Taps the last part of the page with that text or name once it stands still. */
  async tap(name: string): Promise<void> {
    const part = `[...document.querySelectorAll("#app *")].findLast((one) =>
      (one.ariaLabel ?? one.textContent) === ${JSON.stringify(name)} && !one.closest("[inert]"))`;
    const { x, y, width, height } = await this.run<DOMRect>(`(async () => {
      for (let before = "";;) {
        const place = JSON.stringify(${part}?.getBoundingClientRect());
        if (place && place === before) return JSON.parse(place);
        before = place;
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
    })()`);
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
    await this.#session.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
    await this.#session.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  }

  /** What came of a tap, after how many milliseconds. */
  async after(what: "picture" | "answer"): Promise<number> {
    for (;;) {
      const time = await this.run<number | null>(`counter.${what}`);
      if (time !== null) return time;
      await setTimeout(20);
    }
  }
}

/** Milliseconds until the machine's own player shows the first picture. */
async function openWithMpv(film: string): Promise<number> {
  const start = performance.now();
  const mpv = spawn("mpv", ["--no-config", "-v", "--vo=null", "--ao=null", film]);
  await once(mpv, "spawn");
  for await (const line of createInterface(mpv.stdout)) if (line.includes("first video frame")) break;
  const time = performance.now() - start;
  mpv.kill();
  await once(mpv, "exit");
  return time;
}

/** Gives 20 MB a second for as long as somebody takes them. */
function endlessFile(site: FakeSite): string {
  const block = Buffer.alloc(1024 * 1024);
  return site.page("/endless", (_, response) => {
    response.writeHead(200, { "Content-Length": 2 ** 33 });
    const timer = setInterval(() => response.write(block), 50);
    response.on("close", () => clearInterval(timer));
  });
}

export default async function bench(): Promise<Measure[]> {
  if (spawnSync("mpv", ["--version"]).error) throw new Error("The peer is missing: install mpv (Debian's package mpv)");
  await buildApp();
  const site = await FakeSite.start();
  const host = await AppHost.start({}, { newcomer: true });
  await host.stop();
  await leaveDownloads(host.dataFolder, [
    { url: `${site.address}/film`, fileName: FILM, state: "completed", finishedAt: Date.now() },
    { url: endlessFile(site), fileName: "endless.bin", state: "queued" },
  ]);
  const film = path.join(host.dataFolder, "support/downloads/state", FILM);
  const pictures = ["-f", "lavfi", "-i", `testsrc2=s=${SIZE.width}x${SIZE.height}:r=${FRAMES_A_SECOND}`];
  await ffmpeg(...pictures, ...testTone, "-t", "120", ...usualCodecs, film);
  await host.startAgain();
  const chromium = await ChromiumProcess.start({ profile: path.join(host.folder, "profile") });
  try {
    const page = await PlainPage.open(chromium, host.address);
    await page.tap("Downloads");
    const openings: number[] = [];
    const peers: number[] = [];
    const shown: number[] = [];
    const answers: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      peers.push(await openWithMpv(film));
      await page.tap(FILM);
      openings.push(await page.after("picture"));
      const [frames, ms] = await page.run<[number, number]>(`new Promise((resolve) => {
        const [shown, start] = [counter.shown, performance.now()];
        setTimeout(() => resolve([counter.shown - shown, performance.now() - start]), ${WATCH_MS});
      })`);
      shown.push((frames * 1000) / ms / FRAMES_A_SECOND);
      // The film itself, which shows its controls, and two of them.
      for (const part of [FILM, "Pause", "Play"]) {
        await page.tap(part);
        answers.push(await page.after("answer"));
      }
      await page.tap("Back");
      if (process.env.BENCH_DETAILS) {
        const facts = [openings.at(-1)!, peers.at(-1)!, ...answers.slice(-3)].map(Math.round);
        console.log(`    opened, mpv, taps: ${facts.join(", ")} ms; shown: ${shown.at(-1)!.toFixed(3)}`);
      }
    }
    const [first, ...others] = openings;
    const [app, mpv] = [percentile(others, 0.5), percentile(peers, 0.5)];
    const part = shown.reduce((sum, value) => sum + value, 0) / ROUNDS;
    return [
      { what: "first picture of the first film", value: first!, unit: "ms" },
      { what: "first picture of another film", value: app, unit: "ms" },
      { what: "later than mpv", value: app - mpv, unit: "ms", goal: { atMost: 300 } },
      { what: "frames shown", value: part * 100, unit: "%", goal: { atLeast: 95 } },
      { what: "taps answered, 95 % within", value: percentile(answers, 0.95), unit: "ms", goal: { atMost: 100 } },
    ];
  } finally {
    await chromium.stop();
    await host.dispose();
    await site.stop();
  }
}
