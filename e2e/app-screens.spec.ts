/*
 * Walks through the app's own screens: the first run, settings, bookmarks, tabs and history.
 * FakeSite serves the pages to visit and records each request, which is how the tests know that a
 * page was really loaded, as the app shows it only as a picture. Restarts and reopened screens
 * tell what is stored from what is merely on display. The last test starts a browser of its own,
 * because it needs scrollbars that take up room.
 */
import { chromium, type Page } from "@playwright/test";
import { expect, type FakeSite, searchFieldOf, test } from "./app.ts";
import { tapTwice } from "./quick-taps.ts";

// Without motion: a screen that slides away would be found beside the new one.
test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

const button = (app: Page, name: string) => app.getByRole("button", { name, exact: true });
/**
 * Not an exact name, so the button is found even if its name says more than "Tabs".
 */
const tabCount = (app: Page) => app.getByRole("button", { name: "Tabs" });

/** Types into the new-tab page. */
async function type(app: Page, text: string): Promise<void> {
  await searchFieldOf(app).fill(text);
  await app.keyboard.press("Enter");
}

/**
 * The exact name keeps "Bookmark", which adds one, apart from "Bookmarks", which lists them.
 */
async function openFromMenu(app: Page, section: string): Promise<void> {
  await button(app, "Menu").tap();
  await app.getByRole("dialog").getByRole("button", { name: section, exact: true }).tap();
}

/**
 * Puts the page on the site and returns its full address, ready to be typed into the app.
 */
function page(site: FakeSite, path: string, title: string): string {
  return site.page(path, `<meta name="viewport" content="width=device-width"><title>${title}</title>`);
}

test.describe("somebody new", () => {
  test.use({ newcomer: true });

  test("agrees, chooses a search engine, searches, bookmarks, and finds it all after a restart", async ({
    app,
    host,
    site,
  }) => {
    await button(app, "Agree and continue").tap();
    await button(app, "Next").tap();
    await button(app, "Next").tap();
    await button(app, "Get started").tap();

    await openFromMenu(app, "Settings");
    await app.getByRole("button", { name: /^Search engine/ }).tap();
    await button(app, "Add search engine").tap();
    await app.getByLabel("Name").fill("Own search");
    // The app has to put the typed words in place of {q}. The site ignores the query when it looks
    // up a page, so "/find" answers any search.
    await app.getByLabel("Search URL").fill(`${page(site, "/find", "Found")}?q={q}`);
    await app.getByRole("checkbox", { name: "Make this the default" }).tap();
    await button(app, "Save").tap();
    await expect(app.getByRole("button", { name: "Own search" })).toContainText("Default");
    await button(app, "Back").tap();
    await expect(app.getByRole("button", { name: /^Search engine/ })).toContainText("Own search");
    await button(app, "Back").tap();

    await type(app, "cloud shapes");
    // A space in a query may be written as "+" or "%20", and both are accepted.
    await expect.poll(() => site.requests.join()).toMatch(/\/find\?q=cloud(\+|%20)shapes/);
    await button(app, "Home").tap();
    await type(app, page(site, "/clouds", "All clouds"));
    await expect.poll(() => site.requests).toContain("/clouds");
    await openFromMenu(app, "Bookmark");
    await expect(app.getByText("Bookmarked")).toBeVisible();
    await expect(tabCount(app)).toHaveText("2");

    await host.stop();
    await host.startAgain();
    // Forgets the visits from before the restart, so that "/clouds" below can only come from the
    // tab that was brought back.
    site.requests.length = 0;
    await app.goto(host.address);
    await expect(tabCount(app)).toHaveText("2");
    await expect.poll(() => site.requests).toContain("/clouds");
    await openFromMenu(app, "Bookmarks");
    // The title "All clouds" has no slash, so this finds the bookmark by its address.
    await app.getByRole("button", { name: "/clouds" }).tap();
    // The restored tab made the first request and the bookmark the second.
    await expect.poll(() => site.requests.filter((path) => path === "/clouds")).toHaveLength(2);
  });

  test("who disagrees isn't taken for somebody who has agreed", async ({ app }) => {
    await button(app, "Disagree and exit").tap();
    await button(app, "Start again").tap();
    await expect(button(app, "Agree and continue")).toBeVisible();
  });
});

test.describe("on a phone", () => {
  test.use({ isMobile: true, viewport: { width: 412, height: 900 } });

  test("the screen below is drawn again when the one above has gone", async ({ app }) => {
    await button(app, "Menu").tap();
    await app.getByRole("dialog").getByRole("button").last().tap();
    await button(app, "Back").tap();
    await expect(button(app, "Menu")).toBeVisible();
  });
});

test("history is searched as it is written, and only goes when the person means it", async ({ app, site }) => {
  // The titles are chosen so that a search that took "%" as a wildcard would find both: "50"
  // followed by anything fits "500 off" too.
  for (const [path, title] of [
    ["/a", "500 off"],
    ["/b", "50% off"],
  ] as const) {
    await type(app, page(site, path, title));
    // Going home before the page was asked for could leave it out of the history.
    await expect.poll(() => site.requests).toContain(path);
    await button(app, "Home").tap();
  }
  await openFromMenu(app, "History");
  const entries = app.getByRole("button", { name: /^\d+%? off/ });
  await expect(entries).toHaveCount(2);
  await app.getByLabel("Search history").fill("50%");
  // Given a list, this also checks the number of entries, so "500 off" must be gone.
  await expect(entries).toContainText(["50% off"]);
  await app.getByLabel("Search history").fill("");

  await button(app, "Clear").tap();
  // The button that confirms can't be pressed at once, and leaving with Escape must keep both
  // entries.
  await expect(app.getByRole("alertdialog").getByRole("button", { name: "Available in" })).toBeDisabled();
  await app.keyboard.press("Escape");
  await expect(app.getByRole("alertdialog")).toBeHidden();
  await expect(entries).toHaveCount(2);
  // The second of two quick taps must not take the next entry along: of 2 entries 1 stays, not 0.
  await tapTwice(button(app, "Delete").first(), () => expect(entries).toHaveCount(1));
  await button(app, "Back").tap();
  // Opening the screen afresh shows that the entry is gone from what is stored, not just from the
  // list on display.
  await openFromMenu(app, "History");
  await expect(entries).toHaveCount(1);
  await button(app, "Back").tap();

  await openFromMenu(app, "Settings");
  await app.getByRole("button", { name: "Clear browsing data" }).tap();
  await button(app, "Clear data").tap();
  await expect(app.getByText("Browsing data cleared")).toBeVisible();
  await button(app, "Back").tap();
  await openFromMenu(app, "History");
  await expect(app.getByText("No history yet")).toBeVisible();
});

test("where scrollbars take room, the tabs stand still also in a window that has just enough of it", async ({
  host,
  launchOptions,
}) => {
  // Playwright hides scrollbars in a headless browser unless this argument is left out. The
  // browser closes when the test ends, even if it fails.
  await using browser = await chromium.launch({ ...launchOptions, ignoreDefaultArgs: ["--hide-scrollbars"] });
  const app = await browser.newPage({
    viewport: { width: 420, height: 300 },
    locale: "en-US",
    reducedMotion: "reduce",
  });
  await app.goto(host.address);
  await tabCount(app).click();
  const list = app.getByRole("list").filter({ has: button(app, "Home") });
  // How many pixels of the list don't fit. With 260 of content in a view of 200, 60 are missing,
  // and the window becomes 300 + 60 + 4 = 364 high, which leaves 4 to spare.
  const missing = await list.evaluate(({ parentElement: view }) => view!.scrollHeight - view!.clientHeight);
  await app.setViewportSize({ width: 420, height: 300 + missing + 4 });
  // Measures a tab's width over 20 frames. A scrollbar that came and went would make it switch
  // between two values, and the set would then hold 2 instead of 1.
  const widths = await list.evaluate(async (element) => {
    const seen = new Set<number>();
    for (let frames = 0; frames < 20; frames++) {
      await new Promise(requestAnimationFrame);
      seen.add(element.firstElementChild!.clientWidth);
    }
    return seen.size;
  });
  expect(widths).toBe(1);
});
