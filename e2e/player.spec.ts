/*
 * Runs whole journeys through the player against the real app: playing and resuming a film, going
 * from one episode to the next, and working by keyboard alone. Playback is judged by the picture,
 * since a canvas whose middle isn't black has drawn a frame. The first test makes its own film and
 * serves it with byte ranges, so that the player can seek in it.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { Page } from "@playwright/test";
import { ffmpeg, testPictures, testTone, usualCodecs } from "../src/downloads/remux/test-streams.node.ts";
import { expect, searchFieldOf, test } from "./app.ts";

test.use({ hasTouch: true });

/**
 * The name matches as a part, and of several matches the last in the document is tapped.
 */
const press = (app: Page, name: string | RegExp) => app.getByRole("button", { name }).last().tap();
const playerOf = (app: Page) => app.getByRole("application");

/** The colour in the middle of the film, as three numbers. */
const middleOf = (app: Page) =>
  playerOf(app)
    .locator("canvas")
    .first()
    .evaluate((canvas: HTMLCanvasElement) => {
      const copy = new OffscreenCanvas(1, 1).getContext("2d")!;
      // Shifting the film by half its size puts its middle on the only pixel: one of 640x360 is
      // drawn at -320, -180.
      copy.drawImage(canvas, -canvas.width / 2, -canvas.height / 2);
      const { data } = copy.getImageData(0, 0, 1, 1);
      return Array.from(data.subarray(0, 3));
    });

test("the film of a page plays in the app, and goes on later where it was left", async ({ app, site }) => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-film-"));
  const file = path.join(folder, "film.mp4");
  await ffmpeg(...testPictures, ...testTone, "-t", "90", ...usualCodecs, "-movflags", "+faststart", file);
  const film = await readFile(file);
  await rm(folder, { recursive: true });
  site.page("/film.mp4", ({ headers }, response) => {
    // "bytes=500-" gives 500, and no header gives 0. For a film of 1000 bytes the answer is then
    // "bytes 500-999/1000" with 500 bytes.
    const start = Number(/\d+/.exec(headers.range ?? "")?.[0] ?? 0);
    response.writeHead(headers.range ? 206 : 200, {
      "Content-Type": "video/mp4",
      "Accept-Ranges": "bytes",
      "Content-Length": film.length - start,
      ...(headers.range && { "Content-Range": `bytes ${start}-${film.length - 1}/${film.length}` }),
    });
    response.end(film.subarray(start));
  });
  const page = site.page("/watch", '<title>A night</title><video src="/film.mp4"></video>');
  await searchFieldOf(app).fill(page);
  await app.keyboard.press("Enter");

  const play = async () => {
    await press(app, "1 video found");
    await press(app, "Play");
  };
  await play();
  // A canvas without a frame reads as black too, so this waits for the first picture before any
  // key is sent.
  await expect.poll(() => middleOf(app)).not.toEqual([0, 0, 0]);
  await app.keyboard.press("ArrowRight");
  await app.keyboard.press("ArrowRight");
  await app.keyboard.press("Space");
  // Anything from 20 to 59 seconds will do, as the film runs on between the keys.
  await expect(app.getByText(/^00:[2-5]\d \/ 01:30$/)).toBeVisible();
  await app.keyboard.press("Escape");
  await expect(playerOf(app)).toHaveCount(0);

  await play();
  await expect(app.getByText(/^Resumed from 00:[2-5]\d/)).toBeVisible();
  await press(app, "Start over");
  // Only 0 to 19 seconds match, which can't be mistaken for the place the film was resumed from.
  const time = app.getByText(/^00:[01]\d \/ 01:30$/);
  await expect.poll(() => middleOf(app)).not.toEqual([0, 0, 0]);
  // A tap brings the controls, and doesn't press the one that appears under the finger.
  await playerOf(app).locator("canvas").first().tap({ force: true });
  const tappedAt = (await time.textContent())!;
  // A clock that moves on shows that the film is playing, not just standing at its start.
  await expect(time).not.toHaveText(tappedAt);
});

test("one episode follows the other, and all are found again in the watch history", async ({ app }) => {
  await press(app, /^Deep Letters/);
  await app.getByRole("button", { name: "2", exact: true }).tap();
  await expect(playerOf(app)).toHaveAccessibleName("Deep Letters · Ep 2");
  await expect.poll(() => middleOf(app)).not.toEqual([0, 0, 0]);
  // Enough steps to run past the end of episode 2, which brings episode 3 without a tap.
  for (let i = 0; i < 9; i++) await app.keyboard.press("ArrowRight");
  await expect(playerOf(app)).toHaveAccessibleName("Deep Letters · Ep 3");
  await app.keyboard.press("Escape");
  await expect(app.getByRole("button", { name: "Continue episode 3" })).toBeVisible();
  await app.keyboard.press("Escape");

  await press(app, "Favorites");
  await press(app, "Watch history");
  await expect(app.getByText("Ep. 2 · Finished")).toBeVisible();
  await press(app, "Deep Letters");
  await expect(playerOf(app)).toHaveAccessibleName("Deep Letters · Ep 2");
});

test("who has only a keyboard gets at the controls again after they have gone, and out of the lock", async ({
  app,
}) => {
  await press(app, /^Deep Letters/);
  await app.getByRole("button", { name: "2", exact: true }).tap();
  await app.getByRole("button", { name: "Pause" }).focus();
  // The controls go after a while, and the player takes the focus that went with them.
  await expect(playerOf(app)).toBeFocused();
  const unlock = app.getByRole("button", { name: "Unlock" });
  await expect(async () => {
    // An earlier try may have locked the player and still run out of time. Without this, the next
    // one would look for a Lock button that has gone.
    if ((await unlock.count()) > 0) return;
    // A key brings the controls. On a slow machine they may go again before the next one reaches them.
    await app.keyboard.press("f");
    await app.getByRole("button", { name: "Lock", exact: true }).press("Enter", { timeout: 5000 });
    await expect(unlock).toHaveCount(1, { timeout: 5000 });
  }).toPass();
  // The button exists but can't be used until a key wakes it: Tab does so and focuses it.
  await expect(unlock).toHaveAttribute("inert");
  await app.keyboard.press("Tab");
  await expect(unlock).toBeFocused();
  await app.keyboard.press("Enter");
  await expect(unlock).toHaveCount(0);
});
