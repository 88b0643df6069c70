/*
 * Drives the toolkit's gallery in a real browser and checks what depends on one: focus, touch,
 * history, frames, canvases, measured text and full screen. A worker starts one gallery server,
 * and every test loads it afresh before opening the demo it needs. Tests that depend on the time
 * between taps send touch events with timestamps of their own, so a slow machine doesn't change
 * their outcome.
 */
import { expect, type Locator, type Page } from "@playwright/test";
import sharp from "sharp";
import { serveGallery } from "./gallery-server.ts";
import { test as base } from "./page-console.ts";

/** What only a browser can show, tried on the toolkit's gallery. */
const test = base.extend<object, { galleryAddress: string }>({
  galleryAddress: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
    async ({}, use) => {
      // Code before `use` runs once for the worker, and code after it once the worker's tests are
      // done.
      const gallery = await serveGallery("src/toolkit/gallery");
      await use(gallery.address);
      await gallery.close();
    },
    { scope: "worker" },
  ],
});

// One after the other: they are short, and share one gallery.
test.describe.configure({ mode: "default" });
// Two device pixels for each CSS pixel: the canvas sizes expected below are in device pixels.
test.use({ deviceScaleFactor: 2 });
test.beforeEach(({ page, galleryAddress }) => page.goto(galleryAddress));

/** The page with this title, whether it can be seen or not. */
function pageNamed(page: Page, title: string): Locator {
  // Found by tag, since a search by role passes over hidden pages. The anchors keep "Pages" from
  // matching "Pages.1".
  return page.locator("main", { has: page.locator("h1", { hasText: new RegExp(`^${title}$`) }) });
}

async function openDemo(page: Page, name: string): Promise<Locator> {
  await page.getByRole("button", { name, exact: true }).click();
  // The old page is hidden only when the new one has taken its place, so tests start after the
  // change of pages.
  await expect(pageNamed(page, "Toolkit")).toBeHidden();
  return pageNamed(page, name);
}

test("a covered page keeps its state, scroll position and focus, and isn't drawn again", async ({ page }) => {
  const first = await openDemo(page, "Pages");
  await first.getByLabel("Field").fill("kept");
  await first.evaluate((element) => element.scrollTo(0, 40));
  // Compared again while the page is covered: the same value means that it wasn't drawn in
  // between.
  const drawn = await first.getAttribute("data-drawn");

  await first.getByRole("button", { name: "Open page" }).focus();
  await page.keyboard.press("Enter");
  await expect(first).toBeHidden();
  // Several steps, so that the focus would get into the covered page if anything there could still
  // take it.
  for (let i = 0; i < 8; i++) {
    await page.keyboard.press("Tab");
    expect(await first.evaluate((element) => element.contains(document.activeElement))).toBe(false);
  }
  expect(await first.getAttribute("data-drawn")).toBe(drawn);

  await pageNamed(page, "Pages.1").getByRole("button", { name: "Close with an answer" }).click();
  await expect(first.getByText("Answer: from Pages.1")).toBeVisible();
  await expect(pageNamed(page, "Pages.1")).toHaveCount(0);
  // The button had the focus when the page was covered, and gets it back without a press.
  await expect(first.getByRole("button", { name: "Open page" })).toBeFocused();
  await expect(first.getByLabel("Field")).toHaveValue("kept");
  expect(await first.evaluate((element) => element.scrollTop)).toBe(40);
});

/** Taps a place so many milliseconds after `start`, however long the test takes. */
async function fingerAt(page: Page, start: number, { x, y }: { x: number; y: number }) {
  const input = await page.context().newCDPSession(page);
  await input.send("Emulation.setTouchEmulationEnabled", { enabled: true });
  // The browser takes the time of a touch from the event, in seconds. A `time` of 200 means 0.2
  // seconds after `start`, even if the call goes out later.
  return async (time: number) => {
    const at = { timestamp: (start + time) / 1000 };
    // The same 9 pixels from the corner as the click in the first test that uses this, so the taps
    // land on the same spot.
    const touchPoints = [{ x: x + 9, y: y + 9 }];
    await input.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints, ...at });
    await input.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [], ...at });
  };
}

test("a page says its name as it opens, and a second tap isn't for it", async ({ page }) => {
  const first = await openDemo(page, "Pages");
  const button = first.getByRole("button", { name: "Open page" });
  // Once it has come to rest.
  await button.click({ trial: true });
  const start = Date.now();
  await button.click({ position: { x: 9, y: 9 } });
  await expect(page.getByRole("group", { name: "Pages.1" })).toBeVisible();
  const tap = await fingerAt(page, start, (await button.boundingBox())!);
  // Each tap follows the one before by 200 ms. Even the last, 800 ms after the click, belongs to
  // the same run of taps and opens nothing.
  for (const time of [200, 400, 600, 800]) await tap(time);
  await expect(pageNamed(page, "Pages.1.1")).toHaveCount(0);
  // After a pause it means the page.
  await expect(async () => {
    // Adds up to the present time. Each new try comes later, until the pause since the last tap is
    // long enough.
    await tap(Date.now() - start);
    await expect(pageNamed(page, "Pages.1.1")).toBeVisible({ timeout: 1000 });
  }).toPass();
  // A key isn't a second tap, so it works at once after one.
  await pageNamed(page, "Pages.1.1").getByRole("button", { name: "Open page" }).press("Enter");
  await expect(pageNamed(page, "Pages.1.1.1")).toBeVisible();
});

test("a second tap on what the first has closed isn't for what lay beneath", async ({ page }) => {
  const below = await openDemo(page, "Pages");
  const ask = below.getByRole("button", { name: "Ask" });
  const popup = page.getByRole("dialog");
  await ask.click({ trial: true });
  // Opened by a key, so that the tap at 0 is the first touch.
  await ask.press("Enter");
  await expect(popup).toBeVisible();
  const tap = await fingerAt(page, Date.now(), (await ask.boundingBox())!);
  // The popup lies over the button now, so this tap closes it. The next one, at the same place,
  // would reach the button and open it again.
  await tap(0);
  await expect(popup).toHaveCount(0);
  await tap(200);
  // Gives the page time to react. Otherwise the count could be 0 merely because the popup hadn't
  // opened yet.
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
  await expect(popup).toHaveCount(0);
  // 800 ms after the last tap, this one is meant for the button again.
  await tap(1000);
  await expect(popup).toBeVisible();
});

test("a popup closes by its barrier, Escape and back unless its guard refuses", async ({ page }) => {
  const below = await openDemo(page, "Pages");
  const popup = page.getByRole("dialog");
  // Functions, because each way is tried twice in a round: first while the guard refuses, then
  // when it lets go.
  const waysOut = [
    () => page.mouse.click(200, 20),
    () => page.keyboard.press("Escape"),
    () => page.evaluate(() => history.back()),
  ];
  for (const leave of waysOut) {
    await below.getByRole("button", { name: "Ask" }).click();
    await popup.getByRole("checkbox").check();
    await leave();
    // One refusal in every round: the count starts anew with each popup.
    await expect(popup.getByText("Refused 1 times")).toBeVisible();
    await popup.getByRole("checkbox").uncheck();
    await leave();
    await expect(popup).toHaveCount(0);
    await expect(below.getByText("Answer: nothing")).toBeVisible();
  }
  // A single step back leaves the demo, so the popups closed before have left no entries of their
  // own in the history.
  await page.evaluate(() => history.back());
  await expect(pageNamed(page, "Toolkit")).toBeVisible();
});

test("a note lies over every page and takes only its own presses", async ({ page }) => {
  const demo = await openDemo(page, "Pages");
  await demo.getByRole("button", { name: "Show note" }).click();
  // The note is already showing, and this press must still get through to the page beneath.
  await demo.getByRole("button", { name: "Open page" }).click();
  await expect(pageNamed(page, "Pages.1")).toBeVisible();
  await page.getByRole("button", { name: "Note from Pages" }).click();
  await expect(page.getByRole("button", { name: "Note from Pages" })).toHaveCount(0);
});

test("back leaves the pane's page before the page that holds the pane", async ({ page }) => {
  await page.getByRole("button", { name: "Panes" }).click();
  await page.getByRole("button", { name: "First" }).click();
  await page.getByRole("button", { name: "Second" }).click();
  // The second item replaces the first in the pane instead of covering it. That is why one Escape
  // is enough to empty the pane.
  await expect(pageNamed(page, "First")).toHaveCount(0);
  await page.keyboard.press("Escape");
  await expect(page.getByText("Pick an item")).toBeVisible();
  await page.keyboard.press("Escape");
  await expect(pageNamed(page, "Toolkit")).toBeVisible();
});

test("nothing asks for frames at rest, nor for a page that is covered", async ({ page, galleryAddress }) => {
  // An init script only reaches documents loaded after it, and the gallery is already open. Hence
  // the second `goto` below.
  await page.addInitScript(() => {
    const request = window.requestAnimationFrame;
    window.requestAnimationFrame = (callback) => {
      // The count is kept on the root element, where the test can read it from outside.
      document.documentElement.dataset.frames = String(Number(document.documentElement.dataset.frames ?? 0) + 1);
      return request(callback);
    };
  });
  await page.goto(galleryAddress);
  const frames = () => page.evaluate(() => Number(document.documentElement.dataset.frames ?? 0));
  const framesInAWhile = async () => {
    const before = await frames();
    await page.waitForTimeout(200);
    return (await frames()) - before;
  };
  const demo = await openDemo(page, "Motion");
  // Polled, because the change of pages may still be asking for frames at first.
  await expect.poll(framesInAWhile).toBe(0);

  const art = demo.getByTestId("art");
  expect(await art.getAttribute("data-paints")).toBe("1");
  expect(await art.locator("canvas").evaluate((canvas: HTMLCanvasElement) => canvas.width)).toBe(200);
  await demo.getByRole("button", { name: "Change colour" }).click();
  await expect(art).toHaveAttribute("data-paints", "2");

  await demo.getByRole("button", { name: "Run" }).click();
  // A low bar for slow machines: at 60 frames a second, 200 ms would give about 12.
  expect(await framesInAWhile()).toBeGreaterThan(2);
  await demo.getByRole("button", { name: "Cover" }).click();
  await expect.poll(framesInAWhile).toBe(0);
  await page.keyboard.press("Escape");
  await expect(demo).toBeVisible();
  // The motion goes on by itself when the page is uncovered, without another press of "Run".
  expect(await framesInAWhile()).toBeGreaterThan(2);
});

test("pictures are decoded no larger than shown, and an old one stays until the new one is there", async ({ page }) => {
  const demo = await openDemo(page, "Pictures");
  const large = demo.getByRole("img", { name: "Large" });
  await expect(large).toBeVisible();
  const look = (picture: Locator) =>
    picture.evaluate((element) => {
      const canvas = element as HTMLCanvasElement;
      // The first of four values, the red of the middle pixel. It tells the old picture from the
      // new one.
      const [red] = canvas.getContext("2d")!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data;
      return [canvas.width, canvas.height, red];
    });
  // 384 by 192 device pixels are 192 by 96 CSS pixels at this scale.
  expect(await look(large)).toEqual([384, 192, 0xde]);
  const vector = demo.getByRole("img", { name: "Vector" });
  await expect(vector).toBeVisible();
  expect(await look(vector)).toEqual([192, 192, 0x3e]);
  await expect(demo.getByText("No picture")).toBeVisible();
  await demo.getByRole("button", { name: "Change" }).click();
  // The picture must be visible right after the change, while the poll below still waits for the
  // new colour.
  await expect(large).toBeVisible();
  await expect.poll(() => look(large)).toEqual([384, 192, 0x3e]);
});

test("a picture takes no memory once it has left the page", async ({ page }) => {
  const demo = await openDemo(page, "Pictures");
  // A handle holds on to the element itself. A locator would search the page and find nothing once
  // it has been removed.
  const picture = await demo.getByRole("img", { name: "Large" }).elementHandle();
  await page.keyboard.press("Escape");
  // A canvas of width 0 has no pixels left to hold.
  await expect.poll(() => picture!.evaluate((canvas) => (canvas as HTMLCanvasElement).width)).toBe(0);
});

test("a small file whose picture would fill the memory isn't decoded", async ({ page }) => {
  // 121 million pixels, which at 4 bytes each would take 484 MB decoded, while a single colour
  // makes a small JPEG.
  const blank = sharp({ create: { width: 11_000, height: 11_000, channels: 3, background: "red" } });
  const body = await blank.jpeg().toBuffer();
  // Must be in place before the demo opens, as that is when the picture is requested.
  await page.route("**/huge.jpg", (route) => route.fulfill({ contentType: "image/jpeg", body }));
  const demo = await openDemo(page, "Pictures");
  await expect(demo.getByText("Too large")).toBeVisible();
});

test("a measured text is as large as the drawn one", async ({ page }) => {
  const demo = await openDemo(page, "Texts");
  const [narrow, whole] = await Promise.all(
    ["narrow", "whole"].map((id) =>
      demo.getByTestId(id).evaluate((element) => {
        const { width, height } = element.getBoundingClientRect();
        // `measured` is what the toolkit worked out, and the box is what the browser really drew.
        return { measured: JSON.parse(element.dataset.measured!), width, height };
      }),
    ),
  );
  expect(narrow!.measured.height).toBe(narrow!.height);
  // A line is 21 pixels high, so a box of 63 would have to be measured as 3 lines.
  expect(narrow!.measured.lines).toBe(narrow!.height / 21);
  // Widths can be fractions of a pixel: a difference below 0.05 passes.
  expect(whole!.measured.width).toBeCloseTo(whole!.width, 1);
  expect(whole!.measured.lines).toBe(1);
});

test("of all keys, the browser around the app gets only those that do something to a text", async ({ page }) => {
  await page.evaluate(() => {
    document.title = "";
    // On the window, a bubbling key arrives last, after the app has had its chance to prevent it.
    // The title collects those that got through, leaving out the modifier keys themselves.
    addEventListener("keydown", ({ key, code, defaultPrevented }) => {
      if (!defaultPrevented && !/^(Control|Shift|Alt)/.test(code)) document.title += key;
    });
  });
  const foreign = "Control+w Control+r Control+9 Control+F4 Control+Shift+c Control+Shift+Delete Alt+f Alt+Home F12";
  for (const key of foreign.split(" ")) await page.keyboard.press(key);
  for (const key of ["x", "Control+a", "Control+Shift+V", "Shift+Home"]) await page.keyboard.press(key);
  // One entry for each of the four keys that edit or select text, and nothing from the foreign
  // ones.
  expect(await page.title()).toBe("xaVHome");
});

test("the device's facts follow the device, and timers run on their own thread", async ({ page }) => {
  const demo = await openDemo(page, "Device");
  const facts = async () => JSON.parse((await demo.getByTestId("facts").textContent())!);
  expect(await facts()).toMatchObject({ platform: "android", formFactor: "phone", width: 412, pixelRatio: 2 });
  // Changed while the demo is open, so the facts must follow without a reload.
  await page.emulateMedia({ colorScheme: "dark", reducedMotion: "reduce" });
  await page.setViewportSize({ width: 900, height: 412 });
  await expect.poll(facts).toMatchObject({ brightness: "dark", reducedMotion: true, width: 900, height: 412 });
  expect(page.workers()).toHaveLength(1);
  await demo.getByRole("button", { name: "Start beats" }).click();
  await expect.poll(async () => Number(await demo.getByTestId("beats").textContent())).toBeGreaterThan(3);
});

test("full screen that is left before it has begun doesn't stay", async ({ page }) => {
  const demo = await openDemo(page, "Device");
  // Not awaited yet: the page has to be listening before the button is pressed, or the first
  // change could be missed.
  const changes = page.evaluate(async () => {
    // One change for entering and one for leaving. Only after both does the element tell the final
    // state.
    for (let i = 0; i < 2; i++) await new Promise((next) => document.addEventListener("fullscreenchange", next));
    return document.fullscreenElement;
  });
  await demo.getByRole("button", { name: "Full screen and back at once" }).click();
  expect(await changes).toBeNull();
});
