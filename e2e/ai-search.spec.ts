/*
 * Asks the app's AI search for a title, once in words and once with a picture, and opens what it
 * finds. Results are drawn on a web page that the app shows as a picture, so openFirstTitle taps a
 * fixed point until the title's heading appears in the app itself.
 */
import type { Page } from "@playwright/test";
import { expect, searchFieldOf, tapPageUntil, test } from "./app.ts";

test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

const aiModeOf = (app: Page) => app.getByRole("tab", { name: "AI Search" });

async function openFirstTitle(app: Page, title: string): Promise<void> {
  // The home page, which may show the same title, gives way to the search first.
  await app.getByRole("button", { name: "Address bar: AI Search" }).waitFor();
  // The point has to lie on the first result, so a change to the layout of the results page may
  // call for another one.
  await tapPageUntil(app, app.getByRole("heading", { name: title }), { x: 200, y: 140 });
}

test("a title is found by what one says of it, and opens in the app; incognito sends no question", async ({
  app,
  cloud,
}) => {
  const button = (name: string | RegExp) => app.getByRole("button", { name });
  await aiModeOf(app).tap();
  await app.getByRole("textbox", { name: /^What to watch/ }).fill("a mystery by the sea");
  await app.keyboard.press("Enter");
  await openFirstTitle(app, "North of the Light");
  await button("Play").waitFor();
  await button("Back").first().tap();

  // Emptied here so that the check at the end sees only what was asked from the incognito tab on.
  cloud.requests.length = 0;
  await button(/^Tabs/).tap();
  await app.getByRole("tab", { name: /^Incognito/ }).tap();
  await button("New incognito tab").last().tap();
  await searchFieldOf(app).waitFor();
  await expect(aiModeOf(app)).toBeHidden();
  await button("Menu").tap();
  await app.getByText("AI Search").tap();
  await expect(button(/AI Search$/)).toBeVisible();
  expect(cloud.requests).not.toContain("GET /media/search");
});

test("a picture finds the article that it belongs to", async ({ app }) => {
  await aiModeOf(app).tap();
  await app.getByRole("button", { name: /^Search by image/ }).tap();
  // Listening starts before the tap, as the event could otherwise pass unnoticed.
  const choosing = app.waitForEvent("filechooser");
  await app.getByText("Choose from gallery").tap();
  await (await choosing).setFiles("cloud/feed/pictures/bees-tall.webp");
  await openFirstTitle(app, "How a bee tells the others where the flowers are");
  await app.getByRole("button", { name: "Read" }).waitFor();
});
