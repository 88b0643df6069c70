/*
 * Follows accounts from the cloud's API into the app: the tests register people and change their
 * data by direct calls, sign in through the app's menu as mira, and read the result on screen.
 * What was done outside the app has to show there, be it a check-in from elsewhere or a stored
 * language.
 */
import { expect, test } from "./app.ts";

test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

test("what a member has done stands on the home page, and what has happened to them on their account", async ({
  app,
  cloud,
}) => {
  // Taking the last match keeps Playwright's strict mode from failing when a name occurs more than
  // once.
  const button = (name: string | RegExp) => app.getByRole("button", { name }).last();
  const join = async (username: string, id: string) => {
    // Repeating one letter gives each account a device id of its own, 32 characters long.
    const device = { id: id.repeat(32), name: "", platform: "android" };
    const body = { username, password: "a long password", device };
    const { json } = await cloud.call("POST", "/api/v1/account/register", { body });
    return json.access_token as string;
  };
  const [friend, mira] = [await join("friend", "f"), await join("mira", "a")];
  const invitation = (await cloud.call("GET", "/api/v1/member/invite", { token: friend })).json.code as string;

  const tile = app.getByRole("listitem").filter({ hasText: "Check-in" });
  await expect(tile).toContainText("+10");
  await button("Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
  await app.getByLabel("Username", { exact: true }).fill("mira");
  await app.getByLabel("Password", { exact: true }).fill("a long password");
  await app.getByLabel("Password", { exact: true }).press("Enter");

  await button("Invite friends").tap();
  // Binding has to work although blanks surround the code.
  await app.getByLabel("Invite code").fill(` ${invitation} `);
  await button("Bind").tap();
  await expect(app.getByText("Bound successfully")).toBeVisible();
  await button("Back").tap();

  // On another device: it brings the friend's points too.
  const headers = { "Idempotency-Key": "another-device" };
  await cloud.call("POST", "/api/v1/member/checkin", { token: mira, headers });
  await button(/^Messages$/).tap();
  await button(/What points are for/).tap();
  await app.keyboard.press("Escape");
  await button("Back").tap();
  await expect(button(/^60\s*Points$/)).toBeVisible();
  await expect(button(/^0\s*Messages$/)).toBeVisible();
  await button("Back").tap();
  // The tile offered +10 before signing in, so its absence shows that the check-in made over the
  // API is known here.
  await expect(tile).not.toContainText("+10");
});

test("the servers write in the app's language, also when that has just come with the account", async ({
  app,
  cloud,
}) => {
  const button = (name: string | RegExp) => app.getByRole("button", { name }).last();
  const device = { id: "a".repeat(32), name: "", platform: "android" };
  const account = { username: "mira", password: "a long password", device };
  const { json } = await cloud.call("POST", "/api/v1/account/register", { body: account });
  const body = { value: "zh-Hans", base_version: 0 };
  // Stored before the app signs in, so the language arrives together with the account.
  await cloud.call("PUT", "/api/v1/sync/settings/locale", { token: json.access_token, body });
  await button("Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
  await app.getByLabel("Username", { exact: true }).fill("mira");
  await app.getByLabel("Password", { exact: true }).fill("a long password");
  await app.getByLabel("Password", { exact: true }).press("Enter");
  // The Chinese label shows that the app has switched, and the message's title has to follow.
  await button(/^消息$/).tap();
  await expect(button(/积分有什么用/)).toBeVisible();
});
