import assert from "node:assert/strict";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { after, before, test } from "node:test";
import { selfSignedCertificate } from "../../src/platform/certificate.node.ts";
import { encodeViewMessage } from "../../src/platform/engine/view/view-messages.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "./test-engine.node.ts";

const site = await servePages({
  "/": "<title>Start</title><a href=/next>next</a>",
  "/next": "<title>Next</title>",
  "/moved": (_, response) => response.writeHead(302, { location: "/next?moved" }).end(),
  "/file": (_, response) => response.writeHead(200, { "content-disposition": "attachment" }).end("x"),
  "/nothing": (_, response) => response.writeHead(204).end(),
  "/empty": (_, response) => response.writeHead(404).end(),
  "/slow": () => {},
  "/opener": `<title>Opener</title><body style="height: 500px; margin: 0"><a href="/linked" style="display: block">link</a><script>
    onmessage = (event) => { document.title = event.data };
    onclick = () => { const start = performance.now(); open("/opened"); opened = performance.now() - start };
  </script>`,
  "/linked": "<title>Linked</title>",
  "/calls": `<html style="height: 100%"><script>
    onclick = () => { opened = open("/next", "other", location.search.slice(1)); opened.focus() };
  </script>`,
  "/leads": `<html style="height: 100%"><script>
    onclick = () => open(location.origin.replace("127.0.0.1", "localhost") + "/next");
  </script>`,
  "/shop": `<form method="post" action="/order"></form><script>document.forms[0].submit()</script>`,
  "/order": ({ method }, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end(`<title>${method === "POST" ? "Ordered" : "Your orders"}</title>`);
  },
  "/embeds": `<script>
    onmessage = (event) => { document.title = event.data };
    document.write('<iframe src="' + location.origin.replace("127.0.0.1", "localhost") + '/embedded"></iframe>');
  </script>`,
  "/embedded": `<script>
    document.cookie = "embedded=1; SameSite=None; Secure";
    parent.postMessage(document.cookie, "*");
  </script>`,
  "/opened": `<title>Opened</title><script>opener.postMessage("hello", "*")</script>`,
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

/** The states as short lines. */
function story(tab: TestTab, from: number): string[] {
  const lines = tab.states.slice(from).map(({ url, title, loading, canGoBack, canGoForward }) => {
    const path = url.replace(site.origin, "") || "none";
    return loading ? `loading ${path}` : `at ${path} "${title}"${canGoBack ? " <" : ""}${canGoForward ? " >" : ""}`;
  });
  return lines.filter((line, index) => line !== lines[index - 1]);
}

test("a load tells its address from the start, and back and forward tell theirs", async () => {
  const tab = await app.openTab(`${site.origin}/`);
  await tab.until(() => tab.events.length === 1);
  assert.deepEqual(story(tab, 0), ['at none ""', "loading /", 'at / "Start"']);
  await tab.load(`${site.origin}/moved`);
  assert.equal(story(tab, 0)[3], "loading /moved");
  assert.equal(story(tab, 0).at(-1), 'at /next?moved "Next" <');
  for (const [go, end] of [
    ["goBack", 'at / "Start" >'],
    ["goForward", 'at /next?moved "Next" <'],
  ] as const) {
    const before = tab.states.length;
    tab.events.length = 0;
    await tab.api[go]();
    await tab.until(() => tab.events.length === 1);
    assert.equal(tab.state.loading, false);
    assert.ok(tab.states[before]!.loading, go);
    assert.equal(story(tab, 0).at(-1), end);
    assert.equal(tab.events[0]![0], "onPageLoaded");
  }
});

const failures: [what: string, url: string, code: number][] = [
  ["a server that refuses", "http://127.0.0.1:3999/x", -102],
  ["a name that doesn't exist", "http://nowhere.invalid/", -105],
  ["a port that nobody should use", "http://127.0.0.1:1/", -312],
  ["an empty answer that is an error", `${site.origin}/empty`, -379],
  ["a script", "javascript:document.title='ran'", -301],
  ["a script in disguise", " java\nscript:document.title='ran'", -301],
  ["Chromium's own pages", "about:version", -301],
  ["a document inside its address", "data:text/html,hello", -301],
  ["a file", "FILE:///etc/passwd", -301],
];

test("a failed load keeps its address and tells Chromium's number", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next`);
  for (const [what, url, code] of failures) {
    tab.events.length = 0;
    await tab.load(url);
    assert.deepEqual(tab.events, [["onLoadError", url, code]], what);
    assert.equal(
      tab.states.some((state) => state.url.startsWith("chrome-error:")),
      false,
    );
    if (code !== -301) assert.equal(tab.state.url, url, what);
  }
  assert.notEqual(await tab.run("document.title"), "ran");
});

test("nothing is left of Chromium's own warning, and no secret word leads past it to the unsafe site", async (t) => {
  const server = createServer(selfSignedCertificate(["127.0.0.1"]), (_, response) => response.end("Unsafe"));
  server.listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(url);
  assert.equal(tab.events.at(-1)![2], -202);
  while ((await tab.run("document.readyState")) !== "complete");
  // It would be seen under the next address.
  assert.equal(await tab.run("document.documentElement.childNodes.length"), 0);

  await tab.run("heard = 0; onkeyup = () => { heard++ }; 0");
  for (const letter of "thisisunsafe") {
    const code = `Key${letter.toUpperCase()}`;
    const key = { type: "key", key: letter, code, keyCode: code.charCodeAt(3), location: 0, repeat: false } as const;
    app.frames.send(encodeViewMessage({ ...key, modifiers: 0, phase: "down", text: letter }));
    app.frames.send(encodeViewMessage({ ...key, modifiers: 0, phase: "up", text: "" }));
  }
  // Where the word works, the document is gone with the last letter.
  while ((await tab.run("window.heard ?? 12")) !== 12);
  const next = await app.openTab();
  await next.load(url);
  assert.deepEqual(next.events, [["onLoadError", url, -202]]);
});

test("a failed load leads back to the page before from its first moment", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next`);
  await tab.load("http://127.0.0.1:1/");
  assert.equal(tab.state.canGoBack, true);
  await tab.api.goBack();
  await tab.until(() => tab.state.title === "Next");
});

test("what becomes a download, or nothing, or is stopped leaves the page as it was", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next`);
  for (const path of ["/file", "/nothing", "/slow"]) {
    const before = tab.states.length;
    await tab.api.loadUrl(site.origin + path);
    await tab.until(() => tab.states.length > before);
    if (path === "/slow") await tab.api.stopLoading();
    await tab.until(() => !tab.state.loading);
    assert.deepEqual(story(tab, before), [`loading ${path}`, 'at /next "Next"']);
  }
});

test("a page that another one opens gets its tab without a second request, and keeps its opener", async () => {
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(`${site.origin}/opener`);
  assert.equal(await tab.run("open('/opened') === null"), true, "without a tap nothing opens");
  app.tap(50, 50);
  const [openerId, url] = await app.next("onNewTabRequested");
  assert.deepEqual([openerId, url], [tab.id, `${site.origin}/opened`]);
  const opened = await app.openTab();
  await opened.load(url);
  assert.deepEqual(story(opened, 1).at(-1), 'at /opened "Opened"');
  assert.equal(site.requests.filter((path) => path === "/opened").length, 1);
  await tab.until(() => tab.state.title === "hello");
  await opened.api.evaluateJavascript("setTimeout(close)");
  assert.deepEqual(await app.next("onTabClosed"), [opened.id, false]);
  app.tap(5, 5, "middle");
  assert.deepEqual(await app.next("onNewTabRequested"), [tab.id, `${site.origin}/linked`], "a link in a new tab");
});

test("a tab closes also when its first page is about to come", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/leads`);
  for (let times = 0; times < 3; times++) {
    await app.api.showTab(tab.id);
    app.tap(50, 50);
    const [, url] = await app.next("onNewTabRequested");
    const opened = await app.openTab();
    await opened.api.loadUrl(url);
    await opened.api.closePage();
    assert.deepEqual(await app.next("onTabClosed"), [opened.id, true]);
  }
});

for (const features of ["", "width=300"]) {
  test(`a page that calls up its other ${features ? "window" : "tab"} asks for it, and doesn't stand still`, async () => {
    const tab = await app.openTab();
    await app.api.showTab(tab.id);
    await tab.load(`${site.origin}/calls?${features}`);
    app.tap(50, 50);
    const [, url] = await app.next("onNewTabRequested");
    const other = await app.openTab(url);
    const show = async (shown: TestTab, last: TestTab) => {
      await app.api.showTab(shown.id);
      // Until Chromium has followed, nobody could say whether the page or the app has brought up the other one.
      for (const [{ api }, isHidden] of [
        [last, true],
        [shown, false],
      ] as const)
        while ((await api.evaluateJavascript("document.hidden")) !== String(isHidden));
    };
    await show(other, tab);
    await other.until(({ state }) => state.title === "Next");
    await show(tab, other);
    app.tap(50, 50);
    assert.deepEqual(await app.next("onTabCalledUp"), [other.id]);
    while (await tab.run("document.hidden"));
    // A page may report the call late, when the next test shows another tab.
    for (const { id } of [other, tab]) await app.api.closeTab(id);
  });
}

test("people stay signed in after a restart, and no page opens by itself", async () => {
  const before = engine.openApp();
  const tab = await before.openTab();
  await tab.load(`${site.origin}/next`);
  await tab.run("document.cookie = 'session=1'");
  await before.close();
  await app.close();
  await engine.restart();
  app = engine.openApp();
  site.requests.length = 0;
  const later = await app.openTab();
  await later.load(`${site.otherOrigin}/next`);
  await later.load(`${site.origin}/`);
  assert.equal(await later.run("document.cookie"), "session=1");
  assert.deepEqual(
    site.requests.filter((path) => path !== "/favicon.ico"),
    ["/next", "/"],
  );
});

test("the engine forgets where a person has been, and goes on remembering", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next?forgotten`);
  await app.api.showTab(tab.id);
  await tab.api.loadUrl(`${site.origin}/file?forgotten`);
  const [, file] = await app.next("onDownloadRequested");
  await app.api.cancelDownload(file);
  await app.visits.forget();
  await tab.load(`${site.origin}/next?known`);
  await app.close();
  await engine.restart();
  app = engine.openApp();
  const history = readFileSync(path.join(engine.profile, "Default", "History"), "latin1");
  assert.deepEqual([history.includes("?forgotten"), history.includes("next?known")], [false, true]);
});

test("a reload doesn't send a form again", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/shop`);
  await tab.until(() => tab.state.title === "Ordered");
  await tab.api.reload();
  await tab.until(() => tab.state.title === "Your orders");
});

test("what a page embeds of another site has its cookies", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/embeds`);
  await tab.until(() => tab.state.title === "embedded=1");
});

test("a crash is told, and the tab loads again", async () => {
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next`);
  for (const what of ["pages", "browser"] as const) {
    engine.kill(what);
    while ((await app.next("onTabCrashed"))[0] !== tab.id);
    assert.deepEqual([tab.state.url, tab.state.loading], [`${site.origin}/next`, false]);
    tab.events.length = 0;
    const scheme = what === "pages" ? "dark" : "light";
    await tab.api.setPreferredColorScheme(scheme);
    await tab.api.reload();
    await tab.until(() => tab.events.length > 0);
    assert.deepEqual(tab.events, [["onPageLoaded", `${site.origin}/next`]]);
    assert.equal(await tab.run(`matchMedia("(prefers-color-scheme: ${scheme})").matches`), true);
  }
  const { session } = await engine.engine.browser();
  const { targetInfos } = await session.send("Target.getTargets", {});
  const open = targetInfos.filter(({ url }) => !url.startsWith("about:blank")).map(({ url }) => url);
  assert.deepEqual(open, [`${site.origin}/next`], "no page comes back unseen");
});

test("a page that crashes while it begins keeps no other one waiting", async () => {
  const { session } = await engine.engine.browser();
  const stopListening = session.on("Target.attachedToTarget", () => {
    stopListening();
    engine.kill("pages");
  });
  // Incognito tabs never get the spare page.
  const [crashing, tab] = [await app.openTab(null, true), await app.openTab(null, true)];
  crashing.api.loadUrl(`${site.origin}/next`).catch(() => {});
  await tab.load(`${site.origin}/next`);
  assert.equal(tab.state.title, "Next");
});

test("a reload brings the page that is on its way, or was before a crash", async () => {
  const requested = async (path: string) => {
    while (!site.requests.includes(path)) await new Promise(setImmediate);
  };
  const waiting = await app.openTab();
  await waiting.api.loadUrl(`${site.origin}/slow?1`);
  await requested("/slow?1");
  await waiting.api.reload();
  const tab = await app.openTab();
  await tab.load(`${site.origin}/next`);
  assert.deepEqual([waiting.state.url, waiting.state.loading], [`${site.origin}/slow?1`, true]);

  await tab.api.loadUrl(`${site.origin}/slow?2`);
  await requested("/slow?2");
  engine.kill("pages");
  while ((await app.next("onTabCrashed"))[0] !== tab.id);
  assert.deepEqual([tab.state.url, tab.state.loading], [`${site.origin}/slow?2`, false]);
  site.requests.length = 0;
  await tab.api.reload();
  await requested("/slow?2");
});
