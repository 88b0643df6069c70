/*
 * Follows one account over two devices that share a cloud: a tab and a bookmark made on the first
 * must show up on the second. Each device is an app host with a browser page of its own. The
 * second signs in only after the cloud has received both uploads from the first.
 */
import type { Page } from "@playwright/test";
import { AppHost, expect, test } from "./app.ts";

// Without motion: a screen that slides away would be found beside the new one.
test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

/**
 * Exact, because "Bookmark" would otherwise match "Bookmarks" as well.
 */
const button = (app: Page, name: string) => app.getByRole("button", { name, exact: true });

async function signIn(app: Page): Promise<void> {
  await button(app, "Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
  await app.getByLabel("Username", { exact: true }).fill("mira");
  await app.getByLabel("Password", { exact: true }).fill("a long password");
  await app.getByLabel("Password", { exact: true }).press("Enter");
  await expect(app.getByRole("heading", { name: "mira" })).toBeVisible();
}

/** Puts the app away and takes it out again, as one does with a phone. */
async function lookAway(app: Page): Promise<void> {
  await app.evaluate(() => {
    for (const hidden of [true, false]) {
      // An own property hides the browser's getter. It must be configurable, or the second round
      // couldn't set it back to false.
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    }
  });
}

test("what is open and bookmarked on one device is a tap away on the other", async ({
  app,
  host,
  cloud,
  site,
  browser,
}) => {
  const device = { id: "a".repeat(32), name: "", platform: "android" };
  const account = { username: "mira", password: "a long password", device };
  // The account is made directly at the cloud, so that both devices sign in to one that exists.
  expect((await cloud.call("POST", "/api/v1/account/register", { body: account })).status).toBe(200);
  await signIn(app);
  await host.openElsewhere(site.page("/aurora", "<title>Aurora forecast</title>"));
  await expect(button(app, "Address bar: 127.0.0.1")).toBeVisible();
  // The menu has the title that is known when it opens, while the switcher follows it.
  await app.getByRole("button", { name: "Tabs" }).tap();
  await app.getByText("Aurora forecast").tap();
  await button(app, "Menu").tap();
  await expect(app.getByText("Aurora forecast")).toBeVisible();
  await button(app, "Bookmark").tap();
  await expect(app.getByText("Bookmarked")).toBeVisible();
  await lookAway(app);
  // The requests arrive some time after the app was put away, so they are polled for. Going on
  // earlier could leave the second device with nothing to fetch.
  await expect.poll(() => cloud.requests).toContain("POST /api/v1/sync/bookmarks/batch");
  await expect.poll(() => cloud.requests).toContain("PUT /api/v1/sync/tabs/device");

  // The same cloud folder is what connects this host with the first one.
  const otherHost = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const other = await browser.newPage({ hasTouch: true, reducedMotion: "reduce" });
  try {
    await other.goto(otherHost.address);
    await signIn(other);
    await other.getByText("Tabs from other devices").tap();
    await other.getByText("Aurora forecast").tap();
    await expect(button(other, "Address bar: 127.0.0.1")).toBeVisible();
    await button(other, "Menu").tap();
    await button(other, "Bookmarks").tap();
    await expect(other.getByRole("button", { name: "Aurora forecast" })).toBeVisible();
  } finally {
    // Runs after a failure too, so that neither the page nor the second host outlives the test.
    await other.close();
    await otherHost.dispose();
  }
});
