/*
 * Checks the kit's controls the way people use them, by mouse, by long press and by keyboard:
 * buttons, rows, the address field, countdowns, menus, dialogs, toasts and decoration. Each test
 * opens a demo, acts on its controls and, in most cases, reads from a status or toast what their
 * handlers were told. Such texts carry over from one step to the next, so the steps can't change
 * places. Menus and toasts are measured as well, because where they stand is part of what they
 * promise.
 */
import { expect } from "@playwright/test";
import { test } from "./kit-gallery.ts";

test("a button is busy while its action runs, and its failure leaves it usable", async ({ page, openDemo }) => {
  const errors: string[] = [];
  // Set before the demo opens, so that no message is missed. Only errors are gathered; the rest of
  // the console is passed over.
  page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
  await openDemo("Buttons");
  const save = page.getByRole("button", { name: "Save", exact: true });
  await save.press("Enter");
  await expect(save).toHaveAttribute("aria-busy", "true");
  // The button keeps the focus while it is busy, so whoever uses the keyboard doesn't lose their
  // place.
  await expect(save).toBeFocused();
  await page.getByRole("button", { name: "End saving" }).click();
  await expect(save).not.toHaveAttribute("aria-busy");

  await page.getByRole("button", { name: "Fail" }).click();
  // The failure isn't swallowed: the console names the button that it came from.
  await expect.poll(() => errors.join()).toContain('button "Fail"');
  await expect(page.getByRole("button", { name: "Fail" })).toBeEnabled();
});

test("a row answers to a tap, a long press, the keyboard, and not for the control inside of it", async ({
  page,
  openDemo,
}) => {
  await openDemo("Rows");
  const row = page.getByRole("button", { name: "A tile that can be pressed" });
  const toast = page.locator("[aria-live]");
  // On the empty part of the row, beside its texts.
  const box = (await row.boundingBox())!;
  // Two pixels inside of the right edge and six above the button's box. With a box at 20, 106 and
  // a width of 300 the click lands at 318, 100, outside of the button itself but still on its row.
  await page.mouse.click(box.x + box.width - 2, box.y - 6);
  await expect(toast).toHaveText(/Tapped/);
  // A press on the inner control must tell `Removed`, and not `Tapped` for the row around it.
  await page.getByRole("button", { name: "Remove" }).click();
  await expect(toast).toHaveText(/Removed/);
  // Held for 600 ms, which is a long press; letting go must not turn it into a tap.
  await row.click({ delay: 600 });
  await expect(toast).toHaveText(/Held/);
  await row.press("Space");
  await expect(toast).toHaveText(/Tapped/);
  // The context menu key does from the keyboard what a long press does by finger.
  await row.press("ContextMenu");
  await expect(toast).toHaveText(/Held/);
});

test("the address field shows the host at rest, the whole address to edit, and tells when editing ends", async ({
  page,
  openDemo,
}) => {
  await openDemo("Omnibox");
  const address = page.getByRole("region", { name: "Address" });
  const events = address.getByRole("status");
  const field = address.getByRole("textbox");
  await address.getByRole("button", { name: "Address: example.com" }).click();
  await expect(field).toHaveValue("https://example.com/a/long/path?with=query");
  // Typed without clearing the field first. The host shown afterwards is the new one alone, so the
  // old address must have been selected as a whole when editing began.
  await page.keyboard.type("https://nimbrel.test/");
  await page.keyboard.press("Enter");
  await expect(address.getByRole("button", { name: "Address: nimbrel.test" })).toBeVisible();
  // One visit to the field tells of one beginning and one end, though Enter both sends the address
  // and leaves the field.
  await expect(events).toHaveText("focus blur");

  // What was typed and not sent is forgotten.
  await address.getByRole("button", { name: "Address: nimbrel.test" }).press("Enter");
  await page.keyboard.type("half a thought");
  await page.getByRole("heading", { name: "Omnibox" }).click();
  await address.getByRole("button", { name: "Address: nimbrel.test" }).press("Enter");
  await expect(field).toHaveValue("https://nimbrel.test/");
});

test("what counts down can't be pressed early", async ({ page, openDemo }) => {
  await openDemo("Countdowns");
  const remove = page.getByRole("button", { name: /Available in \ds/ });
  await expect(remove).toBeDisabled();
  // `click()` would wait until the button is enabled, so the event is sent straight to it while it
  // still counts down.
  await remove.dispatchEvent("click");
  await expect(page.getByText("Deleted")).toHaveCount(0);

  // The second click of the two must not ask for another code: the count further down is 1.
  await page.getByRole("button", { name: "Get code" }).dblclick();
  const resend = page.getByRole("button", { name: /Resend in \ds/ });
  await expect(resend).toBeDisabled();
  await expect(page.getByRole("textbox", { name: "Code", exact: true })).toBeVisible();
  await expect(page.getByRole("status")).toHaveText("1");
  // While it counts down the button has another name, so this click waits until the first one is
  // back, and then asks for the second code.
  await page.getByRole("button", { name: "Get code" }).click();
  await expect(page.getByRole("status")).toHaveText("2");
});

test("a menu is used with the keyboard, and acts when it has closed", async ({ page, openDemo }) => {
  await openDemo("Menus");
  // `exact` keeps out `Open menu here`, which is on the same demo.
  const opener = page.getByRole("button", { name: "Open menu", exact: true });
  const log = page.getByRole("status");
  await opener.click();
  // Up from nowhere is the last line, on from there the first one; two of the lines can't be chosen.
  for (const key of ["ArrowUp", "ArrowDown", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await expect(log).toHaveText("Details closed");
  await expect(page.getByRole("menu")).toHaveCount(0);
  await expect(opener).toBeFocused();
  await opener.click();
  // `force` skips the wait for an enabled element, so the click is really made on the locked line.
  // The log gains a `closed` but no name: nothing was chosen.
  await page.getByRole("menuitem", { name: "Locked" }).click({ force: true });
  await page.keyboard.press("Escape");
  await expect(log).toHaveText("Details closed closed");
});

test("a menu stays with its button when the phone turns", async ({ page, openDemo }) => {
  await openDemo("Menus");
  const opener = page.getByRole("button", { name: "Open menu here" });
  await opener.click();
  const menu = page.getByRole("menu");
  // The first size is a phone on its side, the second one upright. The menu stays open through
  // both.
  for (const [width, height] of [
    [900, 412],
    [320, 700],
  ] as const) {
    await page.setViewportSize({ width, height });
    await expect(menu).toBeInViewport({ ratio: 1 });
    // The gap between menu and button from left to right, whichever of them comes first, and 0
    // where they touch or overlap. A button from 100 to 140 and a menu that starts at 160 are 20
    // apart.
    const distance = async () => {
      const [lines, button] = [(await menu.boundingBox())!, (await opener.boundingBox())!];
      return Math.max(lines.x - button.x - button.width, button.x - lines.x - lines.width, 0);
    };
    await expect.poll(distance).toBe(0);
  }
});

test("a dialog can be answered however long its text and however low the screen", async ({ page, openDemo }) => {
  await openDemo("Dialogs");
  await page.getByRole("button", { name: "Long question" }).click();
  const confirm = page.getByRole("button", { name: "OK" });
  await expect(confirm).toBeInViewport({ ratio: 1 });
  // So low a window can't hold the long text and its buttons together, which puts the confirming
  // one out of sight.
  await page.setViewportSize({ width: 640, height: 190 });
  await expect(confirm).not.toBeInViewport();
  // The wheel scrolls what lies under the mouse, so the mouse goes to the middle of the window
  // first, where the dialog is.
  await page.mouse.move(320, 95);
  // Far more than there is to scroll; the browser stops at the end.
  await page.mouse.wheel(0, 99_999);
  await expect(confirm).toBeInViewport({ ratio: 1 });
  await confirm.click();
  await expect(page.getByRole("status")).toHaveText("Answer: true");
});

// The same steps run as a test of their own on each platform, since a choice has to answer alike
// on both.
for (const platform of ["android", "windows"]) {
  test(`a choice on ${platform} answers what was chosen, and nothing when dismissed`, async ({ page, openDemo }) => {
    await openDemo("Menus", `platform=${platform}`);
    const log = page.getByRole("status");
    await page.getByRole("button", { name: "Speed" }).click();
    await page.getByText("1.5×").click();
    await expect(log).toHaveText("1.5");
    await page.getByRole("button", { name: "Speed" }).click();
    await page.keyboard.press("Escape");
    // A dismissed choice answers `undefined`, which takes the place of the 1.5 chosen before.
    await expect(log).toHaveText("undefined");
    await page.getByRole("button", { name: "Engine" }).click();
    await page.getByText("Manage search engines").click();
    // This line isn't one of the engines, so it answers with a word of its own.
    await expect(log).toHaveText("manage");
  });
}

test("a toast stands above the bar of its own page, and the newest one takes its place", async ({ page, openDemo }) => {
  await openDemo("Toasts");
  const toast = page.locator("[class*=_place_] [class*=_toast_]");
  const below = async () => (await toast.boundingBox())!.y + (await toast.boundingBox())!.height;
  await page.getByRole("button", { name: "success" }).click();
  await page.getByRole("button", { name: "error" }).click();
  await expect(toast).toHaveText(/error/);
  // The toast's lower edge is at 812: the height of 900, less 80 for the bar and 8 for the gap. On
  // the page without a bar only the gap is taken off, which makes 892.
  await expect.poll(below).toBe(900 - 80 - 8);

  await page.getByRole("button", { name: "With an action" }).click();
  // The second of two quick presses isn't for what lies beneath.
  const pressed = await page.evaluateHandle(() => {
    const seen: (string | null)[] = [];
    // Listens in the capture phase, so each click is noted before a handler further down can stop
    // it or take its target away.
    addEventListener("click", ({ target }) => seen.push((target as Element).textContent), true);
    return seen;
  });
  await page.getByRole("button", { name: "Undo" }).dblclick();
  // Both clicks landed on `Undo`, so the toast was still there to catch the second one. The count
  // of 1 below shows that the action ran only once.
  expect(await pressed.jsonValue()).toEqual(["Undo", "Undo"]);
  await expect(page.locator("output")).toHaveText("1");
  await expect(toast).toHaveCount(0);

  await page.getByRole("button", { name: "Page without a bar" }).click();
  await page.getByRole("button", { name: "Show one" }).click();
  await expect.poll(below).toBe(900 - 8);
  await page.keyboard.press("Escape");
  // Escape leads back to the page with the bar, and the toast must make room for it again.
  await expect.poll(below).toBe(900 - 80 - 8);
});

test("decoration moves for a limited time, and not at all where people ask for calm", async ({ page, openDemo }) => {
  // The end time takes in delay and repeats, and is infinite for an animation without end, which
  // then fails the limit of 20 seconds.
  const endings = () =>
    page.evaluate(() => document.getAnimations().map((animation) => animation.effect!.getComputedTiming().endTime));
  await openDemo("Motion");
  // Waits for running animations first, because `every` is true for an empty list and would prove
  // nothing.
  await expect.poll(async () => (await endings()).length).toBeGreaterThan(5);
  expect((await endings()).every((end) => Number(end) <= 20_000)).toBe(true);
  await page.emulateMedia({ reducedMotion: "reduce" });
  // With reduced motion nothing may be left running, not even something short.
  await expect.poll(endings).toEqual([]);
});
