/*
 * Uses the drive as a person with several devices would: the app is signed in on one side, and
 * calls made straight to the cloud with another token play the other device. The tests cover files
 * and sharing between two accounts, the private space and its locking, and photos and videos.
 * Answers of the cloud are cut off or held back at chosen moments to bring about failures and
 * races that would otherwise depend on luck. An account must be registered before `signIn`, and
 * `upload` needs a signed-in app.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { Page } from "@playwright/test";
import type { TestCloud } from "../cloud/test-cloud.node.ts";
import { ffmpeg, testPictures, testTone, usualCodecs } from "../src/downloads/remux/test-streams.node.ts";
import { expect, test } from "./app.ts";

// Without motion: a screen that slides away would be found beside the new one.
test.use({ hasTouch: true, contextOptions: { reducedMotion: "reduce" } });

/**
 * Shared by all accounts here: `register` creates them with it and `signIn` types it.
 */
const password = "correct horse";
/**
 * Hidden buttons are left out, since a screen lying under another one can have a button of the
 * same name. `exact` counts for strings only; a pattern decides for itself.
 */
const button = (app: Page, name: string | RegExp) =>
  app.getByRole("button", { name, exact: true }).filter({ visible: true });
/** A row of a list, by how its name begins. */
const row = (app: Page, name: string) => button(app, new RegExp(`^${name}`));
/**
 * Finds the row by a part of its text: "old.txt" doesn't match "older.txt", so the two can be told
 * apart.
 */
const moreOf = (app: Page, name: string) => app.getByRole("listitem").filter({ hasText: name }).getByLabel("More");

/** Returns the token of the device on which it was done. */
async function register(cloud: TestCloud, username: string): Promise<string> {
  // Signs up as a device of its own, so the token returned is independent of the session that the
  // app gets in `signIn`.
  const device = { id: "d".repeat(32), name: "another device", platform: "android" };
  const { json } = await cloud.call("POST", "/api/v1/account/register", { body: { username, password, device } });
  return json.access_token;
}

async function openDrive(app: Page): Promise<void> {
  await button(app, "Menu").tap();
  await button(app, "Drive").tap();
}

async function signIn(app: Page, username: string): Promise<void> {
  await button(app, "Sign in").tap();
  await app.getByLabel("Username", { exact: true }).fill(username);
  await app.getByLabel("Password", { exact: true }).fill(password);
  await app.getByLabel("Password", { exact: true }).press("Enter");
  await expect(app.getByText("Your space")).toBeVisible();
}

async function upload(app: Page, ...names: string[]): Promise<void> {
  // The wait begins before the tap, or the event could pass unheard.
  const choosing = app.waitForEvent("filechooser");
  await button(app, "Upload").tap();
  // The content of each file is its own name, so no two files of one upload are alike.
  const files = names.map((name) => ({ name, mimeType: "text/plain", buffer: Buffer.from(name) }));
  await (await choosing).setFiles(files);
  for (const name of names) await expect(row(app, name)).toBeVisible();
}

test("files are put in order, thrown away, brought back and passed on", async ({ app, cloud }) => {
  await register(cloud, "mira");
  await register(cloud, "otto");
  await openDrive(app);
  const upright = app.viewportSize()!;
  // A low, wide window: signing in and uploading have to work with only 360 pixels of height.
  await app.setViewportSize({ width: 640, height: 360 });
  await signIn(app, "mira");
  await upload(app, "plan.txt", "old.txt", "older.txt");
  // It can only be tapped when it stands still.
  await app.setViewportSize({ width: 753, height: 1205 });
  await app.getByText("Your space").tap();
  await app.setViewportSize(upright);

  await button(app, "Files").tap();
  await button(app, "View and more").tap();
  await button(app, "New folder").tap();
  // The slash must be refused while the dialog stays open, and the complaint must go as soon as
  // the name is corrected, before OK is pressed again.
  await app.getByLabel("Folder name").fill("Travel/");
  await button(app, "OK").tap();
  await expect(app.getByText('Names can\'t contain "/"')).toBeVisible();
  await app.getByLabel("Folder name").fill("Travel");
  await expect(app.getByText('Names can\'t contain "/"')).toBeHidden();
  await button(app, "OK").tap();
  await expect(row(app, "Travel")).toBeVisible();
  await moreOf(app, "plan.txt").tap();
  await button(app, "Move to…").tap();
  await row(app, "Travel").tap();
  // The app has to have entered the folder by now; otherwise "Move here" could mean the folder
  // that the file is in already.
  await expect(app.getByText("No subfolders here")).toBeVisible();
  await button(app, "Move here").tap();
  await expect(row(app, "plan.txt")).toBeHidden();

  await moreOf(app, "old.txt").tap();
  await button(app, "Select").first().tap();
  // With a selection begun, a tap on a row adds it instead of opening the file.
  await row(app, "older.txt").tap();
  // A ratio of 1 asks for the whole button: none may be cut off at the edge of the narrow screen.
  for (const name of ["Move to…", "Delete", "Clear selection"]) {
    await expect(button(app, name)).toBeInViewport({ ratio: 1 });
  }
  // One connection breaks: what it was for stays selected.
  cloud.fail(/\/trash$/, { cut: "request" }, 1);
  // Of the two files one fails, so the message speaks of 1 item. The second press deletes that one
  // without selecting it again.
  await button(app, "Delete").tap();
  await expect(app.getByText("1 item was not deleted: No connection. Try again later")).toBeVisible();
  await button(app, "Delete").tap();
  await expect(app.getByText("Moved to Trash")).toBeVisible();
  // `row` goes by the beginning of the name, so "old" stands for both old.txt and older.txt.
  await expect(row(app, "old")).toHaveCount(0);
  await button(app, "View and more").tap();
  await button(app, "Trash").tap();
  await moreOf(app, "older.txt").tap();
  await button(app, "Restore").tap();
  await expect(app.getByText("Restored")).toBeVisible();
  await button(app, "Back").tap();
  await expect(row(app, "older.txt")).toBeVisible();

  await row(app, "Travel").tap();
  await moreOf(app, "plan.txt").tap();
  await button(app, "Share").tap();
  await button(app, "Share for 1 day").tap();
  // The code is recognised by its form, a status text of exactly eight word characters, which
  // keeps other messages out.
  const code = (await app
    .getByRole("status")
    .filter({ hasText: /^\w{8}$/ })
    .textContent())!;
  await button(app, "Copy").tap();
  await app.keyboard.press("Escape");
  await app.keyboard.press("Escape");
  await button(app, "Menu").tap();
  await app.getByRole("dialog").getByRole("button").last().tap();
  // Not with a tap: the next one at the same place would be its second.
  await button(app, "Sign out").press("Enter");
  // The question that follows has a button of the same name, and the last one is the one that
  // answers it.
  await button(app, "Sign out").last().tap();
  await button(app, "Back").tap();

  await openDrive(app);
  await signIn(app, "otto");
  // Nothing of the first account may show up for the second one on the same device.
  await expect(row(app, "older.txt")).toHaveCount(0);
  await button(app, "Files").tap();
  await button(app, "View and more").tap();
  await button(app, "Save by share code").tap();
  // Entered the way people copy codes: "AB12CD34" becomes " AB12 cd34", with a space in front, one
  // in the middle and small letters. The app has to accept that.
  await app.getByLabel("Enter the share code").fill(` ${code.slice(0, 4)} ${code.slice(4).toLowerCase()}`);
  await button(app, "OK").tap();
  await button(app, "Save here").tap();
  await expect(row(app, "plan.txt")).toBeVisible();
});

test("nothing of the private space is left once its door has closed", async ({ app, cloud, host }) => {
  // From here on the shell answers each check of fingerprint or face with yes, so no dialog of the
  // system is needed.
  await host.recordShell("authenticate", { result: true });
  const token = await register(cloud, "mira");
  await openDrive(app);
  await signIn(app, "mira");
  await upload(app, "diary.bin");
  // Speaks to the cloud as the other device. "GET files/recent" is split at the space into the
  // method and the rest of the path.
  const ask = async (line: string, body?: unknown) => {
    const [method, where] = line.split(" ") as [string, string];
    return (await cloud.call(method, `/api/v1/drive/${where}`, { token, body })).json;
  };
  // There has been one upload so far, so the first of the recent files is the diary.
  const [diary] = (await ask("GET files/recent")).items;
  // The folder is created first, as its id is part of the move's body. The diary thus lies one
  // level down when its folder becomes private later.
  await ask(`POST files/${diary.id}/move`, { parent_id: (await ask("POST folders", { name: "Diaries" })).id });
  await button(app, "Private space").tap();
  await app.getByLabel("Set a password").fill("sesame");
  await app.getByLabel("Enter it again").fill("sesame");
  await button(app, "Set and enter").tap();
  await upload(app, "secret.txt");
  await moreOf(app, "secret.txt").tap();
  // "Rename" shows that the menu is open. Without that wait, the check for a missing "Share" would
  // pass before anything was there.
  await expect(button(app, "Rename")).toBeVisible();
  await expect(button(app, "Share")).toBeHidden();
  // Another device has changed the password: the server knows this session no more.
  cloud.clockOffsetMs = 5 * 60 * 60_000;
  await app.keyboard.press("Escape");
  await button(app, "View and more").tap();
  // A new order makes the app ask the server again, and that is when it learns that the session
  // has ended.
  await button(app, "By name").tap();
  await expect(button(app, "Unlock with fingerprint or face")).toBeVisible();
  // Asking for the password isn't enough: the names shown before must be gone from the page as
  // well.
  await expect(app.getByText("secret.txt")).toHaveCount(0);

  await app.getByLabel("Password", { exact: true }).fill("guess");
  await button(app, "Unlock").tap();
  await expect(app.getByText("Wrong password")).toBeVisible();
  await button(app, "Unlock with fingerprint or face").tap();
  await expect(row(app, "secret.txt")).toBeVisible();
  // Leaving by "Back" is the second way in which the space closes, after the session that ran out.
  await button(app, "Back").tap();
  await expect(button(app, "Private space")).toBeVisible();
  await expect(app.getByText("secret.txt")).toHaveCount(0);
  // The server has heard of both ends.
  await expect.poll(() => cloud.requests.filter((line) => line.endsWith("/vault/lock")).length).toBe(2);

  // No program takes the file, but the tap on it downloads it all the same, and this copy on the
  // device matters below.
  await host.recordShell("openFile", { result: false });
  await row(app, "diary.bin").tap();
  await expect(app.getByText("Downloaded diary.bin")).toBeVisible();
  await button(app, "Files").tap();
  // The folder is moved, not the file, so the app has to find out that something inside it was
  // downloaded.
  await moreOf(app, "Diaries").tap();
  await button(app, "Move to private space").tap();
  await button(app, "Unlock with fingerprint or face").tap();
  await expect(app.getByText("Delete the downloaded file, too?")).toBeVisible();
  await button(app, "Delete").tap();
  await button(app, "Transfers").tap();
  // The transfers are still listed, but without the names of files that are private now.
  await expect(app.getByText("Private file")).toHaveCount(2);
  await button(app, "Back").tap();
  await button(app, "Menu").tap();
  await button(app, "Downloads").last().tap();
  // The ordinary list of downloads has to forget the copy, too.
  await expect(app.getByText("No downloads yet")).toBeVisible();
});

test("photos stand by their months, and a series goes on where another device has stopped", async ({
  app,
  cloud,
  host,
}) => {
  // The films and pictures are made on the spot. They are read into memory, so the folder can go
  // before the test really begins.
  const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-film-"));
  const [film, photo] = [path.join(folder, "film.mp4"), path.join(folder, "photo.png")];
  // Ninety seconds long, a length that the times and seeks below rely on. `+faststart` moves the
  // index to the front of the file, so that playing can begin without its end.
  await ffmpeg(...testPictures, ...testTone, "-t", "90", ...usualCodecs, "-movflags", "+faststart", film);
  await ffmpeg(...testPictures, "-frames:v", "1", photo);
  const [filmBytes, photoBytes] = [await readFile(film), await readFile(photo)];
  await rm(folder, { recursive: true });
  const token = await register(cloud, "mira");
  await openDrive(app);
  await signIn(app, "mira");
  const choosing = app.waitForEvent("filechooser");
  await button(app, "Upload").tap();
  await (await choosing).setFiles([
    ...["camp.png", "canoe.png"].map((name) => ({ name, mimeType: "image/png", buffer: photoBytes })),
    ...[1, 2].map((number) => ({ name: `Lighthouse S01E0${number}.mp4`, mimeType: "video/mp4", buffer: filmBytes })),
  ]);
  await expect(row(app, "Lighthouse S01E02")).toBeVisible();
  // Both camp.png and canoe.png begin with "c", so this waits for the two photos at once.
  await expect(row(app, "c")).toHaveCount(2);

  await button(app, "Photos").tap();
  const now = new Date();
  // `getMonth` counts from 0, hence the 1: a photo uploaded in January stands under "1/" and the
  // year.
  await expect(app.getByRole("heading", { name: `${now.getMonth() + 1}/${now.getFullYear()}` })).toBeVisible();
  await expect(button(app, "canoe.png").locator("canvas")).toBeVisible();
  // What a held finger opens stays when it is lifted.
  const place = (await button(app, "camp.png").boundingBox())!;
  // Playwright's touchscreen can only tap. Holding a finger down takes the raw events of the
  // DevTools protocol, with `touchEnd` sent later.
  const devtools = await app.context().newCDPSession(app);
  await devtools.send("Input.dispatchTouchEvent", {
    type: "touchStart",
    touchPoints: [{ x: place.x + 9, y: place.y + 9 }],
  });
  // Has to appear while the finger is still down, before `touchEnd` is sent.
  await expect(button(app, "Delete")).toBeVisible();
  await devtools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await button(app, "Delete").tap();
  await expect(button(app, "camp.png")).toHaveCount(0);
  // It is downloaded once, however often somebody looks at it.
  await host.recordShell("openFile", { result: false });
  // Empties the record, as `openedCount` below is to count only what the photo brings about.
  await host.takeShellCalls();
  const linkCame = Promise.withResolvers<void>();
  // The answer with the link waits for `linkCame`, so the second tap surely falls into the time of
  // the first one's download.
  cloud.fail(/\/download$/, { until: linkCame.promise }, 1);
  await button(app, "canoe.png").tap();
  await expect(button(app, "canoe.png"), "the tap counts").toHaveAttribute("aria-busy", "true");
  await button(app, "canoe.png").tap();
  linkCame.resolve();
  await expect(app.getByRole("heading", { name: "canoe.png" })).toBeVisible();
  // Two taps, one request: the second tap must not start a download of its own.
  expect(cloud.requests.filter((line) => line.endsWith("/download"))).toHaveLength(1);
  await button(app, "Back").tap();
  await host.recordShell("openFile", { result: true });
  await button(app, "canoe.png").tap();
  const opened: unknown[] = [];
  // Taking the calls removes them from the record, so each poll adds the new ones to `opened`.
  // `push` returns the new length, which is the count so far.
  const openedCount = async () => {
    const calls = await host.takeShellCalls();
    return opened.push(...calls.flatMap(({ method, argument }) => (method === "openFile" ? [argument] : [])));
  };
  // The first call is the one that was refused, after which the app showed the picture itself; the
  // second comes from the tap after "Back".
  await expect.poll(openedCount).toBe(2);
  // The same argument both times means that the same copy was opened, not a newly downloaded one.
  expect(opened[0]).toEqual(opened[1]);
  await button(app, "Back").tap();

  const openSeries = async () => {
    await app.getByRole("tab", { name: "Series" }).tap();
    await button(app, /^Lighthouse, Season 1 · 2 videos/).tap();
  };
  await button(app, "Videos").last().tap();
  await openSeries();
  const { json } = await cloud.call("GET", "/api/v1/drive/files/search?q=Lighthouse", { token });
  // The ids are needed to tell the requests for the two episodes apart, as their addresses contain
  // them.
  const idOf = (name: string) => json.items.find((file: { name: string }) => file.name.startsWith(name)).id;
  const second = idOf("Lighthouse S01E02");
  const [firstCame, secondCame] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Both answers are held back, so that the second episode is chosen while the first is still on
  // its way.
  cloud.fail(new RegExp(idOf("Lighthouse S01E01")), { until: firstCame.promise }, 1);
  cloud.fail(new RegExp(second), { until: secondCame.promise }, 1);
  await button(app, "1").tap();
  await button(app, "2").tap();
  // Only when the second request has arrived are both taps known to be under way.
  await expect.poll(() => cloud.requests.some((line) => line.includes(second))).toBe(true);
  // The first episode gets its answer first. An app that simply followed the answers would open
  // the wrong one.
  firstCame.resolve();
  secondCame.resolve();
  await app.getByRole("application").first().waitFor();
  // Read once, without retrying: if the first episode opened and was replaced a moment later, a
  // repeated check would miss it.
  expect(await app.getByRole("application").getAttribute("aria-label"), "the last tap counts").toMatch(/S01E02/);
  await app.keyboard.press("Escape");

  await button(app, "Start from Episode 1").tap();
  await expect(app.getByText("/ 01:30")).toBeVisible();
  // Nine steps have to cover the whole film of 90 seconds; below, six are enough because it
  // resumes at 40.
  for (let seeks = 0; seeks < 9; seeks++) await app.keyboard.press("ArrowRight");
  await expect(app.getByText("Finished")).toBeVisible();
  await button(app, "Back").tap();
  // Having finished the first episode, the series must offer the next one rather than the same
  // again.
  await expect(button(app, "Start from Episode 2")).toBeVisible();
  await button(app, "Back").tap();
  await button(app, "Back").tap();

  // The other device stopped at 40 of 90 seconds. The 50 seconds that remain are shown as "1 min
  // left", and the player resumes from 00:40.
  const position = { position_ms: 40_000, duration_ms: 90_000 };
  await cloud.call("POST", `/api/v1/drive/files/${second}/position`, { token, body: position });
  await button(app, "Videos").last().tap();
  await expect(app.getByText("1 min left")).toBeVisible();
  await openSeries();
  await button(app, "Continue Episode 2").tap();
  await expect(app.getByText("Resumed from 00:40")).toBeVisible();
  // Left soon after resuming, the episode must still be offered for continuing, not count as
  // finished.
  await app.keyboard.press("Escape");
  await button(app, "Continue Episode 2").tap();
  await expect(app.getByText("/ 01:30")).toBeVisible();
  for (let seeks = 0; seeks < 6; seeks++) await app.keyboard.press("ArrowRight");
  await expect(app.getByText("Finished")).toBeVisible();
  await button(app, "Back").tap();
  await button(app, "Back").tap();
  await app.getByRole("tab", { name: "All" }).tap();
  // Once watched to the end, the video may no longer be listed as half seen.
  await expect(app.getByText("1 min left")).toHaveCount(0);
});
