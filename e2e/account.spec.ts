/*
 * Takes a person through the account screens in a real browser: creating an account, changing or
 * resetting its password, and being signed out from elsewhere. Taps go to the app on its own host,
 * while the test cloud plays the servers and can be told to lose or hold back an answer. Codes are
 * read from the cloud's lines, so a step that asks for one has to be seen to finish before the
 * code is read. The cloud and host are made anew for each test, so no account carries over.
 */
import type { Page } from "@playwright/test";
import type { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost, expect, test } from "./app.ts";

// Without motion: a screen that slides away would be found beside the new one.
test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

const button = (app: Page, name: string) => app.getByRole("button", { name, exact: true });

/**
 * Finds the account entry by its place, as the last button in the menu's dialog. A button added
 * below it would be tapped instead.
 */
async function openAccount(app: Page): Promise<void> {
  await button(app, "Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
}

/**
 * Returns right after Enter, without waiting for an answer, so the caller has to check what came
 * of it. The exact labels matter because a looser match for "Password" would also take longer
 * labels that contain the word.
 */
async function signIn(app: Page, username: string, password: string): Promise<void> {
  await app.getByLabel("Username", { exact: true }).fill(username);
  await app.getByLabel("Password", { exact: true }).fill(password);
  await app.getByLabel("Password", { exact: true }).press("Enter");
}

/**
 * The anchors make the whole text of an element count, so a longer sentence with such a word in it
 * isn't taken for the password.
 */
const generatedPassword = /^[\w-]{24}$/;
/**
 * Looks at the newest line only, so call it once the app shows that the code was sent. The word
 * boundaries refuse a longer number: "1234567" gives no match, and then this throws.
 */
const codeFrom = (cloud: TestCloud) => /\b\d{6}\b/.exec(cloud.lines.at(-1)!)![0];

test("an account in one tap stays, and its password can be read until it is changed", async ({
  app,
  cloud,
  host,
  page,
}) => {
  await openAccount(app);
  await button(app, "Create an account in one tap").tap();
  await button(app, "Show: Password").tap();
  // The password and username are read while the dialog shows them, because later steps sign in
  // with both.
  const password = (await app.getByText(generatedPassword).textContent())!;
  const username = (await app
    .getByRole("dialog")
    .getByText(/^user_\w+$/)
    .textContent())!;
  await button(app, "Got it").tap();
  await expect(app.getByLabel("Nickname")).toHaveValue("");
  await app.getByLabel("Nickname").fill("Mira");
  await button(app, "Save and start").tap();
  await expect(app.getByRole("heading", { name: "Mira" })).toBeVisible();

  // A kill leaves the host no time to save on its way out, so what is found afterwards must have
  // been stored before.
  await host.stop("SIGKILL");
  await host.startAgain();
  // The host asks for any free port at each start, so its address may have changed.
  await page.goto(host.address);
  await openAccount(app);
  await app.getByText("Account & security").tap();
  await button(app, "Show: Password").tap();
  await expect(app.getByText(password)).toBeVisible();
  await button(app, "Change password").tap();
  await app.getByLabel("Current password").fill(password);
  await app.getByLabel("New password", { exact: true }).fill("a long password");
  await app.getByLabel("Confirm new password").fill("a long password");
  // It is changed, but the answer gets lost.
  cloud.fail("/api/v1/account/password", { cut: "answer" }, 1);
  await button(app, "Save").tap();
  await expect(app.getByText("Network error")).toBeVisible();
  // The cloud already has the new password, yet this second try still sends the old one as the
  // current one. It has to end in success and not in a complaint about a wrong password.
  await button(app, "Save").tap();
  await expect(app.getByText("Password changed")).toBeVisible();
  await expect(button(app, "Show: Password")).toBeHidden();

  await button(app, "Back").tap();
  await button(app, "Sign out").tap();
  // The first button is still on the page when the confirmation opens, so the last one of that
  // name is the one that confirms.
  await button(app, "Sign out").last().tap();
  // The old password has to fail, which shows that the change reached the cloud and not only the
  // screen.
  await signIn(app, username, password);
  await expect(app.getByText("Wrong username or password")).toBeVisible();
  await expect(app.getByLabel("Password", { exact: true })).toBeFocused();
  // Who leaves the screen has given up, however late the server answers.
  const answered = Promise.withResolvers<void>();
  // Holds back the answer to the next sign-in until the promise is resolved, so that the test
  // decides when it arrives.
  cloud.fail(/login\/password$/, { until: answered.promise }, 1);
  await signIn(app, username, "a long password");
  await button(app, "Back").tap();
  // A busy app may hear of the tap only after an answer that comes right behind it.
  await expect(app.getByLabel("Username", { exact: true })).toBeHidden();
  answered.resolve();
  // One logout comes from signing out above. The other must come from the app ending the session
  // that the late answer opened after the person had left: 1 + 1 = 2.
  const endedSessions = () => cloud.requests.filter((line) => line.endsWith("/logout")).length;
  await expect.poll(endedSessions).toBe(2);
  await openAccount(app);
  await signIn(app, username, "a long password");
  await expect(app.getByRole("heading", { name: "Mira" })).toBeVisible();
});

test("a forgotten password is replaced, also when the answer to that gets lost", async ({ app, cloud }) => {
  const address = { channel: "email", target: "mira@moonhill.example" };
  const device = { id: "d".repeat(32), name: "Tablet", platform: "android" };
  // The account is set up by calling the cloud directly, so the app itself is still signed out
  // when the test opens it.
  await cloud.call("POST", "/api/v1/account/codes", { body: { ...address, purpose: "login" } });
  const code = cloud.codeFor(address.target);
  await cloud.call("POST", "/api/v1/account/login/code", { body: { ...address, code, device } });
  await openAccount(app);
  await button(app, "Forgot password?").tap();
  await app.getByLabel("Email or phone number").fill(address.target);
  await button(app, "Get code").tap();
  // Without this wait, codeFrom could read a line from before the new code was sent.
  await expect(app.getByText(`Code sent to ${address.target}`)).toBeVisible();
  await app.getByLabel("Code", { exact: true }).fill(codeFrom(cloud));
  await app.getByLabel("New password", { exact: true }).fill("a long password");
  await app.getByLabel("Confirm new password").fill("a long password");
  cloud.fail("/api/v1/account/password/reset", { cut: "answer" }, 1);
  await button(app, "Reset password").tap();
  await expect(app.getByText("Network error")).toBeVisible();
  // The form still holds the code that the first try used up, and the reset has to succeed with it
  // all the same.
  await button(app, "Reset password").tap();
  await expect(app.getByText("Signed-in devices")).toBeVisible();
});

test("who is signed out on another device hears of it and can sign in again", async ({ app, cloud, browser }) => {
  await openAccount(app);
  await app.getByRole("tab", { name: "Email / phone" }).tap();
  await app.getByLabel("Email or phone number").fill("mira@moonhill.example");
  await button(app, "Get code").tap();
  await expect(app.getByText(/^Resend in/)).toBeVisible();
  await expect(app.getByLabel("Code")).toBeFocused();
  await app.getByLabel("Code").fill(codeFrom(cloud));
  await button(app, "Sign in").tap();
  await button(app, "Skip for now").tap();
  await button(app, "Back").tap();

  // Any of the next requests may bring the message, which is shown for some seconds only.
  const told = app.getByText("Your session expired. Please sign in again").waitFor({ timeout: 80_000 });
  told.catch(() => {});
  // A second host on the same cloud but with its own data folder counts as another device of the
  // same account.
  const otherHost = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const other = await browser.newPage({ hasTouch: true, reducedMotion: "reduce" });
  try {
    await other.goto(otherHost.address);
    await openAccount(other);
    await other.getByRole("tab", { name: "Email / phone" }).tap();
    await other.getByLabel("Email or phone number").fill("mira@moonhill.example");
    // This address was sent a code moments ago, so the cloud's clock is put 61 seconds ahead
    // before the next one is asked for.
    cloud.clockOffsetMs = 61_000;
    await button(other, "Get code").tap();
    await expect(other.getByText(/^Resend in/)).toBeVisible();
    await other.getByLabel("Code").fill(codeFrom(cloud));
    await button(other, "Sign in").tap();
    await other.getByText("Signed-in devices").tap();
    // A tap fails if several buttons match, so this also relies on just one device being offered
    // for removal.
    await other.getByRole("button", { name: /^Remove: / }).tap();
    await button(other, "Remove").tap();
    await expect(other.getByRole("button", { name: /^Remove: / })).toBeHidden();
  } finally {
    // No fixture knows of this page and host, so they are closed here even when a step above
    // fails.
    await other.close();
    await otherHost.dispose();
  }

  await openAccount(app);
  // The empty catch above only keeps an early failure from going unhandled. Awaiting the promise
  // here still fails the test if the message never came.
  await told;
  await expect(button(app, "Sign in")).toBeVisible();
});
