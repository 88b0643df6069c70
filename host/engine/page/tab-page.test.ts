/*
 * Runs a real Chromium against a small local site and checks two sides of each behaviour: what a
 * page's own script sees, read with `tab.run` or `tab.outcome`, and what the app is told, read
 * from its events and from `tab.state`. One engine, one app and one site serve the whole run,
 * while `tab` is replaced before each test. Dialogs and permission requests go through the
 * callbacks given to `openApp`, which record the question and then ask the current `answer`. That
 * function isn't reset between tests, so a test that depends on it sets it first. Several tests
 * load pages that hang or flood, and then show that the other tabs and the app's controls still
 * work.
 */
import assert from "node:assert/strict";
import type { AddressInfo } from "node:net";
import { after, before, beforeEach, test } from "node:test";
import { WebSocketServer } from "ws";
import { JsDialogResult } from "../../../src/platform/engine/engine-messages.ts";
import { REPORTS } from "../reports/resource-reports.node.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/**
 * Served as decoded bytes under `/icon.png` and compared as base64 again when the icon event
 * arrives, so both ends use this one text.
 */
const icon = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/**
 * Its width of 40 is the `naturalWidth` that the test of pages without pictures expects before the
 * change.
 */
const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="9" height="9"/></svg>`;

/**
 * Chromium numbers a window's timers upwards, so a fresh id is the highest one and counting down
 * from it reaches those set before. `clearTimeout` stops intervals too.
 */
const clearTimers = "for (let id = setTimeout(() => {}); id > 0; id--) clearTimeout(id)";
const site = await servePages({
  "/": `<!doctype html><meta name="viewport" content="width=device-width"><title>Start</title>
    <link rel="icon" href="/picture.svg" sizes="any">
    <link rel="icon" href="/small.png" sizes="16x16"><link rel="apple-touch-icon" href="/icon.png" sizes="180x180">
    <body style="height: 600px; background: #fff"><p id="text" style="font-size: 16px">Text</p><img src="/picture.svg">
    <script>
      onclick = () => document.body.requestFullscreen();
      const camera = () => navigator.mediaDevices.getUserMedia({ video: true }).then(() => "allowed", (e) => e.name);
    </script>`,
  "/find": `<title>Find</title><p>Fox one, a f<b>ó</b>x <i>and</i> the red
    fox</p><p>fo<p>x<p hidden>fox</p><iframe src="/inner"></iframe>
    <script>document.write('<iframe src="' + location.origin.replace("127.0.0.1", "localhost") + '/inner"></iframe>')</script>
    <p style="margin-top: 3000px">the last fox`,
  "/inner": "a fox in a frame",
  "/sandboxed": (_, response) => response.setHeader("content-security-policy", "sandbox allow-scripts").end("text"),
  "/busy-frame": `<p>a fox<script>
    document.write('<iframe src="' + location.origin.replace("127.0.0.1", "localhost") + '/busy"></iframe>')</script>`,
  "/busy": "<script>onmessage = () => { for (;;); }</script>",
  "/asks": `<meta name="viewport" content="width=device-width"><body style="height: 600px">
    <script>
      let [taps, ask] = [0, () => {}];
      onclick = () => { taps++; ask(); };
    </script>`,
  "/tells": `<script>eval(decodeURIComponent(location.search.slice(1))).then((told) => parent.postMessage(told, "*"))</script>`,
  "/secret": (_, response) => {
    // A 401 may carry a document of its own, which is what a browser shows when nobody gives a
    // password.
    const headers = { "content-type": "text/html", "www-authenticate": "Basic" };
    response.writeHead(401, headers).end("<title>Sign in first</title>");
  },
  "/sounds": `<body style="height: 600px"><audio loop></audio><iframe hidden></iframe><script>
      const near = document.querySelector("iframe").contentDocument;
      const players = [document.querySelector("audio"), new Audio(), near.body.appendChild(near.createElement("audio"))];
      // Two seconds of silence.
      const wave = new Uint8Array(44 + 16000).fill(128);
      wave.set(Uint8Array.fromBase64("UklGRqQ+AABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YYA+AAA="));
      for (const player of players) {
        player.src = URL.createObjectURL(new Blob([wave], { type: "audio/wav" }));
        player.loop = true;
      }
      const play = () => players.map((player) => void player.play());
      const look = () => players.map(({ paused }) => paused ? "paused" : "plays").join();
      let frame = "";
      onmessage = ({ data }) => { frame = data };
      onclick = play;
      if (top === window) {
        const inner = document.body.appendChild(document.createElement("iframe"));
        inner.style = "position: absolute; left: 0; top: 300px; width: 300px; height: 200px";
        inner.src = location.href.replace("127.0.0.1", "localhost");
      } else setInterval(() => parent.postMessage(look(), "*"), 20);
    </script>`,
  "/paper": (_, response) => response.writeHead(200, { "content-type": "application/pdf" }).end("%PDF-1.4"),
  "/worker.js": (_, response) => {
    // One script for two roles: `onmessage` answers a dedicated worker's owner, and `onfetch`
    // counts when the same file is registered as a service worker. The `catch` gives a page its
    // offline text as soon as the real fetch fails.
    response.writeHead(200, { "content-type": "text/javascript" }).end(`
      onmessage = ({ data }) => postMessage(data + 1);
      onfetch = (event) => event.respondWith(fetch(event.request).catch(() => new Response("you are offline")));
    `);
  },
  "/ticks.js": (_, response) => {
    // Messages come every 20 ms from another thread, so they keep queueing up while the page's own
    // script is stuck.
    response.writeHead(200, { "content-type": "text/javascript" }).end("setInterval(() => postMessage(0), 20)");
  },
  "/never": () => {},
  "/nothing": (_, response) => response.writeHead(204).end(),
  "/picture.svg": (_, response) => response.writeHead(200, { "content-type": "image/svg+xml" }).end(picture),
  "/icon.png": (_, response) => response.writeHead(200, { "content-type": "image/png" }).end(icon, "base64"),
});
/**
 * The callbacks and the tables of steps read `tab` when they run, not when they are made, so they
 * follow each new assignment.
 */
let engine: TestEngine;
let app: TestApp;
let tab: TestTab;
/** The app's answers, as a test wants them. */
let answer: (question: string) => Promise<boolean> = async () => true;
/**
 * Emptied in place before each test, so the callbacks and the tests keep using the same array.
 */
const questions: string[] = [];

before(async () => {
  engine = await TestEngine.start();
  app = engine.openApp({
    // The default text is often empty, and so may the message be; `trim` takes off the blanks this
    // leaves, so that a plain confirm reads "tab shown: confirm sure?".
    onJsDialog: async (id, { kind, message, defaultText }) => {
      const question = `tab ${id === tab.id ? "shown" : "other"}: ${kind} ${message} ${defaultText}`.trim();
      // The question is recorded before `answer` is called. A test can thus see that a dialog is
      // open while it still holds back the answer, and an `answer` that counts questions already
      // includes the current one.
      questions.push(question);
      // The text is the same for each dialog. A prompt with the default "preset" therefore has to
      // return "typed", which shows that the app's text was used.
      return new JsDialogResult({ confirmed: await answer(question), text: "typed" });
    },
    onPermissionRequest: async (_, origin, permission) => {
      const question = `${permission} for ${origin}`;
      questions.push(question);
      return answer(question);
    },
  });
});

// Clearing `site.requests` is more than tidiness: `untilHung` looks for "/hangs" there, and an
// entry from an earlier test would end its wait at once.
beforeEach(async () => {
  questions.length = 0;
  site.requests.length = 0;
  tab = await app.openTab();
  // Taps reach the page that is shown, and unseen pages are answered later, so a new tab is shown
  // before the test body starts.
  await app.api.showTab(tab.id);
});

after(async () => {
  await app.close();
  await engine.stop();
  site.close();
});

test("a dialog waits for its answer while everything else goes on", async () => {
  await tab.load(`${site.origin}/`);
  // The promise stays open until the test resolves it, which keeps the first dialog up for as long
  // as the second tab needs to load.
  const decision = Promise.withResolvers<boolean>();
  answer = () => decision.promise;
  const result = tab.run("[confirm('sure?'), prompt('name', 'preset')]");
  // `setImmediate` lets the event loop handle input and output between two looks. Awaiting a
  // promise that is already resolved would starve the very message this waits for.
  while (questions.length === 0) await new Promise(setImmediate);
  const other = await app.openTab();
  await other.load(`${site.otherOrigin}/inner`);
  assert.equal(await other.run("document.body.innerText"), "a fox in a frame");
  // Both dialogs are answered by this one promise: the confirm gets it now, and the prompt, which
  // opens only after the confirm has returned, finds it already resolved.
  decision.resolve(true);
  assert.deepEqual(await result, [true, "typed"]);
  assert.deepEqual(questions, ["tab shown: confirm sure?", "tab shown: prompt name preset"]);
});

test("a page that its person doesn't want to leave is there as it was", async () => {
  await tab.load(`${site.origin}/`);
  // The closing `0` makes a number the script's result instead of the handler function.
  await tab.run("onbeforeunload = (event) => event.preventDefault(); 0");
  // Only a page that was touched may ask.
  app.tap(100, 300);
  // The page goes full screen in its click handler, so this event proves that the tap has arrived
  // and counts as a touch.
  await app.next("onFullscreenChanged");
  answer = async () => false;
  await tab.api.loadUrl(`${site.origin}/inner`);
  // Loading has to be seen going on and off again. Waiting only for it to be off could succeed
  // before the navigation had even begun.
  await tab.until(() => tab.state.loading);
  await tab.until(() => !tab.state.loading);
  assert.deepEqual(questions, ["tab shown: beforeUnload"]);
  assert.deepEqual([tab.state.url, tab.state.title], [`${site.origin}/`, "Start"]);

  // One question has been recorded so far. The first close makes it two, so the answer is false
  // and the page stays; the second makes it three, so the answer is true and the tab closes.
  answer = async () => questions.length === 3;
  await tab.api.closePage();
  assert.equal(await tab.run("document.title"), "Start");
  await tab.api.closePage();
  assert.deepEqual(await app.next("onTabClosed"), [tab.id, true]);
  // Closing a tab that has already gone gives false instead of failing.
  assert.equal(await tab.api.closePage(), false);
});

test("the camera is used only after the app has allowed it, and pages see nothing of the question", async () => {
  await tab.load(`${site.origin}/`);
  answer = async () => false;
  // Both calls are refused in the same way, yet only the first reaches the app, as the single
  // entry in `questions` shows.
  assert.equal(await tab.outcome("camera()"), "NotAllowedError");
  assert.equal(await tab.outcome("camera()"), "NotAllowedError");
  assert.deepEqual(questions, [`camera for ${site.origin}`], "a page can't ask again and again by itself");
  answer = async () => true;
  // The query makes this a new document, and with it the page may ask once more.
  await tab.load(`${site.origin}/?again`);
  assert.equal(await tab.outcome("camera()"), "allowed");
  // A function replaced by script would show its source here, so the page could tell that
  // something stands between it and the camera.
  assert.match(String(await tab.run("String(navigator.mediaDevices.getUserMedia)")), /\[native code\]/);
});

test("pages and their frames are refused the position at once, without a question", async () => {
  // This function never runs in Node. Its source text is put into a page's script, so it may use
  // only what a page has and no name from this module.
  const ask = async () => {
    const { state } = await navigator.permissions.query({ name: "geolocation" });
    // Both ways of asking are tried. Each promise resolves with the error's code on refusal, and
    // with the position otherwise, so "denied,1,1" means that both were refused for want of
    // permission.
    const codes = (["getCurrentPosition", "watchPosition"] as const).map(
      (name) => new Promise((resolve) => navigator.geolocation[name](resolve, ({ code }) => resolve(code))),
    );
    return [state, ...(await Promise.all(codes))].join();
  };
  // The source travels as a quoted string inside the page's script, then encoded in the address of
  // `/tells`, which evaluates it and posts the result to its parent. The `allow` attribute hands
  // the feature down to the cross-site frame; without it the frame would be refused for that
  // reason alone, and the test would prove nothing.
  const framed = `new Promise((resolve) => {
    onmessage = ({ data }) => resolve(data);
    const frame = Object.assign(document.createElement("iframe"), { allow: "geolocation" });
    frame.src = "${site.otherOrigin}/tells?" + encodeURIComponent(${JSON.stringify(`(${ask})()`)});
    document.body.append(frame);
  })`;
  // The second tab is an incognito one, so the refusal is checked for both kinds.
  for (const shown of [tab, await app.openTab(null, true)]) {
    // Unseen pages are answered later.
    await app.api.showTab(shown.id);
    await shown.load(`${site.origin}/`);
    assert.equal(await shown.outcome(`(${ask})()`), "denied,1,1");
    assert.equal(await shown.outcome(framed), "denied,1,1");
    await app.api.closeTab(shown.id);
  }
  assert.deepEqual(questions, []);
});

test("a page fills the screen and leaves it again", async () => {
  const isFilled = async () => {
    for (;;) {
      // A tab of an earlier test may still tell that it has gone.
      const [id, isOn] = await app.next("onFullscreenChanged");
      if (id === tab.id) return isOn;
    }
  };
  await tab.load(`${site.origin}/`);
  app.tap(100, 300);
  assert.equal(await isFilled(), true);
  await tab.api.exitFullscreen();
  assert.equal(await isFilled(), false);
  // Full screen is entered a second time because the next step needs it on: a navigation, not the
  // app's call, has to end it.
  app.tap(100, 300);
  assert.equal(await isFilled(), true);
  await tab.load(`${site.origin}/inner`);
  assert.equal(await isFilled(), false, "another page ends it as well");
});

test("what pages play is paused while the app itself plays something, in frames and unseen tabs as well", async (t) => {
  // `look()` gives the state of three players, and `frame` holds the last such report from the
  // cross-site frame, so six equal words are wanted. Before the frame has reported, its part is
  // empty and the comparison fails.
  const isAll = async (page: TestTab, state: string) =>
    (await page.run("[look(), frame].join()")) === Array(6).fill(state).join();
  // Port 0 lets the system choose a free one, which is read back when the pages connect.
  const chat = new WebSocketServer({ port: 0 });
  t.after(() => chat.close());
  const other = await app.openTab();
  // The app looks for films in its pages all the time.
  await other.api.setRequestReportMask(REPORTS);
  for (const page of [other, tab]) {
    await app.api.showTab(page.id);
    await page.load(`${site.origin}/sounds`);
    // The global `chat` has two uses: it shows later that the connection has survived the pause,
    // and whether a page that comes back is still the same document.
    await page.run(`chat = new WebSocket("ws://127.0.0.1:${(chat.address() as AddressInfo).port}"), 0`);
    // A frame can be tapped only when it has been drawn.
    while (!(await isAll(page, "plays"))) {
      // The frame begins 300px from the top and is 200px high, so y = 100 hits the outer page and
      // y = 400 the frame. Both are tapped in each round until all six players run.
      for (const y of [100, 400]) app.tap(100, y);
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
  await app.stage.cover(true);
  for (const page of [other, tab]) while (!(await isAll(page, "paused"))) {}
  // Waiting for the page to be hidden, and then visible again, makes sure that the check below
  // looks at a page that has been through both changes.
  while (!(await tab.run("document.hidden"))) {}
  await app.stage.cover(false);
  while (await tab.run("document.hidden")) {}
  // Uncovering the stage doesn't start the players again.
  assert.ok(await isAll(tab, "paused"));
  assert.equal(await tab.run("chat.readyState"), WebSocket.OPEN, "pages keep their connections");

  await tab.load(`${site.origin}/inner`);
  await tab.api.goBack();
  await tab.until(({ state }) => !state.loading && state.url.endsWith("/sounds"));
  // A document that was loaded anew would have no `chat` and give "undefined".
  assert.equal(await tab.run("typeof chat"), "object", "with one, too, a page comes back as it was");
});

test("the icon that fits best comes as bytes, and every tab has a small picture", async () => {
  const background = await app.openTab(`${site.origin}/`);
  // The tab is never shown, so this also covers icons of pages in the background.
  await background.until(() => background.events.some(([name]) => name === "onSiteIcon"));
  const [, pageUrl, iconUrl, bytes] = background.events.find(([name]) => name === "onSiteIcon")!;
  // The page offers a drawing for any size, a 16x16 and a 180x180 image; the last one is chosen.
  assert.deepEqual([pageUrl, iconUrl], [`${site.origin}/`, `${site.origin}/icon.png`]);
  assert.equal(Buffer.from(bytes as Uint8Array).toString("base64"), icon);
  const thumbnail = await app.api.captureThumbnail(background.id, 360);
  // These two bytes open each JPEG file.
  assert.deepEqual([...thumbnail!.subarray(0, 2)], [0xff, 0xd8], "a JPEG");
  await tab.api.loadUrl(`${site.origin}/never`);
  assert.equal(await app.api.captureThumbnail(tab.id, 360), null, "nothing has come that it could show");
});

test("a page that changes its title without end holds up no other one, and its last title counts", async () => {
  await tab.load(`${site.origin}/`);
  // Messages that the page sends itself follow one another without the delays that timers get.
  // Once `isOver` is set, the page clears its timers and sets its final title in the same step, so
  // nothing that waits on a timer of this window can still report it.
  await tab.run(`isOver = changes = 0;
    ({ port1, port2 } = new MessageChannel());
    port1.onmessage = () => {
      document.title = ++changes;
      if (!isOver) port2.postMessage(0);
      else setTimeout(() => { ${clearTimers}; document.title = "The last one" });
    };
    port2.postMessage(0)`);
  // Without a limit many more titles would be on their way by then, and Chromium would answer no other page.
  while (Number(await tab.run("changes")) < 1500);
  // This load has to finish while the first page is still changing its title, since `isOver` is
  // set only afterwards.
  await (await app.openTab()).load(`${site.otherOrigin}/inner`);
  await tab.run("isOver = 1");
  await tab.until(() => tab.state.title === "The last one");
});

/**
 * `longest` compares the longest gap so far with the one still running. With messages at 0, 5 and
 * 1205 ms it gives 1200, and it would already give 1000 at 1005 ms. It is assigned without a
 * declaration, which makes it global and lets later scripts call it.
 */
const restless = `let [last, most] = [performance.now(), 0];
  /** How long it has stood still. */
  longest = () => Math.max(most, performance.now() - last);
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => {
    most = longest();
    last = performance.now();
    port2.postMessage(0);
  };
  port2.postMessage(0);`;
const worker = `${restless} onmessage = () => postMessage(longest())`;
/**
 * Each row holds the script that starts the loop and an expression for a promise of its longest
 * standstill. The page's loop sits in a block so that its `let` and `const` names stay out of the
 * global scope.
 */
const restlessOnes: [what: string, begin: string, longest: string][] = [
  ["page", `{ ${restless} }`, "Promise.resolve(longest())"],
  [
    "worker",
    `worker = new Worker(URL.createObjectURL(new Blob([${JSON.stringify(worker)}])));`,
    "new Promise((resolve) => { worker.onmessage = ({ data }) => resolve(data); worker.postMessage(0) })",
  ],
];
for (const [what, begin, longest] of restlessOnes) {
  test(`a ${what} that never rests waits while Chromium is busy, and so can't keep it from the other tabs`, async () => {
    await tab.load(`${site.origin}/`);
    // The loop runs on messages, so clearing the timers doesn't stop it; it only takes away what
    // relied on timers in this window.
    await tab.run(`${begin} ${clearTimers}; 0`);
    // A page that has rested in the background is looked at again when Chromium was busy once.
    while (Number(await tab.outcome(longest)) < 1000) {
      // A stopped process can't answer anything. Two seconds are well above the 1000 ms of
      // standstill that the loop wants to see, and the round is repeated until the page has waited
      // that long.
      engine.kill("browser", "", "SIGSTOP");
      await new Promise((resolve) => setTimeout(resolve, 2000));
      engine.kill("browser", "", "SIGCONT");
    }
    // The page would otherwise go on spinning beside the tests that follow.
    await app.api.closeTab(tab.id);
  });
}

test("no page gives itself an address so long that Chromium would stop all others for it", async () => {
  // This is source text, put together inside the page, so the test itself sends only a short
  // script.
  const long = `"x".repeat(400_000)`;
  const ways = [`history.pushState(0, "", "?" + ${long})`, `location.hash = ${long}`, `location = "/?" + ${long}`];
  await tab.load(`${site.origin}/`);
  // The address is read in the same script, right after the attempt, and has to be the old one
  // still.
  for (const way of ways) assert.equal(await tab.run(`${way}; location.href`), `${site.origin}/`);
  // Frames show documents that are written in their addresses, and those may write on.
  const shows = `new Promise((resolve) => {
    const frame = document.body.appendChild(document.createElement("iframe"));
    const sources = ["/inner", "data:text/html,<script>for (let i = 0; i < 5000; i++) document.write(i)</script>" + ${long}];
    frame.onload = () => (sources.length ? (frame.src = sources.shift()) : resolve(true));
    frame.src = "/inner";
  })`;
  // The result comes with the third load: the first sets "/inner" again, the second sets the
  // `data:` address of more than 400,000 characters, and the third finds no source left and
  // resolves.
  assert.ok(await tab.outcome(shows));

  // Chromium has less to do with the addresses of pages that nobody sees.
  const unseen = await app.openTab();
  await unseen.load(`${site.origin}/sandboxed`);
  // This ends all that listens to the document.
  await unseen.run("document.open(); document.write('text'); document.close(); 0");
  // Only the two ways that stay within the document are tried here, not the navigation.
  for (const way of ways.slice(0, 2))
    assert.equal(await unseen.run(`${way}; location.href`), `${site.origin}/sandboxed`);
});

test("text is found across words and frames, in the order of the page", async () => {
  await tab.load(`${site.origin}/find`);
  // Setting `innerHTML` replaces the text nodes, so places remembered by node are no longer part
  // of the page.
  const redraw = () => tab.run(`for (const text of document.querySelectorAll("p")) text.innerHTML += ""`);
  // The page watches its own selection without pause and notes each place where one starts, as the
  // node's text followed by the offset.
  await tab.run(`seen = new Set(); onmessage = () => {
    if (getSelection().rangeCount) seen.add(getSelection().anchorNode.data + getSelection().anchorOffset);
    postMessage(0);
  }; postMessage(0)`);
  // The six matches for "fox" are "Fox one", "fóx", "red fox" across the line break, one in each
  // of the two frames, and the last one far below. "fo" and "x" in separate paragraphs don't join,
  // and hidden text doesn't count. The order of the rows matters, because `findNext` goes on from
  // the row before: stepping back from 1 of 3 wraps round to 3.
  const steps: [what: string, step: () => Promise<void>, active: number, count: number][] = [
    ["a text", () => tab.api.find("FOX"), 1, 6],
    ["the next", () => tab.api.findNext(true), 2, 6],
    ["more letters", () => tab.api.find("fox a"), 1, 1],
    ["a line break", () => tab.api.find("red fox"), 1, 1],
    ["inside the frames", () => tab.api.find("a fox"), 1, 3],
    ["back over the end", () => tab.api.findNext(false), 3, 3],
    ["nothing", () => tab.api.find("fo(x"), 0, 0],
    ["a text again", () => tab.api.find("fox"), 1, 6],
  ];
  for (const [what, step, active, count] of steps) {
    await step();
    assert.deepEqual(await app.next("onFindResult"), [tab.id, active, count, true], what);
    // One place is left out of the check: the start of the first text node, "Fox one, a f" with
    // offset 0. A selection anywhere else, or a registered highlight, would make the test fail.
    const learned = await tab.run("[CSS.highlights.size, [...seen].filter((place) => place !== 'Fox one, a f0')]");
    assert.deepEqual(learned, [0, []], "the page learns nothing of it");
  }
  await redraw();
  // The last search stood at 1 of 6, so the step has to reach 2 although the nodes of the first
  // match have been replaced.
  await tab.api.findNext(true);
  assert.deepEqual(await app.next("onFindResult"), [tab.id, 2, 6, true], "the page has drawn itself anew");
  await tab.api.clearFind();
});

test("text is found although a frame hangs", async () => {
  const other = await app.openTab();
  await other.load(`${site.origin}/busy-frame`);
  // The message sends the frame into its endless loop before the search begins.
  await other.run(`void frames[0].postMessage("", "*")`);
  // Nothing waits for this call, since a part of its work may never be answered; a late failure is
  // swallowed so that it doesn't end the run.
  void other.api.find("fox").catch(() => {});
  // Only the match in the outer page is counted. The fourth value isn't compared here.
  assert.deepEqual((await app.next("onFindResult")).slice(0, 3), [other.id, 1, 1]);
  await app.api.closeTab(other.id);
});

/**
 * The changes are functions because this table is built before any tab exists. The numbers follow
 * from the start page: its picture is 40 wide, and 16px at 150 percent makes 24px. Its viewport
 * asks for the device width, 412, while desktop mode gives 980.
 */
const settings: [what: string, change: () => Promise<void>, script: string, before: unknown, after: unknown][] = [
  ["without pictures", () => tab.api.setLoadImages(false), "document.images[0].naturalWidth", 40, 0],
  ["larger text", () => tab.api.setTextZoom(150), "getComputedStyle(text).fontSize", "16px", "24px"],
  [
    "dark",
    () => tab.api.setPreferredColorScheme("dark"),
    "matchMedia('(prefers-color-scheme: dark)').matches",
    false,
    true,
  ],
  [
    "desktop sites",
    () => tab.api.setDesktopMode(true),
    "[navigator.userAgentData.mobile, innerWidth]",
    [true, 412],
    [false, 980],
  ],
];
for (const [what, change, script, before, changed] of settings) {
  test(`${what}: a reload right after the change has it, and so has the next page`, async () => {
    await tab.load(`${site.origin}/`);
    assert.deepEqual(await tab.run(script), before);
    // Without this, the event of the first load would satisfy the wait below before the reload had
    // happened.
    tab.events.length = 0;
    // Neither call is awaited, so the reload is sent right behind the change. A setting that took
    // effect only after its own answer would come too late.
    void change();
    void tab.api.reload();
    await tab.until(() => tab.events.some(([name]) => name === "onPageLoaded"));
    assert.deepEqual(await tab.run(script), changed);
    // Another origin shows that the setting belongs to the tab and not to the site.
    await tab.load(`${site.otherOrigin}/`);
    assert.deepEqual(await tab.run(script), changed);
  });
}

test("a page that comes back from the page cache has the settings that were changed since", async () => {
  await tab.load(`${site.origin}/`);
  await tab.load(`${site.origin}/inner`);
  // The start page is out of sight when the zoom changes, so it has to catch up on its return:
  // 16px at 125 percent makes 20px.
  await tab.api.setTextZoom(125);
  tab.events.length = 0;
  await tab.api.goBack();
  await tab.until(() => tab.events.some(([name]) => name === "onPageLoaded"));
  // The size may change a little after the page has been reported as loaded, so it is polled.
  while ((await tab.run("getComputedStyle(text).fontSize")) !== "20px");
});

test("incognito tabs share what they store, until the last one is closed", async () => {
  await tab.load(`${site.origin}/`);
  await tab.run("document.cookie = 'ordinary=1'");
  const first = await app.openTab(null, true);
  await first.load(`${site.origin}/`);
  // The cookie of the ordinary tab, set for the same origin, must not be visible here.
  assert.equal(await first.run("document.cookie"), "");
  await first.run("document.cookie = 'secret=1'");
  const second = await app.openTab(null, true);
  await second.load(`${site.origin}/`);
  // Closing one of two incognito tabs leaves the shared store alone; it goes when the second is
  // closed below.
  await app.api.closeTab(first.id);
  assert.equal(await second.run("document.cookie"), "secret=1");
  await app.api.closeTab(second.id);
  const later = await app.openTab(null, true);
  await later.load(`${site.origin}/`);
  assert.equal(await later.run("document.cookie"), "");
});

/**
 * Each expression becomes the body of `ask` and runs in a click handler, because several of these
 * calls need a person's touch.
 */
const windows: [what: string, ask: string][] = [
  ["a server's password", "new Image().src = '/secret'"],
  ["a passkey", "navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })"],
  ["a part of the screen", "navigator.mediaDevices.getDisplayMedia?.()"],
  ["a printer", "print()"],
  ["another app", "location = 'tel:123'"],
  [
    "another app for a frame",
    "document.body.append(Object.assign(document.createElement('iframe'), { src: 'tel:123' }))",
  ],
];
test("a page goes on when it asks for what Chromium has windows for", async () => {
  await tab.load(`${site.otherOrigin}/asks`);
  for (const [what, ask] of windows) {
    await tab.run(`taps = 0; ask = () => ${ask}; 0`);
    // The first tap makes the request, and the second shows that the page still takes input
    // afterwards.
    for (const taps of [1, 2]) {
      app.tap(100, 300);
      // The state is checked on each round of the wait, so a `tel:` address that left the tab
      // loading even for a while would be noticed.
      while ((await tab.run("taps")) !== taps) assert.equal(tab.state.loading, false, what);
    }
  }
  await tab.load(`${site.origin}/secret`);
  assert.equal(tab.state.title, "Sign in first");
});

/** A script that tells the server that it runs, and then never ends. */
const hang = `hang = () => {
  const request = new XMLHttpRequest();
  request.open("GET", "/hangs", false);
  request.send();
  for (;;);
}`;
/**
 * The hanging script makes a synchronous request before its loop, so once the server has seen
 * "/hangs" the page's main thread is blocked. A script that hangs can't report this itself.
 */
async function untilHung() {
  while (!site.requests.includes("/hangs")) await new Promise(setImmediate);
}

/**
 * Ending one script isn't enough for the middle rows, where the next timer or message starts
 * another. The last row hangs while a navigation is already waiting for its server.
 */
const traps: [what: string, script: string][] = [
  ["a script that never ends", "hang()"],
  ["a thousand such scripts", "for (let i = 0; i < 1000; i++) setTimeout(hang)"],
  ["such a script with every message", "new Worker('/ticks.js').onmessage = hang"],
  ["such a script behind a page that never comes", "location = '/never'; setTimeout(hang, 50)"],
];
for (const [what, script] of traps) {
  test(`the person can leave a page with ${what}`, async () => {
    await tab.load(`${site.origin}/`);
    // The script never returns, so its promise is left alone, and its failure is caught because
    // the page is taken from under it.
    tab.run(`${hang}; ${script}; 0`).catch(() => {});
    await untilHung();
    // The app's way back first leaves the full screen, and must not wait for the page there.
    await tab.api.exitFullscreen();
    await tab.api.loadUrl(`${site.origin}/find`);
    await tab.until(() => tab.state.title === "Find");
  });
}

test("no page keeps its person by answering with scripts that never end", async () => {
  // Each of the hundred listeners replaces the history entry once and then loops for good, so
  // getting past one of them only leads to the next.
  const endless =
    "for (let i = 0; i < 100; i++) addEventListener('beforeunload', () => { for (history.replaceState(0, '');;); })";
  // The order counts: the first round ends on "Find", and the second loads the start page on top
  // of it, so going back leads to "Find" again.
  for (const leave of [() => tab.api.loadUrl(`${site.origin}/find`), () => tab.api.goBack()]) {
    await tab.load(`${site.origin}/`);
    await tab.run(`${endless}; 0`);
    await leave();
    await tab.until(() => tab.state.title === "Find");
  }
  await tab.run(`${endless}; 0`);
  await tab.api.closePage();
  assert.deepEqual(await app.next("onTabClosed"), [tab.id, true]);
});

test("a page stands still until it may go on, unless something of it would go on", async () => {
  const next = await app.openTab();
  for (const page of [next, tab]) await page.load(`${site.otherOrigin}/inner`);
  await tab.run("ticks = 0; setInterval(() => { ticks++ }, 10); 0");
  // The picture is asked for but not awaited, so the page is put to rest while that work may still
  // be going on.
  void app.api.captureThumbnail(tab.id, 100);
  assert.equal(await app.stage.rest(tab.id), true);
  // A script from outside still gets its answer while the page rests; only the page's own timer
  // stands still.
  const ticks = await tab.run("ticks");
  await app.api.showTab(next.id);
  while (await next.run("document.hidden")) {}
  // An interval of 10 ms would have fired about thirty times by then, so an equal count means that
  // the page really rests.
  await new Promise((resolve) => setTimeout(resolve, 300));
  assert.equal(await tab.run("ticks"), ticks);
  await app.stage.resume(tab.id);
  while ((await tab.run("ticks")) === ticks) {}

  // The person may want it back before a busy Chromium has hidden it.
  engine.kill("browser", "", "SIGSTOP");
  // Chromium's main process is stopped here, yet `showTab` and `resume` are awaited. They must
  // finish without an answer from it, or the line that wakes it would never be reached. `rest` may
  // need one, so it is awaited only after that.
  await app.api.showTab(tab.id);
  const resting = app.stage.rest(tab.id);
  await app.stage.resume(tab.id);
  engine.kill("browser", "", "SIGCONT");
  await resting;
  const later = await tab.run("ticks");
  while ((await tab.run("ticks")) === later) {}

  answer = async () => true;
  // Three things that would go on behind a resting page: a running camera, a pending navigation
  // and a script that never returns. The last is raced against `untilHung`, because its own
  // promise doesn't resolve.
  const goesOn: [what: string, begin: () => Promise<unknown>][] = [
    ["a call", () => tab.outcome("camera()")],
    ["the next document", () => tab.run("location = '/never'; 0").then(() => tab.until(() => tab.state.loading))],
    ["an endless script", () => Promise.race([tab.run(`${hang}; hang()`), untilHung()])],
  ];
  for (const [what, begin] of goesOn) {
    // The shared `tab` is replaced because the functions in the table use it, and each case needs
    // a page without the traces of the one before.
    tab = await app.openTab();
    await app.api.showTab(tab.id);
    await tab.load(`${site.origin}/`);
    await begin();
    assert.equal(await app.stage.rest(tab.id), false, what);
    await app.api.closeTab(tab.id);
  }
});

const slowTimes: [when: string, leave: () => Promise<void>][] = [
  [
    "another address is opened right behind one that never comes",
    async () => {
      // Not awaited, so the second address overtakes a load that is still waiting for its server.
      void tab.api.loadUrl(`${site.origin}/never`);
      await tab.api.loadUrl(`${site.origin}/nothing`);
    },
  ],
  [
    "Chromium itself is busy, for example with another page",
    async () => {
      engine.kill("browser", "", "SIGSTOP");
      // The load is requested while the process is stopped and awaited only after it has been
      // woken; awaiting it here could block for good.
      const left = tab.api.loadUrl(`${site.origin}/nothing`);
      await new Promise((resolve) => setTimeout(resolve, 2500));
      engine.kill("browser", "", "SIGCONT");
      await left;
    },
  ],
];
for (const [when, leave] of slowTimes) {
  test(`a page isn't taken for hung when ${when}`, async () => {
    await tab.load(`${site.origin}/`);
    await tab.run("ticks = 0; setInterval(() => { ticks++ }, 10); 0");
    await leave();
    // The request shows that leaving was really tried, so the ticks below are those of a page that
    // was left and then kept.
    while (!site.requests.includes("/nothing")) await new Promise(setImmediate);
    await tab.until(() => !tab.state.loading);
    const ticks = await tab.run("ticks");
    await new Promise((resolve) => setTimeout(resolve, 300));
    assert.notEqual(await tab.run("ticks"), ticks, "a page that hangs loses its timers");
  });
}

test("a page that hangs leaves nothing behind when it is closed, and its opener as it was", async () => {
  await tab.load(`${site.otherOrigin}/asks`);
  // `ask` replaces itself before it opens the window, so further taps wouldn't open another.
  await tab.run("typed = 'a letter'; ask = () => { ask = () => {}; open('/'); }; 0");
  app.tap(100, 300);
  // The app only hears of the wish for a new tab, and the test opens it with the address from the
  // event. It is on the opener's own origin, so ending the hung page could easily reach the opener
  // too.
  const [, address] = await app.next("onNewTabRequested");
  const hung = await app.openTab(address);
  await hung.until(() => hung.state.title === "Start");
  hung.run(`${hang}; hang()`).catch(() => {});
  await untilHung();
  await app.api.closeTab(hung.id);
  // The variable lives only in the document's memory, so a reloaded opener would have lost it.
  assert.equal(await tab.run("typed"), "a letter");
  // The frames of this page are of the hung page's site.
  await (await app.openTab()).load(`${site.origin}/find`);
});

test("a PDF document is as wide as the view", async () => {
  await tab.load(`${site.origin}/paper`);
  // The same width as that of the start page on a phone screen in the table of settings.
  assert.equal(await tab.run("innerWidth"), 412);
});

test("workers run, and pages that have one for it are there without a network", async () => {
  await tab.load(`${site.origin}/`);
  const ask = "new Promise((resolve) => { worker.onmessage = ({ data }) => resolve(data); worker.postMessage(1) })";
  // The comma first stores the worker in a global and then sends it 1; the worker adds one, hence
  // 2.
  assert.equal(await tab.outcome(`(worker = new Worker("/worker.js"), ${ask})`), 2);
  const sound = "new AudioContext().audioWorklet.addModule('data:text/javascript,').then(() => 'ready')";
  assert.equal(await tab.outcome(sound), "ready");
  // `ready` waits for an active worker, so the navigation that follows can already be answered by
  // it.
  const installed = "navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)";
  // The registration is turned into `true`, a plain value to hand back.
  await tab.outcome(`${installed}.then(() => true)`);
  engine.engine.network.pretend({ online: false, metered: false });
  await tab.load(`${site.origin}/inner`);
  assert.equal(await tab.run("document.body.innerText"), "you are offline");
  // The network and the worker are both put back, because the engine and the site's origin are
  // shared: a worker left registered would answer the pages of later tests.
  engine.engine.network.pretend(null);
  await tab.run("navigator.serviceWorker.getRegistration().then((worker) => worker.unregister())");
});

test("a pretended loss of the network is told to the app and to the pages", async () => {
  // Earlier tests pretend as well, and their events may still be waiting in the app's queue, where
  // they would be taken for the ones expected below.
  while (app.seen("onNetworkChanged").length > 0) await app.next("onNetworkChanged");
  await tab.load(`${site.origin}/`);
  assert.equal(await app.api.isOnline(), true);
  engine.engine.network.pretend({ online: false, metered: true });
  assert.deepEqual(await app.next("onNetworkChanged"), [false]);
  assert.equal(await app.api.isMeteredNetwork(), true);
  tab.events.length = 0;
  await tab.load(`${site.origin}/find`);
  // The icon of the page before may still be on its way.
  const events = tab.events.filter(([name]) => name !== "onSiteIcon");
  // The failed load is the tab's only other event, so no page is reported as loaded beside the
  // error.
  assert.deepEqual(events, [["onLoadError", `${site.origin}/find`, -106]]);
  engine.engine.network.pretend(null);
  assert.deepEqual(await app.next("onNetworkChanged"), [true]);
  // The app also hears when only the costs of the network have changed.
  engine.engine.network.pretend({ online: true, metered: true });
  // The value is the same as in the event before, true both times, so the app has to ask again
  // whether the network is metered.
  assert.deepEqual(await app.next("onNetworkChanged"), [true]);
  engine.engine.network.pretend(null);
});
