/*
 * Drives a real engine against a small local site and checks that cookies, downloads, extension
 * data and crashes stay with the storage they belong to. The site answers with the cookie it got
 * as the page title, so a tab's title tells which storage loaded it. The tests share one engine,
 * profile and site and run in order: later ones count on the "me" and "colleague" sign-ins of
 * earlier ones, and on the storage in which these left the app. A restart ends the app's run, so
 * `app` is then replaced.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { after, before, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { DownloadRequest } from "../../src/platform/engine/engine-messages.ts";
import { packZip } from "../../src/platform/zip-archive.node.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "./test-engine.node.ts";

const work = "0a".repeat(32);
const play = "0b".repeat(32);

/**
 * `/window` is never answered, so this settles only when the browser drops the connection.
 */
const windowClosed = Promise.withResolvers<void>();
const site = await servePages({
  "/": ({ headers }, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end(`<title>${headers.cookie ?? "nobody"}</title>`);
  },
  "/sign-in": ({ url }, response) => {
    // A cookie without "=" comes back as its bare value: `/sign-in?me` ends at "/" with the title
    // "me". Without Max-Age it would be a session cookie and need not outlive a restart.
    response.writeHead(302, { "set-cookie": `${url!.split("?")[1]}; Max-Age=9999`, location: "/" }).end();
  },
  "/opener": `<html style="height: 100%"><script>onclick = () => open("/window")</script>`,
  "/window": (_, response) => void response.on("close", windowClosed.resolve),
  "/film": ({ headers }, response) => {
    if (headers.cookie !== "colleague") return response.writeHead(403).end();
    const start = headers.range ? 4 : 0;
    const range = headers.range && { "content-range": "bytes 4-9/10" };
    const type = { "content-type": "video/mp4", "content-disposition": "attachment; filename=film.mp4" };
    // The first answer promises 10 bytes, sends 4 and stays open, so the download can't finish in
    // that run. A request with a range gets the other 6, and the etag lets the client know that
    // the file is the same.
    response.writeHead(start ? 206 : 200, { ...type, "content-length": 10 - start, etag: '"1"', ...range });
    if (start) response.end("456789");
    else response.write("0123");
  },
});
let engine: TestEngine;
let app: TestApp;

before(async () => {
  engine = await TestEngine.start();
  app = engine.openApp();
});

after(async () => {
  await app.close();
  await engine.stop();
  site.close();
});

const folderOf = (storage: string) => `${engine.profile}-identities/${storage}`;

/**
 * A tab that leaves its page keeps its title until it loads again, so a title proves a new load
 * only when it differs from the one before.
 */
function untilAt(tab: TestTab, title: string): Promise<void> {
  return tab.until(({ state }) => !state.loading && state.title === title);
}

async function signIn(tab: TestTab, name: string): Promise<void> {
  await tab.load(`${site.origin}/sign-in?${name}`);
  await untilAt(tab, name);
}

test("each identity has sign-ins of its own, also after a restart, until it is removed", async () => {
  let tab = await app.openTab();
  const hidden = await app.openTab();
  const incognito = await app.openTab(null, true);
  await app.api.showTab(tab.id);
  await signIn(incognito, "secret");
  // A global variable is lost with its page. Reading it later shows that the page was neither
  // replaced nor reloaded.
  await incognito.run("kept = 1");
  await signIn(tab, "me");
  await hidden.load(`${site.origin}/?hidden`);

  await app.storages.use(work);
  await untilAt(tab, "nobody");
  // The tab goes on in a new page that has loaded nothing but the address, so the history of the
  // old storage is gone.
  assert.deepEqual([tab.state.url, tab.state.canGoBack], [`${site.origin}/`, false]);
  await signIn(tab, "colleague");
  // Changes the storage and back again, before any Chromium can start.
  await Promise.all([play, "", work, ""].map((storage) => app.storages.use(storage)));
  // The last of the four calls counts: `#openPage` closes a page whose storage is no longer the
  // tab's, and tries again.
  await untilAt(tab, "me");
  await app.storages.use(work);
  await untilAt(tab, "colleague");

  // After six changes of storage the hidden tab has still been requested once, by its first load:
  // it sleeps until it is shown.
  const before = site.requests.filter((url) => url === "/?hidden").length;
  assert.equal(before, 1);
  await app.api.showTab(hidden.id);
  await untilAt(hidden, "colleague");
  assert.equal(await incognito.run("kept + document.title"), "1secret");
  // `leavePage` forgets the page before closing it, so its end is not taken for a crash or a
  // closed tab.
  assert.deepEqual([...app.seen("onTabCrashed"), ...app.seen("onTabClosed")], []);

  await app.close();
  await engine.restart();
  app = engine.openApp();
  await app.storages.use(work);
  tab = await app.openTab(`${site.origin}/`);
  await untilAt(tab, "colleague");
  await app.api.showTab(tab.id);
  await app.storages.use("");
  await app.storages.remove(work);
  assert.equal(existsSync(folderOf(work)), false);
  await untilAt(tab, "me");
  // The same name can be used again after the removal, and starts without the old cookies.
  await app.storages.use(work);
  await untilAt(tab, "nobody");
});

test("an identity whose Chromium can't start is left again", async () => {
  const broken = "0c".repeat(32);
  const tab = await app.openTab(`${site.origin}/`);
  await app.api.showTab(tab.id);
  // The test before has left the app in `work`.
  await app.storages.use("");
  await untilAt(tab, "me");
  // A plain file where the folder belongs keeps this storage's Chromium from starting. `load` then
  // refuses the address, which the tab reports as its last event.
  await writeFile(folderOf(broken), "no folder");
  await app.storages.use(broken);
  await tab.until(() => tab.events.at(-1)?.[0] === "onLoadError");
  await app.storages.use("");
  await untilAt(tab, "me");
  await rm(folderOf(broken));
  await app.storages.use(broken);
  await untilAt(tab, "nobody");
  await app.storages.use("");
  // The next test expects no folder but that of `work`.
  await app.storages.remove(broken);
});

test("what was begun with an identity goes on with its cookies, also after a restart and without it", async () => {
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await app.storages.use(work);
  await signIn(tab, "colleague");
  await tab.run(`location = "/film"; 0`);
  const [, film] = await app.next("onDownloadRequested");
  await app.storages.use("");
  // The app is back in the first storage, but the site gives the film only to "colleague": the
  // download must still use the cookies of the page that offered it.
  assert.equal(await app.api.startDownload(film, false), true);
  await untilAt(tab, "me");
  const other = new DownloadRequest({ ...film, fileName: "other.mp4" });
  assert.equal(await app.api.startDownload(other, false), false, "others don't get them");
  // The last run had no time to remove this one.
  await mkdir(folderOf(play), { recursive: true });
  await writeFile(`${folderOf(play)}.leaving`, "");
  await app.close();
  await engine.restart();
  app = engine.openApp();
  let text = "";
  // The file is missing or empty until the download is done. Its text is then "0123" from the
  // first run and "456789" from the second, though the new run never enters `work`.
  while (text === "") text = await readFile(path.join(engine.downloads, "film.mp4"), "utf8").catch(() => sleep(20, ""));
  assert.equal(text, "0123456789");
  // The restart has removed both the folder of `play` and the `.leaving` file that marked it.
  assert.deepEqual(await readdir(path.dirname(folderOf(work))), [work]);
});

test("a window that was opened with one identity isn't loaded with the next one", async () => {
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(`${site.origin}/opener`);
  // Browsers let a page open a window only after a real press; the full height makes the page
  // reach the tapped point.
  app.tap(50, 50);
  while (!site.requests.includes("/window")) await sleep(5);
  await app.storages.use(work);
  // A busy machine may have taken so long that the app was asked for a tab before.
  const askedBefore = app.seen("onNewTabRequested");
  // `#moveTo` closes the waiting windows of the storage it leaves, which ends the request.
  await windowClosed.promise;
  assert.deepEqual(app.seen("onNewTabRequested"), askedBefore);
  await app.api.closeTab(tab.id);
});

test("a crash leaves the tabs of other storages alone", async () => {
  await app.storages.use(work);
  const tab = await app.openTab(`${site.origin}/`);
  const incognito = await app.openTab(`${site.origin}/`, true);
  // Incognito tabs share the Chromium of the first storage, so killing that one takes them along
  // and spares the tab in `work`.
  for (const [storage, lost, left] of [
    [work, tab, incognito],
    ["", incognito, tab],
  ] as const) {
    await Promise.all([tab, incognito].map((one) => one.until(({ state }) => !state.loading && state.title !== "")));
    await left.run("kept = 1");
    engine.kill("browser", storage);
    assert.deepEqual(await app.next("onTabCrashed"), [lost.id]);
    await lost.api.reload();
    // A crashed tab keeps its old title and doesn't count as loading. Without this wait, the next
    // round could take it for loaded.
    await lost.until(({ state }) => state.loading);
    assert.equal(await left.run("kept"), 1);
  }
  assert.deepEqual(app.seen("onTabCrashed"), []);
});

test("no file tells where a person has been with any identity once the engine has forgotten it", async () => {
  const tab = await app.openTab();
  for (const storage of [work, ""]) {
    await app.storages.use(storage);
    await tab.load(`${site.origin}/?forgotten`);
  }
  await app.api.closeTab(tab.id);
  await app.visits.forget();
  await app.close();
  // A run that was killed leaves such files, and nobody may use that identity again.
  const pages = path.join(folderOf("0e".repeat(32)), "Default", "Sessions");
  await mkdir(pages, { recursive: true });
  await writeFile(path.join(pages, "Session_1"), "?forgotten");
  await engine.restart();
  app = engine.openApp();
  const telling: string[] = [];
  // The profile and the folders of the identities lie side by side, so their parent covers both.
  // Latin-1 turns each byte into one character, which makes binary files searchable too.
  for (const name of await readdir(path.dirname(engine.profile), { recursive: true })) {
    // A folder, or a file that Chromium has just removed.
    const text = await readFile(path.join(path.dirname(engine.profile), name), "latin1").catch(() => "");
    if (text.includes("?forgotten")) telling.push(name);
  }
  assert.deepEqual(telling, []);
});

test("the engine forgets where a person has been also while its Chromium is down", async () => {
  await app.storages.use("");
  const tab = await app.openTab(`${site.origin}/`);
  await untilAt(tab, "me");
  engine.kill("browser");
  assert.deepEqual(await app.next("onTabCrashed"), [tab.id]);
  await app.visits.forget();
  await tab.api.reload();
  // Forgetting the visits leaves the sign-in in place.
  await untilAt(tab, "me");
});

test("extensions are the same with every identity, and keep their data apart until it is cleared", async () => {
  const script = "localStorage.visits = Number(localStorage.visits ?? 0) + 1";
  const manifest = JSON.stringify({ manifest_version: 3, name: "Notes", version: "1" });
  // Chromium runs no inline scripts in extension pages, hence the separate file.
  const page = '<title>Notes</title><script src="main.js"></script>';
  const archive = packZip({ "manifest.json": manifest, "index.html": page, "main.js": script });
  const [{ id }] = JSON.parse(await app.api.installExtensionZip("notes", archive));
  const tab = await app.openTab();
  const visits = async () => {
    await tab.load(`chrome-extension://${id}/index.html`);
    return tab.run("localStorage.visits");
  };
  assert.equal(await visits(), "1");
  await app.storages.use(work);
  assert.deepEqual([await visits(), await visits()], ["1", "2"]);
  await app.storages.use("");
  assert.equal(await visits(), "2");
  // One call clears the data in both storages: the counts of 2 here and 2 in `work` each start
  // again at 1.
  assert.equal(await app.api.clearExtensionStorage(id), true);
  assert.equal(await visits(), "1");
  await app.storages.use(work);
  assert.equal(await visits(), "1");
  await app.api.removeExtension("notes");
  await tab.load(`chrome-extension://${id}/index.html`);
  assert.notEqual(tab.state.title, "Notes");
});
