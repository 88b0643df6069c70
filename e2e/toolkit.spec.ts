import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { test as base, expect, type Locator, type Page } from "@playwright/test";
import react from "@vitejs/plugin-react";
import { createServer } from "vite";

/** The toolkit's gallery, served for itself: what a browser must do is tried without the app. */
const test = base.extend<object, { galleryAddress: string }>({
  galleryAddress: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads the names from the pattern.
    async ({}, use) => {
      const cacheDir = await mkdtemp(path.join(os.tmpdir(), "gallery-"));
      const server = await createServer({
        configFile: false,
        root: path.join(import.meta.dirname, "../src/toolkit/gallery"),
        cacheDir,
        plugins: [react()],
        server: { host: "127.0.0.1", port: 0, hmr: false, watch: null },
        logLevel: "error",
      });
      await server.listen();
      await use(server.resolvedUrls!.local[0]!);
      await server.close();
      await rm(cacheDir, { recursive: true, force: true });
    },
    { scope: "worker" },
  ],
});

test.use({ viewport: { width: 412, height: 900 } });
test.beforeEach(({ page, galleryAddress }) => page.goto(galleryAddress));

/** The page with this title, whether it can be seen or not. */
function pageNamed(page: Page, title: string): Locator {
  return page.locator("main", { has: page.locator("h1", { hasText: new RegExp(`^${title}$`) }) });
}

test("a covered page keeps its state, scroll position and focus, and isn't drawn again", async ({ page }) => {
  const home = pageNamed(page, "home");
  await home.getByLabel("home field").fill("kept");
  await home.evaluate((element) => element.scrollTo(0, 40));
  const drawn = Number(await home.getAttribute("data-drawn"));

  await home.getByRole("button", { name: "Open page" }).focus();
  await page.keyboard.press("Enter");
  await expect(pageNamed(page, "home.1")).toBeVisible();
  await expect(home).toBeHidden();
  for (let i = 0; i < 8; i++) {
    await page.keyboard.press("Tab");
    expect(await home.evaluate((element) => element.contains(document.activeElement))).toBe(false);
  }
  expect(Number(await home.getAttribute("data-drawn"))).toBe(drawn);

  await pageNamed(page, "home.1").getByRole("button", { name: "Close with an answer" }).click();
  await expect(pageNamed(page, "home.1")).toHaveCount(0);
  await expect(home.getByText("Answer: from home.1")).toBeVisible();
  await expect(home.getByRole("button", { name: "Open page" })).toBeFocused();
  await expect(home.getByLabel("home field")).toHaveValue("kept");
  expect(await home.evaluate((element) => element.scrollTop)).toBe(40);
});
