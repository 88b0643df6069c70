/*
 * Makes plates of the armor figure light up by pressing gallery buttons and measures the change in
 * the drawn pixels. The page's clock is paused before the first measurement, so the animation
 * moves on just as far as the test runs it.
 */
import { expect, type Locator } from "@playwright/test";
import { serveGallery } from "./gallery-server.ts";
import { test } from "./page-console.ts";

/** Where the light of some plates is, in the figure's own units. */
const lights = { canvas: [44, 157, 99, 36], screen: [240, 205, 40, 30], tz: [151, 378, 45, 8] };

/** How bright a plate is. */
const lightOf = (figure: Locator, item: keyof typeof lights): Promise<number> =>
  figure.locator("canvas").evaluateAll((layers, [x, y, width, height]) => {
    const canvas = layers[1] as HTMLCanvasElement;
    // The figure is 400 units wide: on a canvas of 800 pixels the scale is 2, and "tz" is read
    // from pixel 302.
    const scale = canvas.width / 400;
    const pen = canvas.getContext("2d")!;
    const { data } = pen.getImageData(x! * scale, (y! + 30) * scale, width! * scale, height! * scale);
    return data.reduce((sum, value) => sum + value, 0);
  }, lights[item]);

test("a plate lights up when a site reads its trait, and a screen reader hears one name", async ({ page }) => {
  const gallery = await serveGallery("src/armor/gallery");
  try {
    await page.clock.install({ time: 0 });
    await page.goto(`${gallery.address}?demo=Motion`);
    const figure = page.getByRole("img", { name: /^Canvas, WebGL graphics, Audio, / });
    await expect(figure).toHaveCount(1);
    await page.clock.pauseAt(600_000);
    for (const item of ["canvas", "screen", "tz"] as const) {
      const atRest = await lightOf(figure, item);
      await page.getByRole("button", { name: item, exact: true }).click();
      await page.clock.runFor(120);
      expect(await lightOf(figure, item), item).toBeGreaterThan(atRest * 1.3);
      // Three seconds of page time let the light fade before the next plate is measured at rest.
      await page.clock.runFor(3000);
    }
  } finally {
    await gallery.close();
  }
});
