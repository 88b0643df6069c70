/*
 * Sorts lists in the app by touch and by keyboard and checks the order that results. Touches go
 * through a DevTools session, since Playwright's own touchscreen offers taps but no drags;
 * fingersOn wraps it, and middleOf supplies the points. Rows move during a drag, so points are
 * measured before the finger goes down.
 */
import type { Locator, Page } from "@playwright/test";
import { expect, test } from "./app.ts";

test.use({
  hasTouch: true,
  isMobile: true,
  deviceScaleFactor: 2,
  viewport: { width: 412, height: 640 },
  contextOptions: { reducedMotion: "reduce" },
});

/** Fingers on the screen: each call tells where all of them are now, and none means that they are lifted. */
async function fingersOn(app: Page) {
  const devtools = await app.context().newCDPSession(app);
  // A finger's index serves as its touch id, so it has to keep its place in the list from one call
  // to the next.
  const send = (type: "touchStart" | "touchMove" | "touchEnd", points: (readonly [x: number, y: number])[]) =>
    devtools.send("Input.dispatchTouchEvent", { type, touchPoints: points.map(([x, y], id) => ({ x, y, id })) });
  return {
    down: (...points: (readonly [x: number, y: number])[]) => send("touchStart", points),
    move: (...points: (readonly [x: number, y: number])[]) => send("touchMove", points),
    up: () => send("touchEnd", []),
  };
}

async function middleOf(part: Locator): Promise<readonly [x: number, y: number]> {
  const { x, y, width, height } = (await part.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

test("search engines are put into order by their grips, by holding them and by keys", async ({ app }) => {
  await app.getByRole("button", { name: "Menu" }).tap();
  await app.getByRole("dialog").getByRole("button", { name: "Settings", exact: true }).tap();
  await app.getByText("Search engine", { exact: true }).tap();
  const engines = app.getByRole("button", { name: /Built-in$/ });
  const grip = app.getByRole("button", { name: "Drag to reorder" });
  const expectOrder = (...names: string[]) => expect(engines).toContainText(names);
  await expectOrder("Bing", "Google", "Baidu", "DuckDuckGo", "Sogou", "Wikipedia");

  const fingers = await fingersOn(app);
  const [first, third] = [await middleOf(grip.first()), await middleOf(grip.nth(2))];
  const other = await middleOf(engines.nth(3));
  await fingers.down(first);
  await fingers.move(third);
  // Another finger touches the list meanwhile.
  await fingers.down(third, other);
  // The first finger stays put while the second moves 60 pixels up; Bing still has to land third.
  await fingers.move(third, [other[0], other[1] - 60]);
  await fingers.up();
  await expectOrder("Google", "Baidu", "Bing", "DuckDuckGo", "Sogou", "Wikipedia");

  const [x, y] = await middleOf(engines.first());
  await fingers.down([x, y]);
  // The inline translate shows that the hold has taken effect, so the move below comes after the
  // drag has begun.
  await expect(app.locator("[style*=translate]")).not.toHaveCount(0);
  await fingers.move([x, 630]);
  // The list comes along until its end can be seen.
  await expect(engines.last()).toBeInViewport({ ratio: 1 });
  // The held row stays first in the document while it is shown displaced, so its middle can pass
  // below that of the last row. The right-hand value is measured once, with the list's end in
  // view.
  await expect
    .poll(async () => (await middleOf(engines.first()))[1])
    .toBeGreaterThan((await middleOf(engines.last()))[1]);
  await fingers.up();
  await expectOrder("Baidu", "Bing", "DuckDuckGo", "Sogou", "Wikipedia", "Google");

  await grip.last().press("ArrowUp");
  // This press goes to whatever has the focus, so Google gets from fifth to fourth place if the
  // focus has followed its grip.
  await app.keyboard.press("ArrowUp");
  await expectOrder("Baidu", "Bing", "DuckDuckGo", "Google", "Sogou", "Wikipedia");
  await expect(grip.nth(3)).toBeFocused();
});

test("a shortcut can be held by a part that goes away while tiles are moved", async ({ app }) => {
  const tiles = app.getByRole("list", { name: "Shortcuts" }).getByRole("listitem");
  const fingers = await fingersOn(app);
  const second = await middleOf(tiles.nth(1));
  // Touch events keep going to the element where the touch began, even when it is taken out of the
  // document, so the drag has to survive the loss of this label.
  await fingers.down(await middleOf(app.getByText("+10", { exact: true })));
  await expect(app.getByRole("button", { name: "Done" })).toBeVisible();
  await fingers.move(second);
  await fingers.up();
  await expect(tiles).toContainText(["Downloads", "Check-in", "History"]);
});
