/*
 * Checks what fills or covers a page: sheets, dialogs, action sheets, navigation that adapts to
 * the width, panes and long lists. The tests open a demo, use it through `press` and `pullDown`,
 * and read from a status text what the component answered, or from the page what is still in
 * place. Layouts are tried on both sides of the width at which they change, such as 599 and 600.
 * Where a field must survive such a change, the test holds on to the element it found before.
 */
import { expect, type Page } from "@playwright/test";
import { test } from "./kit-gallery.ts";

// `pullDown` sends touch input, so the page has to be one that takes touch.
test.use({ hasTouch: true });

const answer = (page: Page) => page.getByRole("region", { name: "Answer" }).getByRole("status");
/** What is on its way out can't be pressed any more, but Playwright still finds it. */
const press = (page: Page, name: string) =>
  page.getByRole("button", { name, exact: true }).and(page.locator(":not([inert] *)")).click();

/** A finger that moves down by `distance` and rests before it lets go. */
async function pullDown(page: Page, x: number, y: number, distance: number): Promise<void> {
  // Playwright's own touchscreen can only tap, so the finger is moved through the DevTools
  // protocol. That ties this helper to Chromium.
  const devtools = await page.context().newCDPSession(page);
  // The protocol wants a `touchEnd` without points, which is what a call without `at` sends.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", at?: number) =>
    devtools.send("Input.dispatchTouchEvent", { type, touchPoints: at === undefined ? [] : [{ x, y: at }] });
  await touch("touchStart", y);
  // Moves in steps of 10 pixels, the first of them on the spot: a distance of 180 makes 19 moves.
  // A distance between two steps ends short, as 185 would stop at 180.
  for (let moved = 0; moved <= distance; moved += 10) await touch("touchMove", y + moved);
  // The rest takes the speed out of the movement, so that letting go counts by the distance pulled
  // and not as a flick.
  await page.waitForTimeout(150);
  await touch("touchEnd");
}

test("a sheet answers what was chosen, nothing when it is dismissed, and gives the focus back", async ({
  page,
  openDemo,
}) => {
  await openDemo("Sheets");
  await press(page, "Options");
  await page.getByRole("dialog", { name: "Pick an item" }).getByText("Item 2").click();
  await expect(answer(page)).toHaveText('Answer: "Item 2"');
  await expect(page.getByRole("button", { name: "Options" })).toBeFocused();
  await expect(page.getByRole("dialog")).toHaveCount(0);

  // Used twice: each of these has to dismiss an ordinary sheet, and none of them the one that must
  // be answered.
  const waysOut = [
    () => page.mouse.click(200, 60),
    () => page.keyboard.press("Escape"),
    () => pullDown(page, 200, 700, 180),
  ];
  for (const leave of waysOut) {
    await press(page, "Options");
    // It must have come in, or the finger would miss it.
    await page.getByText("Item 3").hover();
    await leave();
    await expect(answer(page)).toHaveText("Answer: nothing");
    await expect(page.getByRole("dialog")).toHaveCount(0);
  }
  await press(page, "Must be answered");
  await page.getByText("Are you of age?").hover();
  // All three are tried in a row without a look in between. That the button can be pressed
  // afterwards shows that the sheet is still there.
  for (const leave of waysOut) await leave();
  await press(page, "I am of age");
  await expect(answer(page)).toHaveText('Answer: "yes"');
});

test("a floating sheet that grows docks to the side with the same field, and what is typed in it", async ({
  page,
  openDemo,
}) => {
  await openDemo("Sheets", "platform=windows");
  await page.setViewportSize({ width: 1024, height: 700 });
  await press(page, "Form");
  const sheet = page.getByRole("dialog", { name: "Rename" });
  // A handle stays with this one element, while a locator would search anew and be content with a
  // replacement.
  const field = await sheet.getByLabel("New name").elementHandle();
  await field!.fill("kept");
  expect((await sheet.boundingBox())!.width).toBe(528);
  await press(page, "More lines");
  await press(page, "More lines");
  // Docked to the right edge over the full height: 664 + 360 is the window's width of 1024.
  await expect.poll(() => sheet.boundingBox()).toEqual({ x: 664, y: 0, width: 360, height: 700 });
  // An input taken out of the page still has its value, so `isConnected` is asked first: a
  // replaced field gives false instead of the text.
  expect(await field!.evaluate((input: HTMLInputElement) => input.isConnected && input.value)).toBe("kept");
  await sheet.getByRole("button", { name: "Save" }).click();
  await expect(answer(page)).toHaveText('Answer: "kept"');
});

test("dialogs: a dismissed question is a no, and danger can't be confirmed early", async ({ page, openDemo }) => {
  await openDemo("Dialogs", "locale=zh");
  await press(page, "Question");
  // The corner lies outside of the dialog, so this click dismisses the question.
  await page.mouse.click(10, 10);
  await expect(answer(page)).toHaveText("Answer: false");
  await press(page, "Question");
  await press(page, "确定");
  await expect(answer(page)).toHaveText("Answer: true");

  await press(page, "Countdown");
  // Found by its place, since its name changes while it counts down.
  const confirm = page.getByRole("alertdialog", { name: "Delete account?" }).getByRole("button").last();
  await expect(confirm).toBeDisabled();
  await expect(confirm).toHaveAccessibleName(/Available in \ds/);
  // `click()` waits until the button is enabled, and so sits out the countdown.
  await confirm.click();
  await expect(answer(page)).toHaveText("Answer: true");
});

test("a form is only taken when its texts are right, and keeps them until then", async ({ page, openDemo }) => {
  await openDemo("Dialogs");
  await press(page, "Two texts");
  // Sent with an empty address, the form stays open, and the complaint becomes the field's
  // description, where a screen reader finds it.
  await press(page, "OK");
  const address = page.getByRole("textbox", { name: "Address" });
  await expect(address).toHaveAccessibleDescription("Enter an address");
  await address.fill(" example.com ");
  await press(page, "OK");
  // The first text is the one that the form came with, as the test never touches it. The address
  // is handed over as typed, with the spaces around it.
  await expect(answer(page)).toHaveText('Answer: ["Nimbrel"," example.com "]');
});

test("an action runs when its sheet has gone; switches and steps act at once and leave it open", async ({
  page,
  openDemo,
}) => {
  await openDemo("Action sheet");
  const chosen = page.getByRole("status").last();
  await press(page, "Whole menu");
  await page.getByRole("switch", { name: "Desktop site" }).click();
  await press(page, "Larger text");
  // One step leads to size 3, and there is nothing larger to step to. The sheet is still open, or
  // the button couldn't be looked at.
  await expect(page.getByRole("button", { name: "Larger text" })).toBeDisabled();
  await expect(page.getByRole("button", { name: "Forward" })).toBeDisabled();
  await press(page, "Reload");
  await expect(chosen).toHaveText("desktop false, size 3, Reload, closed");

  // With the platform set to Linux the entries are those of a menu, hence the role `menuitem`.
  await openDemo("Action sheet", "platform=linux");
  await press(page, "Entries");
  await page.getByRole("menuitem", { name: "History" }).click();
  await expect(chosen).toHaveText("History");
});

test("from a phone's width to a desktop's and back, pages keep field, text, focus and scroll position", async ({
  page,
  openDemo,
}) => {
  await openDemo("Adaptive navigation");
  await page.setViewportSize({ width: 599, height: 700 });
  await press(page, "Files");
  const field = page.getByRole("textbox", { name: "Kept text" });
  await field.fill("typed");
  const element = await field.elementHandle();
  const scroller = page.getByRole("main").locator("> div").last();
  await scroller.evaluate((body) => body.scrollTo(0, 300));
  // Each pair is a width and the number of `Add` buttons expected there: none from 600 on, one
  // again at 599.
  for (const [width, actions] of [
    [600, 0],
    [1024, 0],
    [599, 1],
  ] as const) {
    await page.setViewportSize({ width, height: 700 });
    // Waits until the new layout is in place. The readings below are taken once and don't wait, so
    // they must not come first.
    await expect(page.getByRole("button", { name: "Add" })).toHaveCount(actions);
    // This is the field from before the first change of width. Had the page been built anew,
    // another element would have the focus, or none.
    const kept = await element!.evaluate((input: HTMLInputElement) => [input === document.activeElement, input.value]);
    expect([...kept, await scroller.evaluate((body) => body.scrollTop)]).toEqual([true, "typed", 300]);
  }
});

test("beside its list a page takes the place of the one before; on a phone it covers the list", async ({
  page,
  openDemo,
}) => {
  await openDemo("Two panes");
  await page.setViewportSize({ width: 840, height: 700 });
  await press(page, "Profile");
  await press(page, "Security");
  await expect(page.getByRole("heading", { name: "Profile" })).toHaveCount(0);
  await expect(page.getByRole("heading", { name: "Account" })).toBeVisible();
  // Back leads to the empty pane and not to `Profile`, because `Security` took its place instead
  // of being put on top of it.
  await press(page, "Back");
  await expect(page.getByText("Pick an item on the left")).toBeVisible();

  await page.setViewportSize({ width: 839, height: 700 });
  await press(page, "Profile");
  // At 839, one pixel less, there is only room for one: the page covers the list, and Back
  // uncovers it.
  await expect(page.getByRole("heading", { name: "Account" })).toBeHidden();
  await press(page, "Back");
  await expect(page.getByRole("heading", { name: "Account" })).toBeVisible();
});

test("a list goes on after a failed page, and pulled down it is read anew", async ({ page, openDemo }) => {
  await openDemo("Paged list");
  const items = page.getByRole("listitem");
  // Coming to the end of the list asks for the next page. That one fails, which is why there is a
  // `Retry` to press.
  await items.last().scrollIntoViewIfNeeded();
  await press(page, "Retry");
  await expect(items).toHaveCount(40);
  await items.first().scrollIntoViewIfNeeded();
  // A list can be pulled a moment after it has come to its beginning, not before.
  await expect(async () => {
    await pullDown(page, 200, 200, 200);
    // The new reading fails, and its message is the sign that the pull was taken. The 40 items
    // must outlive that failure.
    await expect(page.getByText("The server can't be reached")).toHaveCount(1, { timeout: 2000 });
  }).toPass();
  await expect(items).toHaveCount(40);
});

test("the last of ten million rows is reached, and a row with the focus isn't lost on the way", async ({
  page,
  openDemo,
}) => {
  await openDemo("Endless list");
  const thumb = page.getByRole("slider", { name: "Place in the list" });
  const row = page.getByRole("button", { name: "File 3 " });
  // The row gets the focus before the list is scrolled to its far end, where a row so far out of
  // sight would normally be dropped.
  await row.focus();
  // Two levels above the list is the element that scrolls.
  const scroller = page.getByRole("list").locator("../..");
  await scroller.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await expect(page.getByText("File 10000000", { exact: true })).toBeInViewport();
  await expect(row).toBeFocused();
  await thumb.press("Home");
  await expect(page.getByText("10000000 files")).toBeInViewport();
  await thumb.press("End");
  await expect(page.getByText("File 10000000", { exact: true })).toBeInViewport();
  // Only a small part of the ten million rows may exist in the page at once, even after both ends
  // have been visited.
  expect(await page.getByRole("listitem").count()).toBeLessThan(100);
});
