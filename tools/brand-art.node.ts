/**
 * Draws the brand's pictures from their sources in assets/brand/source/ and writes them to assets/brand/:
 * the brand pack with the logo inside, the mascot's still pictures and its animation.
 *
 *     node_modules/.bin/node tools/brand-art.node.ts
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { chromium } from "@playwright/test";
import { mascotAnimation } from "./mascot-animation.ts";
// @ts-expect-error: plain JavaScript, since it runs before anything is installed.
import { findChromium, root } from "./setup.mjs";

const brand = path.join(root, "assets", "brand");
const source = path.join(brand, "source");
const browser = await chromium.launch({ executablePath: findChromium()!, chromiumSandbox: process.getuid?.() !== 0 });
const page = await browser.newPage();

/** Renders an SVG text as a PNG with a clear background. */
async function render(svg: string, width: number, height: number): Promise<Buffer> {
  await page.setViewportSize({ width, height });
  await page.setContent(`<style>body{margin:0}svg{display:block;width:100vw;height:100vh}</style>${svg}`);
  return page.screenshot({ omitBackground: true });
}

const mark = readFileSync(path.join(source, "mark.svg"), "utf8");
const logo: Record<string, string> = {};
for (const size of [48, 96, 192, 512]) {
  logo[size] = `data:image/png;base64,${(await render(mark, size, size)).toString("base64")}`;
}
const pack = JSON.parse(readFileSync(path.join(source, "brand.json"), "utf8"));
writeFileSync(path.join(brand, "brand.json"), `${JSON.stringify({ ...pack, logo: { mark: logo } })}\n`);

const mascot = readFileSync(path.join(source, "mascot.svg"), "utf8");
for (const [, word, tilt = "0"] of mascot.matchAll(/<g id="face-(\w+)"(?: data-tilt="(-?\d+)")?>/g)) {
  const withOneFace = mascot.replace(/<g id="face-(\w+)".*?<\/g>/gs, (face, other) => (other === word ? face : ""));
  // Some moods hold their head askew.
  const posed = withOneFace.replace(/<g id="(?:ear-|head|face-)/g, `<g transform="rotate(${tilt} 200 290)" id="`);
  writeFileSync(path.join(brand, `mascot-${word}.png`), await render(posed, 600, 630));
}
writeFileSync(path.join(brand, "mascot.json"), `${JSON.stringify(mascotAnimation(mascot))}\n`);

await browser.close();
