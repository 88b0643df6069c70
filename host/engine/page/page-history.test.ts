/*
 * Checks where "back" leads among pages that add entries, go on by timer, hang or hold the person.
 * The first four tests drive tabs of one shared engine on one small site, each through an app of
 * its own. The last two give `PageHistory` a session made by hand, which fixes what Chromium
 * answers and when.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { servePages, TestEngine, type TestTab } from "../test-engine.node.ts";
import { PageHistory } from "./page-history.node.ts";

const stay = "history.pushState(null, '', '?stay')";
/**
 * While true, `/slow` never ends its response, so a load of it stays awaited.
 */
let hangs = false;
const site = await servePages({
  "/slow": (_, response) => {
    // Chromium keeps no such page to go back to.
    response.writeHead(200, { "content-type": "text/html", "cache-control": "no-store" });
    if (!hangs) response.end("<title>Slow</title><script>onunload = () => {}</script>");
  },
  "/start": "<title>Start</title><body onclick=\"location = '/passage'\">Go on",
  "/passage": "<title>Passage</title><script>onload = () => setTimeout(() => { location = '/trap' }, 50)</script>",
  "/trap": `<title>Trap</title><script>${stay}; onpopstate = () => ${stay}</script>Stay`,
  "/news": '<title>News</title><iframe src="/ad"></iframe>',
  "/ad": "<script>onload = () => setTimeout(() => { if (!location.search) location = '?next' }, 50)</script>",
  "/app": "<title>App</title><script>let n = 0; onclick = () => history.pushState(null, '', '?' + ++n)</script>Tap",
});
let engine: TestEngine;

before(async () => {
  engine = await TestEngine.start();
});

after(async () => {
  await engine.stop();
  site.close();
});

function isAt(path: string): (tab: TestTab) => boolean {
  return ({ state }) => state.url === site.origin + path && !state.loading;
}

test("back leads past what a page has added to the history by itself, and through what the person did there", async () => {
  const app = engine.openApp();
  const tab = await app.openTab(`${site.origin}/app`);
  await tab.until(isAt("/app"));
  await app.api.showTab(tab.id);
  for (const path of ["/app?1", "/app?2"]) {
    app.tap(100, 100);
    await tab.until(isAt(path));
  }
  await tab.load(`${site.origin}/start`);
  app.tap(100, 100);
  await tab.until(isAt("/trap?stay"));
  // The page went from /start through /passage and /trap to /trap?stay. Only /start was tapped, so
  // one press passes the two between. /app?2 counts although it wasn't tapped after its last step,
  // because the app opened /start from there.
  for (const path of ["/start", "/app?2", "/app?1", "/app"]) {
    assert.ok(tab.state.canGoBack, path);
    await tab.api.goBack();
    await tab.until(isAt(path));
  }
  assert.equal(tab.state.canGoBack, false);
  // The frame's step repeats the entry /news. With the same address on both, the first isn't taken
  // for one the person left, and a single press reaches /app.
  await tab.load(`${site.origin}/news`);
  while ((await tab.run("frames[0].location.search")) !== "?next");
  await tab.api.goBack();
  await tab.until(isAt("/app"));
  await app.close();
});

test("back, pressed again while a slow page is awaited, leads one page further", async () => {
  const app = engine.openApp();
  const tab = await app.openTab(`${site.origin}/app`);
  await tab.until(isAt("/app"));
  for (const path of ["/slow?1", "/slow?2"]) {
    await tab.api.loadUrl(site.origin + path);
    await tab.until(isAt(path));
  }
  hangs = true;
  await tab.api.goBack();
  await tab.until(({ state }) => state.loading);
  // Counts from the awaited /slow?1, not from /slow?2, which is still there; otherwise it would
  // ask for /slow?1 again.
  await tab.api.goBack();
  await tab.until(isAt("/app"));
  await app.close();
});

test("back leads one page back also after the page has kept the person where they were", async () => {
  const app = engine.openApp();
  const tab = await app.openTab(`${site.origin}/app`);
  await tab.until(isAt("/app"));
  await app.api.showTab(tab.id);
  for (const path of ["/app?1", "/app?2"]) {
    app.tap(100, 100);
    await tab.until(isAt(path));
  }
  // The final 0 makes the expression yield a number instead of the handler.
  await tab.run("held = false; navigation.onnavigate = (event) => { event.preventDefault(); held = true }, 0");
  await tab.api.goBack();
  while (!(await tab.run("held"))) {}
  await tab.run("navigation.onnavigate = null");
  await tab.api.goBack();
  // Waits for any other address, so that a press leading too far, to /app, fails in the comparison
  // below.
  await tab.until(({ state }) => state.url !== `${site.origin}/app?2`);
  assert.equal(tab.state.url, `${site.origin}/app?1`);
  await app.close();
});

test("a tab that began with a page which holds people back has nothing before it", async () => {
  const app = engine.openApp();
  const tab = await app.openTab(`${site.origin}/trap`);
  await tab.until((tab) => isAt("/trap?stay")(tab) && !tab.state.canGoBack);
  await app.close();
});

test("nor has it when the page has gone on before Chromium tells of it", async () => {
  const entries = [1, 2].map((id) => ({ id, url: `${site.origin}/?${id}` }));
  const session = { send: async () => ({ entries, currentIndex: 1 }) };
  // The press that has opened the page isn't one on it.
  const pressedAt = performance.now();
  // The press must be timed before `hasMoved()`: entry 1 then counts as untouched and is passed,
  // which leaves nothing before entry 2.
  const history = new PageHistory({ session } as unknown as PageTarget, () => pressedAt);
  history.hasMoved();
  assert.equal((await history.look())?.canGoBack, false);
});

test("a page with long addresses that moves without end doesn't have Chromium tell them again for each step", async () => {
  const answers: ((history: object) => void)[] = [];
  const session = { send: () => new Promise((resolve) => answers.push(resolve)) };
  const history = new PageHistory({ session } as unknown as PageTarget, () => 0);
  // Long enough for questions to be bundled, yet below the length at which the history is reset,
  // which would send one more message and spoil the count.
  const entries = [{ id: 1, url: "x".repeat(1_000_000) }];
  for (let asked = 1; asked <= 3; asked++) {
    // The first round looks once, since every look asks at once until a long answer is known.
    // Later, 100 looks share one question.
    for (let step = 0; step < (asked === 1 ? 1 : 100); step++) void history.look();
    await new Promise(setImmediate);
    assert.equal(answers.length, asked);
    answers.at(-1)!({ entries, currentIndex: 0 });
    await new Promise(setImmediate);
  }
});
