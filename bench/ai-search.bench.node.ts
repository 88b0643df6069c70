/**
 * From the Enter key on the home page until the titles that AI search has found can be seen, beside a page of the web
 * that has the same list in it. That page asks a server once less: its list comes with it.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "@playwright/test";
import { catalogue } from "../cloud/feed-catalogue.ts";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { TitleSearch } from "../cloud/title-search.ts";
import { AppHost, FakeSite, searchFieldOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 20;
const WARM_UP = 3;
const QUESTION = "a mystery by the sea";
const root = path.dirname(import.meta.dirname);

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const site = await FakeSite.start();
  const browser = await launchBrowser();
  try {
    const address = await serveList(site);
    const app = await browser.newPage({ viewport: { width: 412, height: 900 }, colorScheme: "light" });
    await app.goto(host.address);
    await searchFieldOf(app).waitFor();
    const times = { search: [] as number[], page: [] as number[] };
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      const search = await timeToTitles(app, "AI Search", QUESTION);
      const page = await timeToTitles(app, "Search", `${address}?${round}`);
      if (round < WARM_UP) continue;
      times.search.push(search);
      times.page.push(page);
    }
    const [search, page] = [percentile(times.search, 0.5), percentile(times.page, 0.5)];
    return [
      { what: "titles found by AI search", value: search, unit: "ms" },
      { what: "a page with the same list", value: page, unit: "ms" },
      { what: "the first beside the second", value: search / page, unit: "×", goal: { atMost: 1.6 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await site.stop();
    await cloud.dispose();
  }
}

/** What the AI search shows, as a page of the web. */
async function serveList(site: FakeSite): Promise<string> {
  const style = await readFile(path.join(root, "src/extensions/ai-search/ai-search.css"), "utf8");
  const rows = new TitleSearch(catalogue, {}).find(QUESTION, null).map(({ scene, title, summary }) => {
    const cover = `/${scene}.webp`;
    site.page(cover, async (_, response) => {
      const picture = await readFile(path.join(root, "cloud/feed/pictures", `${scene}-tall.webp`));
      response.writeHead(200, { "Content-Type": "image/webp" }).end(picture);
    });
    const about = `<span class="about"><span class="name">${title[1]}</span><span>${summary[1]}</span></span>`;
    return `<li><button class="title"><img class="cover" src="${cover}">${about}</button></li>`;
  });
  const head = `<!doctype html><meta name="viewport" content="width=device-width"><title>List</title><style>${style}</style>`;
  return site.page("/list", `${head}<form class="box"></form><main><ul class="titles">${rows.join("")}</ul></main>`);
}

/** In ms, from a new tab that is the only one: an AI search that is open already would be called up. */
async function timeToTitles(app: Page, mode: string, text: string): Promise<number> {
  await app.getByRole("button", { name: /^Tabs/ }).click();
  await app.getByRole("button", { name: "More" }).click();
  await app.getByRole("button", { name: "Close all" }).click();
  await app.getByText(/^Close .* here\?$/).waitFor();
  await app.getByRole("button", { name: "Close all" }).last().click();
  await app.getByRole("tab", { name: "Tabs · 1" }).waitFor();
  await app.getByRole("button", { name: "Done" }).click();
  await app.getByRole("tab", { name: mode, exact: true }).click();
  const field = app.locator("search input");
  await field.fill(text);
  const seen = app.evaluate(watchForCover);
  await field.press("Enter");
  return seen;
}

/** Runs in the app's page: looks at each frame for the picture of the first title. */
function watchForCover(): Promise<number> {
  return new Promise((resolve) => {
    const pen = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
    addEventListener(
      "keydown",
      ({ timeStamp }) => {
        const look = () => {
          const view = document.querySelector<HTMLCanvasElement>("canvas:has(+ textarea)");
          if (view && view.width > 0) {
            const scale = view.width / view.clientWidth;
            pen.drawImage(view, -40 * scale, -190 * scale);
            const [red = 0, , , alpha] = pen.getImageData(0, 0, 1, 1).data;
            // The page is light, and the cover is dark.
            if (alpha === 255 && red < 128) return resolve(performance.now() - timeStamp);
          }
          requestAnimationFrame(look);
        };
        look();
      },
      { capture: true, once: true },
    );
  });
}
