/**
 * Draws the picture of the README anew, as the running app looks now:
 *
 *     node_modules/.bin/node tools/readme-picture.node.ts
 *
 * It shows the app of the last build.
 */
import path from "node:path";
import type { Page } from "@playwright/test";
import sharp from "sharp";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost } from "../e2e/app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";

const SCREEN = { width: 412, height: 892 };
const SCALE = 2;
const GAP = 28;
const CORNER = 28;

const target = path.join(import.meta.dirname, "readme-picture.webp");

/** What is shown, and the way there from the one before. */
const screens: readonly ((app: Page) => Promise<unknown>)[] = [
  async () => {},
  (app) =>
    app
      .getByRole("button", { name: /^Deep Letters/ })
      .first()
      .click(),
  async (app) => {
    await app.keyboard.press("Escape");
    await app.getByRole("button", { name: "Menu" }).click();
    await app.getByRole("button", { name: /armor/i }).click();
  },
];

const cloud = await TestCloud.start();
const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
const browser = await launchBrowser();
try {
  // As on a phone, scrollbars take no room.
  const phone = { viewport: SCREEN, deviceScaleFactor: SCALE, isMobile: true, hasTouch: true };
  const app = await browser.newPage({ ...phone, locale: "en-US" });
  await app.goto(host.address);
  const pictures: Buffer[] = [];
  for (const show of screens) {
    await show(app);
    // What has been opened comes to rest, and its pictures come.
    await app.waitForTimeout(3000);
    pictures.push(await rounded(await app.screenshot()));
  }
  const width = pictures.length * (SCREEN.width + GAP) - GAP;
  await sharp({
    create: { width: width * SCALE, height: SCREEN.height * SCALE, channels: 4, background: "#00000000" },
  })
    .composite(pictures.map((input, i) => ({ input, top: 0, left: i * (SCREEN.width + GAP) * SCALE })))
    .webp({ quality: 82 })
    .toFile(target);
  console.log(`${target} is new`);
} finally {
  await browser.close();
  await host.dispose();
  await cloud.dispose();
}

function rounded(picture: Buffer): Promise<Buffer> {
  const size = `width="${SCREEN.width * SCALE}" height="${SCREEN.height * SCALE}"`;
  const mask = Buffer.from(`<svg ${size}><rect ${size} rx="${CORNER * SCALE}"/></svg>`);
  return sharp(picture)
    .composite([{ input: mask, blend: "dest-in" }])
    .png()
    .toBuffer();
}
