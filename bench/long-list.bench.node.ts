/**
 * How smoothly a list of 100,000 rows is flung, beside a plain page that only has to scroll. Its rows come and go
 * while it moves, and it must neither lose frames by that nor keep anything. Skins with a wall of their own must be
 * as smooth as the one without.
 */
import { serveGallery } from "../e2e/gallery-server.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { fling, heapOf, openPage, plainPage } from "./fling.ts";
import type { Measure } from "./measure.ts";

const FLING_MS = 5000;
const SCREEN = { width: 412, height: 900 };

export default async function bench(): Promise<Measure[]> {
  const gallery = await serveGallery("src/kit/gallery");
  const browser = await launchBrowser();
  try {
    const context = await browser.newContext({ viewport: SCREEN, hasTouch: true, deviceScaleFactor: 2 });
    const plain = await openPage(context.newPage(), async (page) => {
      await page.setContent(plainPage());
    });
    const openList = (skin: string) =>
      openPage(context.newPage(), async (page) => {
        await page.goto(`${gallery.address}?demo=Long%20list&skin=${skin}`);
        await page.getByText("File 5", { exact: true }).waitFor();
      });
    const list = await openList("nebula");
    // Once to warm up; the peer is flung before and after.
    await fling(list, FLING_MS);
    const before = await heapOf(list);
    const first = await fling(plain, FLING_MS / 2);
    const flung = await fling(list, FLING_MS);
    const second = await fling(plain, FLING_MS / 2);
    const after = await heapOf(list);
    const peer = (first.framesPerSecond + second.framesPerSecond) / 2;
    const skins: Measure[] = [];
    for (const skin of ["liquid", "gold"]) {
      const worn = await openList(skin);
      await fling(worn, FLING_MS / 2);
      const rates: number[] = [];
      for (const one of [list, worn, worn, list]) rates.push((await fling(one, FLING_MS / 2)).framesPerSecond);
      const value = (rates[1]! + rates[2]!) / (rates[0]! + rates[3]!);
      skins.push({ what: `${skin} beside nebula`, value, unit: "times", goal: { atLeast: 0.95 } });
    }
    return [
      { what: "a plain page", value: peer, unit: "frames a second" },
      { what: "100,000 rows", value: flung.framesPerSecond, unit: "frames a second" },
      { what: "the list beside the page", value: flung.framesPerSecond / peer, unit: "times", goal: { atLeast: 0.95 } },
      { what: "rows passed", value: flung.distance / 72, unit: "rows" },
      { what: "rows in the page at most", value: flung.rows, unit: "rows", goal: { atMost: 99 } },
      { what: "frames with an empty place", value: flung.emptyFrames, unit: "frames" },
      { what: "memory after the fling", value: after / before, unit: "times", goal: { atMost: 1.1 } },
      ...skins,
    ];
  } finally {
    await browser.close();
    await gallery.close();
  }
}
