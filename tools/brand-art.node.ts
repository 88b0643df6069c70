/**
 * Draws the brand's pictures from their sources in assets/brand/source/ and writes them to assets/brand/:
 * the brand pack with the logo inside, the mascot's still pictures and its animation.
 *
 *     node_modules/.bin/node tools/brand-art.node.ts
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { mascotAnimation } from "./mascot-animation.ts";
// @ts-expect-error: plain JavaScript, since it runs before anything is installed.
import { findChromium, root } from "./setup.mjs";

const brand = path.join(root, "assets", "brand");
const source = path.join(brand, "source");
const scratch = mkdtempSync(path.join(tmpdir(), "brand-art-"));

/** Renders an SVG text as a PNG with a clear background. */
function render(svg: string, width: number, height: number): Buffer {
  const page = path.join(scratch, "page.html");
  const picture = path.join(scratch, "picture.png");
  const style = "<style>body{margin:0}svg{display:block;width:100vw;height:100vh}</style>";
  writeFileSync(page, `<!doctype html>${style}${svg}`);
  execFileSync(
    findChromium()!,
    [
      ...["--headless", "--disable-gpu", "--hide-scrollbars", "--disable-background-networking"],
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      ...["--default-background-color=00000000", `--window-size=${width},${height}`],
      ...[`--user-data-dir=${path.join(scratch, "profile")}`, `--screenshot=${picture}`, `file://${page}`],
    ],
    { stdio: "ignore" },
  );
  return readFileSync(picture);
}

const mark = readFileSync(path.join(source, "mark.svg"), "utf8");
const logo = Object.fromEntries(
  [48, 96, 192, 512].map((size) => [size, `data:image/png;base64,${render(mark, size, size).toString("base64")}`]),
);
const pack = JSON.parse(readFileSync(path.join(source, "brand.json"), "utf8"));
writeFileSync(path.join(brand, "brand.json"), `${JSON.stringify({ ...pack, logo: { mark: logo } })}\n`);

const mascot = readFileSync(path.join(source, "mascot.svg"), "utf8");
for (const [, word] of mascot.matchAll(/<g id="face-(\w+)">/g)) {
  const withOneFace = mascot.replace(/<g id="face-(\w+)">.*?<\/g>/gs, (face, other) => (other === word ? face : ""));
  writeFileSync(path.join(brand, `mascot-${word}.png`), render(withOneFace, 600, 630));
}
writeFileSync(path.join(brand, "mascot.json"), `${JSON.stringify(mascotAnimation(mascot))}\n`);

rmSync(scratch, { recursive: true });
