import { expect, type Locator } from "@playwright/test";

/** Taps twice at the same place, 200 ms apart; `hasWorked` waits between the taps for what the first one does. */
export async function tapTwice(target: Locator, hasWorked: () => Promise<void>): Promise<void> {
  await expect(target).toBeVisible();
  const page = target.page();
  const devtools = await page.context().newCDPSession(page);
  const { x, y, width, height } = (await target.boundingBox())!;
  const start = Date.now();
  for (const time of [0, 200]) {
    const at = { timestamp: (start + time) / 1000 };
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
    await devtools.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints, ...at });
    await devtools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [], ...at });
    await hasWorked();
  }
  await devtools.detach();
}
