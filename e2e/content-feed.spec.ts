/*
 * Follows a person through the feed of the home page on a narrow touch screen: finding and keeping
 * a title, reading an article, choosing channels. The cloud's answers are replaced or the cloud is
 * stopped where a test needs it, and the site's list of requests shows which pages were really
 * opened.
 */
import type { Page } from "@playwright/test";
import { expect, searchFieldOf, test } from "./app.ts";

test.use({ viewport: { width: 412, height: 900 }, hasTouch: true });

const button = (app: Page, name: string | RegExp) => app.getByRole("button", { name }).last();
/**
 * The channels' section is known by the one thing in it that is marked as current, the chosen tab.
 */
const feedOf = (app: Page) => app.locator("section:has([aria-current])");

test("a title is found, kept and there again after a restart, and the feed needs no network to begin", async ({
  app,
  host,
  cloud,
}) => {
  await searchFieldOf(app).fill("deep");
  await app.getByRole("region", { name: "Related titles" }).getByRole("button", { name: "Deep Letters" }).click();
  await expect(app.getByRole("heading", { name: "Deep Letters" })).toBeVisible();
  await expect(app.getByRole("button", { name: "8", exact: true })).toBeVisible();
  await button(app, "Add to favorites").click();
  await button(app, "Back").click();
  // The next title may be what they look for.
  await expect(searchFieldOf(app)).toHaveValue("deep");
  await button(app, "Series").click();
  await expect(button(app, /^Fog Harbour/)).toBeVisible();

  // With the cloud gone before the host starts again, whatever shows afterwards must have been
  // stored.
  await cloud.stop();
  await host.stop();
  await host.startAgain();
  await app.goto(host.address);
  // The channel and the pictures that were there last.
  await expect(button(app, /^Fog Harbour/).locator("canvas")).toBeVisible();
  await button(app, "Favorites").click();
  await expect(button(app, /^Deep Letters/)).toBeVisible();
});

test("who comes back from something to read is where they were; no action leads anywhere but to the web", async ({
  app,
  cloud,
  site,
}) => {
  const answer = (target: string) => JSON.stringify({ action: { kind: "read", target } });
  const article = button(app, /^Why does the air smell/);
  await article.scrollIntoViewIfNeeded();
  // Measured after the scrolling, since this is the position that has to be found again at the
  // end.
  const place = await article.boundingBox();
  cloud.fail("/feed/resolve", { body: answer("file:///etc/passwd") }, 1);
  await article.click();
  // The bad answer is for one request, so the next one is set up only after that request has come
  // in.
  await expect.poll(() => cloud.requests.filter((request) => request.endsWith("/feed/resolve")).length).toBe(1);

  cloud.fail("/feed/resolve", { body: answer(site.page("/rain", "<title>Rain</title><h1>Petrichor</h1>")) }, 1);
  // It may still be busy with the first answer.
  await expect(async () => {
    // Once the site was asked for the page, another click would have no article to hit, so the
    // retries stop clicking then.
    if (!site.requests.includes("/rain")) await article.click({ timeout: 1000 });
    await expect.poll(() => site.requests, { timeout: 1000 }).toContain("/rain");
  }).toPass();
  // The feed is seen for a moment yet while it makes room for the page.
  await expect(article).toHaveCount(0);
  await button(app, "Back").click();
  await expect.poll(async () => Math.abs((await article.boundingBox())!.y - place!.y)).toBeLessThan(1);
});

test("channels are chosen and ordered, those for adults only by adults", async ({ app }) => {
  // The typed address leads straight to a channel for adults, past the list of channels, and must
  // end at the question of age as well.
  await searchFieldOf(app).fill("page:feed/late");
  await searchFieldOf(app).press("Enter");
  await expect(button(app, "Confirm your age")).toBeVisible();
  await button(app, "Back").click();
  await button(app, "Manage channels").click();
  await button(app, "Remove Movies").click();
  // With Movies gone the order is Series, Anime, Clips; one step to the right makes it Anime,
  // Series, Clips.
  await button(app, "Remove Series").press("ArrowRight");
  await button(app, /^18\+ channels/).click();
  await button(app, /^Date of birth/).click();
  await button(app, "OK").click();
  await app.getByRole("checkbox").click();
  await button(app, "Confirm").click();
  await button(app, "Add Late night").click();
  await button(app, "Back").click();
  // Movies is in the pattern though it was removed: if its tab were still there, the list below
  // would have one entry too many.
  const tabs = feedOf(app).getByRole("button", { name: /^(For you|Movies|Series|Anime|Clips|Late night)$/ });
  await expect(tabs).toHaveText(["For you", "Anime", "Series", "Clips", "Late night"]);
  await button(app, "Late night").click();
  await expect(button(app, /^Midnight Open Mic/)).toBeVisible();

  // The next one to see it may be somebody else.
  await button(app, /^Tabs/).click();
  await button(app, /New tab/).click();
  await expect(button(app, "For you")).toHaveAttribute("aria-current");
});
