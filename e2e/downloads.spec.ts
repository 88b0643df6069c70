/*
 * Downloads files from a test site and compares three views of them: the app's lists, the files in
 * the host's data folder and the requests that the site received. The site's handlers decide what
 * each test is about, by giving a file once or by stopping in the middle of it. The helpers open a
 * page, take the file it offers and look at the disk, where results are polled because they come
 * some time after the taps.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import type { Page } from "@playwright/test";
import { type AppHost, expect, searchFieldOf, tapPageUntil, test } from "./app.ts";

test.use({ hasTouch: true });

/**
 * Leaves the body open, so that each test can append its link to it.
 */
const head = '<meta name="viewport" content="width=device-width"><body>';

async function open(app: Page, url: string): Promise<void> {
  // Into the search field of the new-tab page, or the address bar of another one.
  await searchFieldOf(app)
    .or(app.getByRole("button", { name: /^Address bar: / }))
    .tap();
  // Typed on the keyboard instead of filled into a field, because the tap may have been on the
  // address bar's button, which is no field itself.
  await app.keyboard.type(url);
  await app.keyboard.press("Enter");
}

/** A dialog that has been answered is still on its way out when the next one opens. */
const press = (app: Page, name: string) => app.getByRole("button", { name, exact: true }).last().tap();

/** Taps the page until it offers a file, and takes it. */
async function downloadFrom(app: Page): Promise<void> {
  await tapPageUntil(app, app.getByRole("alertdialog", { name: "Download file" }));
  await press(app, "Download");
}

async function openDownloads(app: Page): Promise<void> {
  await press(app, "Menu");
  await press(app, "Downloads");
}

/**
 * Gives null as long as the file can't be read, so a poll can wait for it to appear and, after a
 * deletion, for it to be gone.
 */
const fileOf = (host: AppHost, name: string) =>
  readFile(path.join(host.dataFolder, "support/downloads/state", name), "utf8").catch(() => null);

/** How many bytes there are of each download that the page engine loads. */
async function partsOf(host: AppHost): Promise<number[]> {
  // The names come back relative to the data folder, with their subfolders, and need it in front
  // again before `stat`.
  const names = await readdir(host.dataFolder, { recursive: true });
  const parts = names.filter((name) => name.endsWith(".part")).map((name) => path.join(host.dataFolder, name));
  return Promise.all(parts.map(async (part) => (await stat(part)).size));
}

test("a file that its site gives only once is loaded, opened, and deleted when the person wants that", async ({
  app,
  host,
  site,
}) => {
  // The second request for the file gets a 410. The download can succeed only with the response
  // that made the app offer it, not by asking again.
  let wasGiven = false;
  site.page("/file", (_, response) => {
    if (wasGiven) response.writeHead(410).end();
    else response.setHeader("Content-Disposition", 'attachment; filename="notes.txt"').end("Some notes");
    wasGiven = true;
  });
  // The link covers the whole page, so a tap anywhere on it will do.
  await open(app, site.page("/files", `${head}<a href="/file" style="position: fixed; inset: 0">The file</a>`));
  await downloadFrom(app);
  await expect(app.getByText("Downloading notes.txt")).toBeVisible();
  await expect.poll(() => fileOf(host, "notes.txt")).toBe("Some notes");

  await openDownloads(app);
  // "Some notes" is ten characters long, hence 10 B.
  await expect(app.getByText(/^10 B · Today/)).toBeVisible();
  // Takes away the calls recorded so far, so that an "openFile" found below belongs to the tap.
  await host.takeShellCalls();
  await host.recordShell("openFile", { result: true });
  await app.getByRole("button", { name: /^notes.txt/ }).tap();
  await expect.poll(async () => (await host.takeShellCalls()).map(({ method }) => method)).toContain("openFile");
  // Without a program for it, the app shows it itself.
  await host.recordShell("openFile", { result: false });
  await app.getByRole("button", { name: /^notes.txt/ }).tap();
  await expect(app.getByRole("heading", { name: "notes.txt" })).toBeVisible();
  await press(app, "Back");
  await press(app, "More: notes.txt");
  await app.getByRole("button", { name: "Delete file" }).tap();
  await expect(app.getByText('"notes.txt" (10 B) will be deleted')).toBeVisible();
  await press(app, "Delete file");
  await expect(app.getByText("No downloads yet")).toBeVisible();
  // The list is empty at once, but the file itself has to go from the disk, too.
  await expect.poll(() => fileOf(host, "notes.txt")).toBe(null);
});

test("a download that a kill of everything cuts off goes on where it was", async ({ app, host, site }) => {
  const ranges: (string | undefined)[] = [];
  // While this is false, the site sends four of the ten bytes and leaves the response open, which
  // holds the download in the middle.
  let isWhole = false;
  site.page("/film", (request, response) => {
    const { range } = request.headers;
    ranges.push(range);
    // "bytes=4-" gives 4, and a request without a range gives 0.
    const start = Number(/\d+/.exec(range ?? "")?.[0] ?? 0);
    // For a start at 4 this is a 206 with six bytes announced and "bytes 4-9/10" as the range. The
    // same ETag on both answers tells that the file hasn't changed in between.
    response.writeHead(range ? 206 : 200, {
      "Content-Type": "text/x-film",
      "Content-Disposition": 'attachment; filename="film.txt"',
      "Content-Length": 10 - start,
      ETag: '"1"',
      ...(range && { "Content-Range": `bytes ${start}-9/10` }),
    });
    if (isWhole) response.end("0123456789".slice(start));
    else response.write("0123");
  });
  await open(app, site.page("/films", `${head}<a href="/film" style="position: fixed; inset: 0">The film</a>`));
  await downloadFrom(app);
  await openDownloads(app);
  await expect(app.getByText("10 B · Connecting")).toBeVisible();
  // The four bytes must be on the disk before the kill, or there would be nothing to go on from.
  await expect.poll(() => partsOf(host)).toContain(4);
  // SIGKILL can't be handled, so the host gets no chance to put anything in order.
  await host.stop("SIGKILL");
  isWhole = true;
  // The first tap may have been one of several.
  ranges.length = 0;
  await host.startAgain();
  await app.goto(host.address);
  await expect.poll(() => fileOf(host, "film.txt")).toBe("0123456789");
  // A single request, for the bytes from the fifth on: a download that began anew would have left
  // an undefined range here.
  expect(ranges).toEqual(["bytes=4-"]);
  await openDownloads(app);
  await expect(app.getByText(/^10 B · Today/)).toBeVisible();
});

test("what was downloaded in incognito is in no list of later, and its files go when the person wants that", async ({
  app,
  host,
  site,
}) => {
  site.page("/file", (_, response) => {
    response.setHeader("Content-Disposition", 'attachment; filename="secret.txt"').end("A secret");
  });
  // The tab has to be an incognito one before the site is opened, as the download belongs to the
  // tab it came from.
  await app.getByRole("button", { name: "Tabs" }).tap();
  await app.getByRole("tab", { name: /^Incognito/ }).tap();
  await press(app, "New incognito tab");
  await open(app, site.page("/files", `${head}<a href="/file" style="position: fixed; inset: 0">The file</a>`));
  await downloadFrom(app);
  await expect.poll(() => fileOf(host, "secret.txt")).toBe("A secret");
  // The file is on the disk like any other, but the stored list must not name it, or it would turn
  // up after a restart.
  expect(await fileOf(host, "downloads.json")).not.toContain("secret");
  // An ordinary tab can't make the app forget it either.
  await app.getByRole("button", { name: "Tabs" }).tap();
  await app.getByRole("tab", { name: /^Tabs/ }).tap();
  await press(app, "New tab");
  await openDownloads(app);
  await expect(app.getByText("No downloads yet")).toBeVisible();
  await press(app, "More");
  await app.getByText("Download settings").tap();
  // The settings must not give away either that there is something from incognito.
  await expect(app.getByText("Nothing to clear")).toBeVisible();
  await press(app, "Back");
  await press(app, "Back");
  await app.getByRole("button", { name: "Tabs" }).tap();
  await app.getByRole("tab", { name: /^Incognito/ }).tap();
  // Closing the last incognito tab is what brings up the question about the files that were left.
  await app.getByRole("button", { name: /^Close: / }).tap();
  await expect(app.getByText("All incognito tabs are closed. Delete the 1 file ")).toBeVisible();
  await press(app, "Delete files");
  await expect.poll(() => fileOf(host, "secret.txt")).toBe(null);
});
