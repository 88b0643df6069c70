/**
 * What a frame costs while the armor is put on, as large as the screen of a phone, beside an empty canvas of that size.
 * When the figure has come to rest, it costs nothing.
 */
import type { Page } from "@playwright/test";
import { serveGallery } from "../e2e/gallery-server.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 5;
const PUTTING_ON_MS = 2000;
/** A little longer than the light of a resting figure plays. */
const LIGHT_MS = 21_000;

export default async function bench(): Promise<Measure[]> {
  const gallery = await serveGallery("src/armor/gallery");
  const browser = await launchBrowser();
  try {
    const page = await browser.newPage({ viewport: { width: 444, height: 900 }, deviceScaleFactor: 2.625 });
    await page.goto(`${gallery.address}?demo=Motion`);
    const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
    const [figure, empty]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      await press("0");
      empty.push(...(await framesWhile(page, () => page.evaluate(drawEmptyCanvas, PUTTING_ON_MS))));
      await press("2");
      figure.push(
        ...(await framesWhile(page, async () => {
          await press("Put on");
          await page.waitForTimeout(PUTTING_ON_MS);
        })),
      );
    }
    await page.waitForTimeout(LIGHT_MS);
    const atRest = await framesWhile(page, () => page.waitForTimeout(1000));
    return [
      { what: "an empty canvas, 95 % of its frames", value: percentile(empty, 0.95), unit: "ms" },
      { what: "putting the armor on, half of the frames", value: percentile(figure, 0.5), unit: "ms" },
      { what: "95 % of them", value: percentile(figure, 0.95), unit: "ms", goal: { atMost: 12 } },
      { what: "the longest", value: Math.max(...figure), unit: "ms" },
      { what: "frames at rest", value: atRest.length, unit: "a second", goal: { atMost: 0 } },
    ];
  } finally {
    await browser.close();
    await gallery.close();
  }
}

/** The work that each frame of the page takes meanwhile: not how long it waits for a busy machine. */
async function framesWhile(page: Page, act: () => Promise<unknown>): Promise<number[]> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ["cc"] });
  await act();
  const trace = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: { name: string; tdur?: number }[];
  };
  const frames = trace.traceEvents.filter(({ name, tdur }) => name === "ProxyMain::BeginMainFrame" && tdur);
  return frames.map(({ tdur }) => tdur! / 1000);
}

/** Runs in the page. */
async function drawEmptyCanvas(durationMs: number): Promise<void> {
  const canvas = document.querySelector("canvas")!.cloneNode() as HTMLCanvasElement;
  canvas.style.cssText = "position: fixed; inset: 0";
  document.body.append(canvas);
  const pen = canvas.getContext("2d")!;
  const start = performance.now();
  while (performance.now() - start < durationMs) {
    await new Promise(requestAnimationFrame);
    pen.reset();
    pen.fillRect(0, 0, 1, 1);
  }
  canvas.remove();
}
