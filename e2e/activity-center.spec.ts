import { expect, tapPageUntil, test } from "./app.ts";

test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

test("who signs in from the activity center comes back checked in, and who signs out elsewhere is signed out there", async ({
  app,
  cloud,
}) => {
  const button = (name: string | RegExp) => app.getByRole("button", { name });

  await button("Menu").tap();
  await app.getByText("Activity center").tap();
  await tapPageUntil(app, button(/^Create an account/), { x: 206, y: 590 });
  await button("Create an account in one tap").tap();
  await button("Got it").tap();
  // Not with a tap: it would be the second one at the same place.
  await button("Skip for now").press("Enter");
  await expect.poll(() => cloud.requests).toContain("POST /api/v1/member/checkin");

  await tapPageUntil(app, button(/Welfare center$/), { x: 50, y: 52 });
  // On a busy machine the page was tapped once more, and has gone on from there.
  await expect(async () => {
    if (!(await button(/Activity center$/).isVisible())) await button("Back").tap();
    await expect(button(/Activity center$/)).toBeVisible({ timeout: 5000 });
  }).toPass();

  const seenByAll = "GET /api/v1/member/public/checkin";
  cloud.requests.length = 0;
  await button("Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
  // As above.
  await button("Sign out").press("Enter");
  await button("Sign out").last().tap();
  await button("Create an account in one tap").waitFor();
  expect(cloud.requests).not.toContain(seenByAll);
  await button("Back").tap();
  await expect.poll(() => cloud.requests).toContain(seenByAll);
});
