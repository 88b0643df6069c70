/*
 * Checks the kit's pictures and moving parts on the gallery's demos: mascot, posters, strips,
 * tiles, tabs and carousel. Each test opens a demo, in most cases acts on it with mouse or keys,
 * and reads the outcome from a status text, from the page's elements or from measured positions.
 * `asksForFrames` tells whether the page still animates, and `swipe` drags with the mouse. What
 * settles only after a movement is polled for.
 */
import { expect, type Locator, type Page } from "@playwright/test";
import { test } from "./kit-gallery.ts";

/** Whether any frame is asked for within a second. */
function asksForFrames(page: Page): Promise<boolean> {
  // Swaps the page's `requestAnimationFrame` for one that reports its first call. Whichever comes
  // first, that call or the timer, puts the original back before it answers. Two runs must not
  // overlap, or the second would take the first one's replacement for the original.
  return page.evaluate(() => {
    const { requestAnimationFrame } = window;
    return new Promise((resolve) => {
      const end = (asked: boolean) => {
        window.requestAnimationFrame = requestAnimationFrame;
        resolve(asked);
      };
      const timer = setTimeout(() => end(false), 1000);
      window.requestAnimationFrame = (callback) => {
        clearTimeout(timer);
        end(true);
        // The call is handed on, so the animation that was caught goes on as if nobody had looked.
        return requestAnimationFrame(callback);
      };
    });
  });
}

/**
 * Drags from the middle of the element, a third of the way down; a negative distance goes left.
 * With -120 the mouse stops at -60 first, so there is a move on the way and not just a jump to the
 * end. The element must be visible, since it has no box otherwise.
 */
async function swipe(page: Page, element: Locator, distance: number): Promise<void> {
  const box = (await element.boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 3];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + distance / 2, y);
  await page.mouse.move(x + distance, y);
  await page.mouse.up();
}

test("the mascot moves for a while, then sits still until it is tapped", async ({ page, openDemo }) => {
  await openDemo("Mascot");
  const mascot = page.getByTestId("moving").locator("svg");
  await expect(mascot).toBeVisible();
  // Each try watches for up to a second, so the poll needs far more than its usual time to outlast
  // the movement.
  await expect.poll(() => asksForFrames(page), { timeout: 30_000 }).toBe(false);
  // The drawing at rest, as text: any difference after the click shows that it moves again.
  const still = await mascot.innerHTML();
  await mascot.click();
  await expect.poll(() => mascot.innerHTML()).not.toBe(still);
});

test("without its animation the mascot is a picture, and the next one tries again", async ({ page, openDemo }) => {
  // Only the first request for the animation is refused, so the second mascot gets its own. The
  // route must stand before the demo opens, or that request would slip past it.
  await page.route(/mascot.*\.json/, (route) => route.abort(), { times: 1 });
  await openDemo("Mascot");
  const place = page.getByTestId("moving");
  await expect(place.locator("canvas")).toBeVisible();
  await expect(place.locator("svg")).toHaveCount(0);
  await page.getByRole("button", { name: "Another" }).click();
  await expect(place.locator("svg")).toBeVisible();
});

test("pictures take no more memory than their place needs", async ({ page, openDemo }) => {
  await openDemo("Posters");
  // A canvas's `width` is the number of pixels it holds, not its size on the screen. 128 is just
  // above the 118 that the place needs and far below the file's 1200.
  const poster = page.getByRole("button", { name: "Night Train, Movie" }).first().locator("canvas");
  // The file has 1200 x 1800 pixels, the place 118 x 178.
  await expect.poll(() => poster.evaluate((canvas) => (canvas as HTMLCanvasElement).width)).toBe(128);
  await expect(page.getByRole("button", { name: "A picture that is lost" })).toContainText("that is lost");
});

test("a strip is dragged by the mouse without opening anything, and paged with arrows", async ({ page, openDemo }) => {
  await openDemo("Strips");
  const card = page.getByRole("button", { name: /^夜行列车/ });
  const first = page.getByRole("button", { name: /^Harbour lights/ });
  const opened = page.getByRole("region", { name: "Opened" }).getByRole("status");
  const left = async () => (await card.boundingBox())!.x;
  const start = await left();
  // The mouse is pressed and let go over the strip, which could pass for a click on a card. The
  // status must stay empty after the drag, while the plain click further down still opens
  // something.
  await swipe(page, first, -120);
  expect(await left()).toBeLessThan(start - 100);
  await expect(opened).toHaveText("");
  await card.click();
  await expect(opened).toHaveText("夜行列车");

  await page.getByRole("button", { name: "Next page" }).first().click();
  await expect(first).not.toBeInViewport();
  await page.getByRole("button", { name: "Previous page" }).first().click();
  await expect(first).toBeInViewport();
  await card.hover();
  await page.getByRole("button", { name: "Remove 夜行列车" }).click();
  await expect(card).toHaveCount(0);
  // The title opened before still stands there: removing a card opens no other one.
  await expect(opened).toHaveText("夜行列车");
});

test("a tile is tapped, held and removed, each for itself", async ({ page, openDemo }) => {
  await openDemo("Launcher");
  const taps = page.getByRole("region", { name: "Try" }).getByRole("status");
  await page.getByRole("button", { name: "AI search AI" }).press("Enter");
  await expect(taps).toHaveText("1");
  const news = page.getByRole("region", { name: "Flat" }).getByRole("button", { name: "News Sponsored" });
  // Pressed for 600 ms it counts as held, and letting go adds no tap: the count stays at 1 until
  // `Delete` makes it 2.
  await news.click({ delay: 600 });
  await expect(taps).toHaveText("1");
  await page.getByRole("button", { name: "Delete" }).last().click();
  await expect(taps).toHaveText("2");
});

test("the chosen tab comes into sight, with the line below it", async ({ page, openDemo }) => {
  await openDemo("Tabs");
  const tabs = page.getByRole("button", { name: /Documentaries|Sports/ });
  await expect(tabs.last()).not.toBeInViewport();
  await tabs.first().press("Enter");
  await expect(tabs.first()).toHaveAttribute("aria-current", "true");
  // Rounded, so that fractions of a pixel don't spoil the comparison: a tab at 150 with a width of
  // 112 has its middle at 206.
  const middle = async (element: Locator) => {
    const { x, width } = (await element.boundingBox())!;
    return Math.round(x + width / 2);
  };
  await expect.poll(() => middle(tabs.first())).toBe(206);
  const line = page.locator("[class*=underline]").first();
  await expect.poll(async () => Math.abs((await middle(line)) - 206)).toBeLessThan(2);

  // Also in a list that comes later than its choice.
  await page.getByRole("button", { name: "Load" }).click();
  await expect(page.getByRole("button", { name: "News" }).last()).toBeInViewport();
});

test("a carousel is swiped and steered by keys, and its buttons mean the slide that is shown", async ({
  page,
  openDemo,
}) => {
  await openDemo("Carousel");
  const carousel = page.locator("section").first();
  const log = page.getByRole("region", { name: "Try" }).getByRole("status");
  // On a busy machine the mouse may seem to rest before it lets go.
  await expect(async () => {
    await swipe(page, carousel, -150);
    await expect(log).toHaveText("slide 1", { timeout: 500 });
  }).toPass();
  // Two steps back from slide 1 end at slide 3, so the carousel goes round at its beginning.
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("ArrowLeft");
  await expect(log).toHaveText("slide 3");
  await expect(carousel).toContainText("Its picture is lost");
  // The button has to speak for slide 3, which is in sight now, and not for one shown before it.
  await carousel.getByRole("button", { name: "Details" }).click();
  await expect(log).toHaveText("details 3");
});

test("a preview opens by itself, says what it is, and leads on to the next slide", async ({ page, openDemo }) => {
  await openDemo("Carousel");
  await page.getByRole("button", { name: "Previews" }).click();
  const carousel = page.locator("section").first();
  await expect(carousel).toContainText("Trailer");
  await page.getByRole("button", { name: "Unmute" }).click();
  // Names match by part and without regard to case, so `Mute` would find `Unmute` as well if it
  // weren't `exact`.
  await expect(page.getByRole("button", { name: "Mute", exact: true })).toBeVisible();
  // Nobody swipes in this test: the carousel gets to slide 1 by itself.
  await expect(page.getByRole("region", { name: "Try" }).getByRole("status")).toHaveText("slide 1");
});
