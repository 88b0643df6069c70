/*
 * Opens a page of the test site by its address and checks that taps, typing and scrolling reach
 * it. The page answers each of them with a request of its own, so the site's list of requests is
 * the evidence, whatever the canvas shows.
 */
import { expect, test } from "./app.ts";

test.use({ hasTouch: true });

test("a typed address opens the real page, which scrolls and takes taps and typing", async ({ app, site }) => {
  // The field fills the top 200 pixels and the button the next 200, so taps at heights of 100 and
  // 300 hit their middles.
  const address = site.page(
    "/page",
    `<meta name="viewport" content="width=device-width">
    <title>A page</title>
    <body style="margin: 0; height: 3000px">
    <input style="position: fixed; top: 0; width: 100%; height: 200px" onchange="fetch('/typed?' + this.value)">
    <button style="position: fixed; top: 200px; width: 100%; height: 200px" onclick="fetch('/tapped')"></button>
    <script>addEventListener("scroll", () => fetch("/scrolled"), { once: true })</script>`,
  );
  await app.getByLabel("Address").fill(address);
  await app.keyboard.press("Enter");
  await expect.poll(() => site.requests).toContain("/page");
  const view = (await app.locator("canvas").boundingBox())!;

  // The page may not be ready for input yet, so the tap is repeated until its request arrives.
  await expect(async () => {
    await app.touchscreen.tap(view.x + 200, view.y + 300);
    expect(site.requests).toContain("/tapped");
  }).toPass();
  await app.touchscreen.tap(view.x + 200, view.y + 100);
  // The keyboard comes up once the page has said that the field takes text.
  await expect(app.locator("textarea:focus, input:focus")).toBeAttached();
  await app.keyboard.type("hello");
  await app.keyboard.press("Enter");
  await expect.poll(() => site.requests).toContain("/typed?hello");
  await app.mouse.move(view.x + 200, view.y + 600);
  await app.mouse.wheel(0, 500);
  await expect.poll(() => site.requests).toContain("/scrolled");
});
