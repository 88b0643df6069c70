/**
 * How smoothly a folder of 100,000 entries is flung in the real app, beside a plain page that only has to scroll, and
 * how little the drive's server is asked for by that: nothing before the list has come to rest. The same for the
 * photos of 300 months.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Page } from "@playwright/test";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { fling, openPage, plainPage } from "./fling.ts";
import type { Measure } from "./measure.ts";

const ENTRIES = 99_000;
/**
 * 30,000 photos in all. MONTH_HEIGHT counts on 100 a month: in threes they fill 34 rows, so the
 * two have to change together.
 */
const [MONTHS, PHOTOS_A_MONTH] = [300, 100];
const FLING_MS = 5000;
const account = { username: "mira", password: "correct horse" };

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  await fillFolder(cloud);
  const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const browser = await launchBrowser();
  try {
    const context = await browser.newContext({
      viewport: { width: 412, height: 900 },
      hasTouch: true,
      deviceScaleFactor: 2,
      locale: "en-US",
    });
    const plain = await openPage(context.newPage(), (page) => page.setContent(plainPage()));
    const folder = await openPage(context.newPage(), async (page) => {
      await page.goto(host.address);
      await openFolder(page);
    });
    // Counts from the cloud's start, so a fling's own requests are the difference of two readings.
    // The end of the path keeps out the requests for photos, which end in "/recent".
    const listings = () => cloud.requests.filter((line) => line.endsWith("/drive/files")).length;
    // Once to warm up; the peer is flung before and after.
    await fling(folder, FLING_MS / 2);
    const first = await fling(plain, FLING_MS / 2);
    // Read after the plain page's turn, so that what the warm-up has asked for late is not put
    // down to the measured fling.
    const before = listings();
    const flung = await fling(folder, FLING_MS);
    const asked = listings() - before;
    const second = await fling(plain, FLING_MS / 2);
    // With 60 before and 58 after, the peer has 59, and the folder needs about 56 to reach 0.95 of
    // it. The mean evens out a machine that gets slower or faster meanwhile.
    const peer = (first.framesPerSecond + second.framesPerSecond) / 2;

    // The folder's page is used again because openFolder has signed in there: openPhotos does not
    // sign in itself.
    const photos = await openPage(Promise.resolve(folder.page), async (page) => {
      await page.goto(host.address);
      await openPhotos(page);
    });
    const readings = () => cloud.requests.filter((line) => line.endsWith("/drive/files/recent")).length;
    await fling(photos, FLING_MS / 2);
    const readBefore = readings();
    const flungPhotos = await fling(photos, FLING_MS);
    const read = readings() - readBefore;
    const third = await fling(plain, FLING_MS / 2);
    const photosPeer = (second.framesPerSecond + third.framesPerSecond) / 2;
    return [
      { what: "a plain page", value: peer, unit: "frames a second" },
      { what: "the folder beside it", value: flung.framesPerSecond / peer, unit: "times", goal: { atLeast: 0.95 } },
      { what: "entries passed", value: flung.distance / 72, unit: "entries" },
      { what: "requests for entries", value: asked, unit: "requests", goal: { atMost: 4 } },
      {
        what: "photos beside a plain page",
        value: flungPhotos.framesPerSecond / photosPeer,
        unit: "times",
        goal: { atLeast: 0.95 },
      },
      { what: "months passed", value: flungPhotos.distance / MONTH_HEIGHT, unit: "months" },
      { what: "requests for photos", value: read, unit: "requests", goal: { atMost: 4 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await cloud.dispose();
  }
}

/** On this screen: a heading and 34 rows. */
const MONTH_HEIGHT = 40 + 34 * 138;

/** Gives an account a folder that is as full as a drive may be, and photos beside it. */
async function fillFolder(cloud: TestCloud): Promise<void> {
  const device = { id: "d".repeat(32), name: "bench", platform: "android" };
  const { json } = await cloud.call("POST", "/api/v1/account/register", { body: { ...account, device } });
  const folder = await cloud.call("POST", "/api/v1/drive/folders", {
    token: json.access_token,
    body: { name: "Everything" },
  });
  // The rows go straight into the file, so the server lets go of it first and starts again on the
  // full database.
  await cloud.stop();
  const file = (await readdir(cloud.place.folder)).find((name) => name.endsWith(".sqlite"))!;
  const database = new DatabaseSync(path.join(cloud.place.folder, file));
  // One transaction for all the rows; otherwise SQLite would commit each of the 129,000 by itself,
  // which takes far longer.
  database.exec("BEGIN");
  // The folder's own row supplies the account and the time, and its id becomes the parent. Each
  // entry is a minute older than the one before: entry 5 is 300,000 ms older than the folder. An
  // id that matches no row would insert nothing, without an error.
  const insert = database.prepare(`
    INSERT INTO drive_entries (id, account, parent, folder, name, searchable, size, type, category, added, private)
    SELECT ?, account, id, 0, ?, ?, 1000, 'text/plain', 'document', added - ?, 0 FROM drive_entries WHERE id = ?
  `);
  for (let i = 0; i < ENTRIES; i++) insert.run(`entry${i}`, `File ${i}`, `file ${i}`, i * 60_000, folder.json.id);
  // Takes the folder's parent instead of its id, so the photos lie beside the folder and do not
  // add to its entries.
  const insertPhoto = database.prepare(`
    INSERT INTO drive_entries (id, account, parent, folder, name, searchable, size, type, category, added, private)
    SELECT ?, account, parent, 0, ?, ?, 1000, 'image/jpeg', 'image', ?, 0 FROM drive_entries WHERE id = ?
  `);
  for (let i = 0; i < MONTHS * PHOTOS_A_MONTH; i++) {
    // Date.UTC carries months below zero into earlier years: photo 250 gets month -2, which is
    // November of the year before, less 50 ms. The 15th stays in its month in every time zone, and
    // the milliseconds give the photos of a month an order.
    const added = Date.UTC(2026, -Math.floor(i / PHOTOS_A_MONTH), 15) - (i % PHOTOS_A_MONTH);
    insertPhoto.run(`photo${i}`, `Photo ${i}`, `photo ${i}`, added, folder.json.id);
  }
  database.exec("COMMIT");
  database.close();
  await cloud.startAgain();
}

async function openFolder(page: Page): Promise<void> {
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  await press("Menu");
  await press("Drive");
  await press("Sign in");
  await page.getByLabel("Username", { exact: true }).fill(account.username);
  await page.getByLabel("Password", { exact: true }).fill(account.password);
  await page.getByLabel("Password", { exact: true }).press("Enter");
  await page.getByText("Your space").waitFor();
  await press("Files");
  await page.getByRole("button", { name: /^Everything/ }).click();
  // The fling must not start on an empty list. Without "exact" the text would match "File 50" as
  // well.
  await page.getByText("File 5", { exact: true }).last().waitFor();
}

async function openPhotos(page: Page): Promise<void> {
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  await press("Menu");
  await press("Drive");
  await press("Photos");
  await page.getByRole("button", { name: "Photo 5", exact: true }).waitFor();
}
