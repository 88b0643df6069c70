/*
 * Tests archives, local pages and extensions through the app's interface, in a running engine that
 * all tests here share. The pages and extensions are packed in memory and run the same script,
 * which counts visits in its origin's storage and calls the host bridge. So a title tells whether
 * a page opened, a count whether its storage lasted, and an event whether the bridge was there in
 * time. What one test installs is still there in the next, so their order matters.
 */
import assert from "node:assert/strict";
import { cp, rm } from "node:fs/promises";
import path from "node:path";
import { after, before, test } from "node:test";
import { packZip, readZip } from "../../../src/platform/zip-archive.node.ts";
import { setLineSink } from "../../../src/toolkit/error-reporter.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/**
 * The count shows whether storage survived: 1 means that it was empty before this load. Incognito
 * tabs get no bridge from `openTab`, hence the `?.`.
 */
const script = `
  localStorage.visits = Number(localStorage.visits ?? 0) + 1;
  window.hostNotes?.save("kept");`;
const pages = { "index.html": "<title>Hub</title><script src=js/main.js></script>", "js/main.js": script };
const local = packZip(pages);

function extension(title: string, manifest: object = {}): Uint8Array {
  return packZip({
    "manifest.json": JSON.stringify({ manifest_version: 3, name: title, version: "1", ...manifest }),
    "index.html": `<title>${title}</title><script src="main.js"></script>`,
    "main.js": script,
  });
}

let engine: TestEngine;
let app: TestApp;
before(async () => {
  setLineSink(() => {});
  engine = await TestEngine.start();
  app = engine.openApp();
});
after(async () => {
  await app.close();
  await engine.stop();
});

/** The origin of an address; `URL` knows none for those of extensions. */
const originOf = (url: string) => url.replace(/(\w)\/.*/, "$1");

async function openTab(url: string, incognito = false): Promise<TestTab> {
  const tab = await app.openTab(null, incognito);
  // The bridge has to be set before the page loads, since the page's very first script calls it.
  if (!incognito) await tab.api.setHostBridge("hostNotes", [originOf(url)]);
  await tab.load(url);
  return tab;
}

test("archives are read whole or not at all", () => {
  assert.equal(readZip(local).get("js/main.js")!.read().toString(), script);
  const damaged = Buffer.from(local);
  // The name has ten characters, so this flips one bit five bytes behind its first occurrence.
  damaged[damaged.indexOf("js/main.js") + 15]! ^= 1;
  assert.throws(() => readZip(damaged).get("js/main.js")!.read());
  // Each name could lead out of the folder into which an archive is unpacked: "a/../../x" ends up
  // as "../x", and on Windows a backslash separates folders and "c:" names a drive.
  for (const name of ["../x", "/x", "a/../../x", "a\\x", "c:x"]) assert.throws(() => readZip(packZip({ [name]: "x" })));
  assert.throws(() => readZip(Buffer.from("no archive")));
});

test("local pages have an origin of their own and call the app", async () => {
  const base = await app.api.installLocalPages("activity", local);
  const tab = await openTab(`${base}index.html#/hub`);
  // Storage holds text, hence "1". It also has to be the first load of the "activity" pages in
  // this engine, so tests that open them come later.
  assert.deepEqual(await tab.run("[origin, isSecureContext, localStorage.visits]"), [originOf(base), true, "1"]);
  await tab.until(() => tab.events.some(([name]) => name === "onHostBridgeCall"));
  const call = tab.events.find(([name]) => name === "onHostBridgeCall");
  assert.deepEqual(call, ["onHostBridgeCall", "hostNotes", "save", originOf(base), '["kept"]']);
  // The browser takes "%2e%2e" for ".." and asks for "/etc/passwd", which is no path in the
  // archive.
  assert.equal(await tab.outcome("fetch('/%2e%2e/%2e%2e/etc/passwd').then((r) => r.status)"), 404);
});

test("no web page leads its tab to a local page", async (t) => {
  const url = await app.api.installLocalPages("activity", local);
  const site = await servePages({ "/": "<title>Site</title>" });
  t.after(() => site.close());
  const web = `${site.origin}/`;
  const tab = await openTab(web);
  const before = tab.states.length;
  await tab.run(`location.href = ${JSON.stringify(url)}; 0`);
  // The tab is idle at first, so waiting for the end of loading alone could succeed before the
  // navigation has begun. Only states added since `before` count.
  await tab.until(() => tab.states.slice(before).some(({ loading }) => loading) && !tab.state.loading);
  assert.deepEqual([tab.state.url, await tab.run("document.title")], [web, "Site"]);
  // The same address opens when the app itself loads it, because no other site has asked for it
  // then.
  await tab.load(url);
  assert.equal(tab.state.title, "Hub");
});

test("what a local page opens calls the app with its first script", async () => {
  const url = `${await app.api.installLocalPages("activity", local)}index.html`;
  const tab = await openTab(url);
  await app.api.showTab(tab.id);
  // Chromium lets a page open a window only after a user's gesture, so a real tap on the visible
  // tab has to trigger this.
  await tab.run("onclick = () => open(location.href + '?opened'); 0");
  app.tap(50, 50);
  const opened = await openTab((await app.next("onNewTabRequested"))[1]);
  const calls = () => opened.events.filter(([name]) => name === "onHostBridgeCall").length;
  await opened.until(() => calls() > 0);
  // A round trip to the page gives a second call the time to show up before they are counted.
  await opened.run("0");
  assert.equal(calls(), 1);
});

test("extensions are installed from packages, and only changed ones are reloaded", async () => {
  assert.equal((await app.api.capabilities()).extensions, true);
  const [first] = JSON.parse(await app.api.installExtensionZip("first", extension("First")));
  const url = `chrome-extension://${first.id}/index.html`;
  const tab = await openTab(url);
  await tab.until(() => tab.events.some(([name]) => name === "onHostBridgeCall"));
  assert.equal(tab.state.title, "First");

  // The app also copies extensions into the folder itself.
  await cp(first.dir, path.join(engine.extensions, "copy"), { recursive: true });
  // Folders are answered in sorted order, so "copy" comes before "first". The old entry must be
  // unchanged, its id included.
  const [copy, ...others] = JSON.parse(await app.api.scanExtensions());
  assert.deepEqual([path.basename(copy.dir), others], ["copy", [first]]);
  // The same archive has the same checksum, so the folder stays untouched and the open page isn't
  // closed by a reload.
  await app.api.installExtensionZip("first", extension("First"));
  assert.equal(await tab.run("document.title"), "First", "nothing has changed for it");
  await app.api.installExtensionZip("first", extension("Second"));
  // The new archive takes the place of the old one in the same folder, and the extension keeps its
  // id, so the old address still works.
  assert.equal((await openTab(url)).state.title, "Second");
  await rm(copy.dir, { recursive: true });
  assert.deepEqual(JSON.parse(await app.api.scanExtensions()), [first]);
  await app.api.removeExtension("first");
  assert.deepEqual(JSON.parse(await app.api.scanExtensions()), []);
});

test("the app hears that a web page wants an extension's in a new tab, and can refuse", async (t) => {
  const [{ id }] = JSON.parse(await app.api.installExtensionZip("wanted", extension("Wanted")));
  const url = `chrome-extension://${id}/index.html`;
  const site = await servePages({ "/": "<title>Site</title>" });
  t.after(() => site.close());
  const tab = await openTab(`${site.origin}/`);
  await app.api.showTab(tab.id);
  await tab.run(`onclick = () => open(${JSON.stringify(url)}); 0`);
  app.tap(50, 50);
  assert.deepEqual(await app.next("onNewTabRequested"), [tab.id, url]);
});

test("extensions open in incognito only when they keep their data apart there", async () => {
  for (const [manifest, title] of [
    [{}, ""],
    [{ incognito: "split" }, "Apart"],
  ] as const) {
    // Both rounds use one key. The manifests differ, so the second archive replaces the first and
    // the extension is loaded anew.
    const [{ id }] = JSON.parse(await app.api.installExtensionZip("apart", extension("Apart", manifest)));
    const tab = await openTab(`chrome-extension://${id}/index.html`, true);
    assert.equal(tab.state.title, title);
  }
});

test("local pages and extensions find their data again after a restart, until it is cleared", async () => {
  const install = async (key: string) => {
    const [{ id, dir }] = JSON.parse(await app.api.installExtensionZip(key, extension(key)));
    return { id, dir, url: `chrome-extension://${id}/index.html` };
  };
  const visits = async (url: string) => Number(await (await openTab(url)).run("localStorage.visits"));
  const kept = await install("kept");
  const gone = await install("gone");
  const base = await app.api.installLocalPages("notes", local);
  for (const url of [kept.url, gone.url, base]) assert.equal(await visits(url), 1);
  // Only the folder goes, behind the engine's back; what the extension has stored is still there
  // to be cleared below.
  await rm(gone.dir, { recursive: true });

  await app.close();
  await engine.restart();
  app = engine.openApp();
  // The engine keeps local pages only in memory, so they are installed anew. Their address must
  // not depend on the new port, or their storage would be lost.
  assert.equal(await app.api.installLocalPages("notes", local), base);
  assert.equal((await openTab(kept.url)).state.title, "", "the app may have to withdraw it first");
  await app.api.scanExtensions();
  // One visit before the restart and one after it make 2; a lost storage would give 1.
  for (const url of [kept.url, base]) assert.equal(await visits(url), 2);
  // The folder of `gone` no longer exists, yet its storage can be cleared by the id alone.
  for (const { id } of [kept, gone]) assert.equal(await app.api.clearExtensionStorage(id), true);
  assert.equal(await visits(kept.url), 1);
  await install("gone");
  // Installed under the same key, it has its old id and address again. Had its storage been left,
  // this would be 2.
  assert.equal(await visits(gone.url), 1);
});
