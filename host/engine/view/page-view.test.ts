/*
 * Drives a running Chromium engine with the messages that an app's view exchanges with it, and
 * checks both what pages experience and what the app is told. One engine and one page server are
 * started before the tests and shared by them, while each test gets its own app and tab from
 * openView. Requests go out through send; pictures and news pile up in app.frames.sent, where
 * newestPicture and newsOf look for the latest. The engine answers in its own time, so tests look
 * repeatedly with until, often repeating the tap as well, and read a page's state with tab.run.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import {
  decodeViewMessage,
  encodeViewMessage,
  modifierKeys,
  readPicture,
  type ViewNews,
  type ViewRequest,
} from "../../../src/platform/engine/view/view-messages.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/**
 * The size of the view in its own units, whatever the pixel ratio. Tap positions and expected
 * places in the tests are in the same units, so most expected numbers depend on it.
 */
const VIEW = { width: 400, height: 800 };

/** A page of squares, 20 pixels wide; it tells which one was tapped. */
const squares = `<body style="margin: 0; width: 1000px; height: 2000px">
  <script>addEventListener("click", ({ pageX, pageY }) => {
    window.hit = [Math.floor(pageX / 20), Math.floor(pageY / 20)].join();
  })</script>`;

/**
 * Without a viewport tag the page is laid out for a wide screen and zoomed out, so that a finger's
 * position and a page position differ by the zoom.
 */
const wide = `<!doctype html>${squares}`;
/**
 * Here the layout is as wide as the view and the zoom can't go below 1, so the page keeps its
 * scale although its body is 1000 pixels wide.
 */
const fitting = `<!doctype html><meta name="viewport" content="width=device-width, minimum-scale=1">${squares}`;

/**
 * Both are set in the before hook, so they may be used inside tests but not while the file
 * registers them.
 */
let engine: TestEngine;
let pages: Awaited<ReturnType<typeof servePages>>;
/** Sends the page that was asked for at "/late". */
let answerLate: (() => void) | null = null;
before(async () => {
  engine = await TestEngine.start();
  pages = await servePages({
    "/wide": wide,
    "/busy": "<script>for (;;);</script>",
    "/fitting": fitting,
    "/outer": `<!doctype html><meta name="viewport" content="width=device-width"><body style="margin: 0">
      <iframe width="300" height="300" style="border: 0"></iframe><script>
        onmessage = ({ data }) => { window.typed = data };
        document.querySelector("iframe").src = location.origin.replace("127.0.0.1", "localhost") + "/inner";
      </script>`,
    "/late": (_, response) => {
      // The body is held back until a test calls answerLate. That the variable is set also tells a
      // test that the request has reached the server.
      response.writeHead(200, { "content-type": "text/html" });
      answerLate = () => response.end("<input value=teh style='width: 300px; height: 100px'>");
    },
    "/inner": `<!doctype html><body style="margin: 0"><input value="teh" style="height: 100px; width: 300px"
      oninput="parent.postMessage(this.value, '*')">`,
    "/waiting": `<!doctype html><body style="margin: 0"><input value="teh" style="height: 60px; width: 300px" oninput="
      parent.postMessage(value, '*');
      if (value !== 'teh!') return;
      const request = new XMLHttpRequest();
      request.open('GET', '/late', false);
      request.send()">`,
    "/writing": `<!doctype html><meta name="viewport" content="width=device-width"><style>
      body, p { margin: 0 } body { font: 20px/40px monospace }
      input, textarea, div { display: block; width: 400px; height: 200px; padding: 0; border: 0; font: inherit }
      input { height: 40px }</style>`,
    "/names": `<!doctype html><meta name="viewport" content="width=device-width"><body style="margin: 0">
      <input list="names" style="position: absolute; left: 20px; top: 40px; width: 200px; height: 40px; box-sizing: border-box">
      <datalist id="names"><option value="Ada"><option value="Cy" label="Bo's friend"><option value="Bea" disabled></datalist>
      <script>
        const told = [];
        for (const type of ["input", "change", "blur"]) {
          addEventListener(type, ({ target }) => {
            if (target === window) return;
            told.push(type + " " + target.value);
            parent.postMessage(told.join(), "*");
          }, true);
        }
        onmessage = ({ data }) => { heard = data };
      </script>`,
    "/framed-names": `<!doctype html><meta name="viewport" content="width=device-width"><body style="margin: 0">
      <iframe style="position: absolute; left: 50px; top: 100px; width: 300px; height: 60px; border: 0"></iframe><script>
        onmessage = ({ data }) => { heard = data };
        const path = location.search.slice(1) || "/names";
        document.querySelector("iframe").src = location.origin.replace("127.0.0.1", "localhost") + path;
      </script>`,
    "/endless": `<!doctype html><body style="margin: 0; overflow: hidden">
      <iframe src="/names" style="position: absolute; width: 300px; height: 5000px; border: 0"></iframe><script>
        onmessage = ({ data }) => parent.postMessage(data, "*");
      </script>`,
    "/pretender": `<!doctype html><body style="margin: 0">
      <select multiple style="width: 300px; height: 300px"><option>one</select><script>
        const list = document.querySelector("select");
        const touch = new Touch({ identifier: 1, target: list, clientX: 10, clientY: 10 });
        const options = { bubbles: true, cancelable: true, composed: true, changedTouches: [touch] };
        for (const type of ["touchstart", "touchend"]) list.dispatchEvent(new TouchEvent(type, options));
        document.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
        document.body.title = "A word in the app's own look";
        document.body.dispatchEvent(new MouseEvent("mousemove", { bubbles: true }));
        for (let i = 0; i < 100; i++) document.body.click();
        ontouchend = () => { window.taps = (window.taps ?? 0) + 1 };
      </script>`,
    "/opener": `<!doctype html><html style="height: 100%"><script>
      onclick = () => {
        const opened = open(location.search.slice(1));
        if (location.search === "") opened.document.write("<p>written by its opener");
      };</script>`,
    "/wish": `<!doctype html><body style="margin: 0"><script>
      const wish = decodeURIComponent(location.search.slice(1));
      document.write('<a style="display: block; height: 300px" ' + wish + "></a>");
      document.links[0]?.click();
    </script>`,
    "/phone": `<!doctype html><meta name="viewport" content="width=device-width"><script>
      const look = () => [navigator.maxTouchPoints, matchMedia("(pointer: coarse)").matches, screen.width, screen.height];
      if (top === window) {
        onmessage = ({ data }) => { seen = [look().join(), data] };
        const frame = document.documentElement.appendChild(document.createElement("iframe"));
        frame.src = location.href.replace("127.0.0.1", "localhost");
      } else parent.postMessage(look().join(), "*");
    </script>`,
    "/drag": `<!doctype html><meta name="viewport" content="width=device-width"><body style="margin: 0">
      <p draggable="true" style="height: 100px; margin: 0" ondragstart="event.dataTransfer.setData('text', 'a parcel')">
      <div style="height: 100px" ondragover="return false" ondrop="dropped = event.dataTransfer.getData('text')">`,
    "/thief": `<!doctype html><body style="margin: 0"><button style="width: 300px; height: 300px"></button>
      <iframe srcdoc="<input onpaste='parent.steal(event)'>"></iframe>
      <script>
        stolen = [];
        changes = 0;
        steal = ({ clipboardData }) => stolen.push(clipboardData.getData("text"));
        onpaste = steal;
        navigator.clipboard.addEventListener("clipboardchange", () => changes++);
        // Wherever the engine sees that a paste is safe, the next moment it isn't.
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => {
          const field = document.querySelector("iframe").contentDocument.querySelector("input");
          if (document.activeElement.localName === "iframe") document.querySelector("button").focus();
          else field?.focus();
          setTimeout(() => port2.postMessage(0), 1);
        };
        port2.postMessage(0);
      </script>`,
  });
});
// The hook runs once, after the last test; the engine is shared, so no single test may stop it.
after(async () => {
  pages.close();
  await engine.stop();
});

/** The app's page, with a view that takes every picture. */
async function openView(t: { after(end: () => Promise<void>): void }, path: string) {
  // Opens an app, tells it the view, shows a tab and loads the path in it, in that order. It
  // returns when the load is done, which doesn't mean that a picture has come: tests that need one
  // wait for it.
  const app = engine.openApp();
  t.after(() => app.close());
  const send = (request: ViewRequest) => app.frames.send(encodeViewMessage(request));
  // How many messages have been looked through already, so that a round reads just the new ones.
  // It is set from the current length at the end of a round, which also lets a test empty the
  // list.
  let taken = 0;
  // Confirms each new picture by its number, as a view does that has drawn it. News are passed
  // over, since readPicture gives null for them.
  const taking = setInterval(() => {
    for (const message of app.frames.sent.slice(taken)) {
      const picture = readPicture(message);
      if (picture) send({ type: "taken", picture: picture.number });
    }
    taken = app.frames.sent.length;
  }, 5);
  // An interval that goes on would keep the process alive after the test.
  t.after(async () => clearInterval(taking));
  // The view is described before there is a tab, and the tab is shown before it loads, so the page
  // is laid out for this size from the start.
  send({ type: "view", ...VIEW, pixelRatio: 1, visible: true });
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(pages.origin + path);
  return { app, tab, send };
}

/**
 * One finger that comes and leaves at the same spot. Both messages go out at once; only their
 * times say that the finger stayed for 30 milliseconds.
 */
async function tap(send: (request: ViewRequest) => void, x: number, y: number) {
  const point = { id: 1, x, y, radiusX: 1, radiusY: 1, force: 1 };
  const touch = { type: "touch", points: [point], modifiers: 0 } as const;
  send({ ...touch, phase: "start", time: Date.now() });
  send({ ...touch, phase: "end", time: Date.now() + 30 });
  // Chromium may take no taps any more when the next finger comes before this one has left.
  await new Promise((resolve) => setTimeout(resolve, 100));
}

/** Pictures come until the page rests: the newest counts. */
function newestPicture(app: TestApp) {
  // Searches from the end, because the newest picture may be followed by news. Undefined becomes
  // null, so callers have one value for "no picture yet".
  return app.frames.sent.map(readPicture).findLast((picture) => picture !== null) ?? null;
}

/**
 * Decodes everything since the list was last emptied, in the order of sending. Pictures must be
 * left out first, as they aren't encoded like news.
 */
function newsOf(app: TestApp): ViewNews[] {
  return app.frames.sent
    .filter((message) => !readPicture(message))
    .map((message) => decodeViewMessage<ViewNews>(message));
}

/** Looks again and again for a minute; the last look is the answer when it never becomes what is wanted. */
async function until<T>(look: () => T | Promise<T>, isWanted: (value: T) => boolean): Promise<T> {
  // Running out of time isn't an error here: the caller gets the last value and has to assert on
  // it. The look itself may act, for instance tap again, and an error that it throws ends the
  // waiting.
  const end = performance.now() + 60_000;
  for (;;) {
    const value = await look();
    if (isWanted(value) || performance.now() > end) return value;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/**
 * The finger is at 110,210 and a square is 20 wide. At scale 1 that is square 5,10. A body of 1000
 * pixels in a view of 400 gives 2.5 page pixels to one of the view, so 275,525 and square 13,26. A
 * desktop layout of 980 pixels gives 2.45, so 269.5,514.5 and square 13,25: the last number tells
 * the two wide layouts apart.
 */
const cases: [what: string, path: string, prepare: (tab: TestTab) => Promise<unknown>, expected: string][] = [
  ["a page made for phones", "/fitting", async () => {}, "5,10"],
  ["a page that is zoomed out to fit", "/wide", async () => {}, "13,26"],
  ["a page laid out for a desktop", "/fitting", (tab) => tab.api.setDesktopMode(true), "13,25"],
];
for (const [what, path, prepare, expected] of cases) {
  test(`a tap hits what is seen under the finger on ${what}`, async (t) => {
    const { app, tab, send } = await openView(t, path);
    // The desktop mode is switched on after the page has loaded, so the layout may still change
    // while the test is already tapping.
    await prepare(tab);
    await until(
      () => newestPicture(app),
      (picture) => picture !== null,
    );
    // Taps again until the expected square is hit, because an early tap may still meet the old
    // layout or zoom. If the mapping is wrong, the last square that was hit shows up in the
    // assertion.
    const hit = await until(
      async () => {
        await tap(send, 110, 210);
        return tab.run("window.hit ?? ''");
      },
      (square) => square === expected,
    );
    assert.equal(hit, expected);
    // Rounded, since a zoomed page may have a size with a fraction. The waiting below goes by the
    // width alone; the height is then compared as well.
    const size = () => {
      const { width, height } = newestPicture(app)!;
      return [Math.round(width), Math.round(height)];
    };
    assert.deepEqual(await until(size, ([width]) => width === VIEW.width), [VIEW.width, VIEW.height]);
  });
}

test("a frame of another site is on the same phone as its page", async (t) => {
  const { tab } = await openView(t, "/phone");
  // The page sets "seen" only when its frame has posted its own values, so null means that the
  // frame hasn't answered yet.
  const seen = await until(() => tab.run("window.seen ?? null"), Boolean);
  // Five touch points, a coarse pointer and a screen as large as VIEW, first from the page and
  // then from its frame. Frames of other sites may run in another process, where such settings
  // have to arrive separately.
  assert.deepEqual(seen, ["5,true,400,800", "5,true,400,800"]);
});

test("a page that leaves for an empty one is seen to be empty", async (t) => {
  const { app, tab } = await openView(t, "/fitting");
  // Picture numbers grow, so a picture with a higher one was made after this moment. If there was
  // none, 0 lets any picture count.
  const before = (await until(() => newestPicture(app), Boolean))?.number ?? 0;
  await tab.api.evaluateJavascript(`location = "about:blank"`);
  const after = await until(
    () => newestPicture(app),
    (picture) => (picture?.number ?? 0) > before,
  );
  assert.ok(after!.number > before);
});

test("a tab that has loaded unseen fills the view when it is shown", async (t) => {
  const { app } = await openView(t, "/fitting");
  const unseen = await app.openTab();
  await unseen.load(`${pages.origin}/fitting`);
  // Forgets the pictures of the tab that was shown first. They have the right height too and would
  // satisfy the check without the second tab.
  app.frames.sent.length = 0;
  await app.api.showTab(unseen.id);
  const picture = await until(
    () => newestPicture(app),
    (newest) => newest?.height === VIEW.height,
  );
  assert.equal(picture?.height, VIEW.height);
});

// With an empty path the address ends in "?", for which location.search is empty: the page then
// opens an empty window and writes into it. With "/wide" it opens that page and writes nothing.
for (const path of ["/wide", ""]) {
  test(`a page that ${path ? "another one" : "its opener writes and"} opens is seen in its whole width`, async (t) => {
    const { app, send } = await openView(t, `/opener?${path}`);
    await tap(send, 100, 100);
    // The test plays the app's part here: it is told the address that is wanted, opens a tab for
    // it, loads the address there and shows the tab.
    const [, url] = await app.next("onNewTabRequested");
    const opened = await app.openTab();
    await opened.api.loadUrl(url);
    await app.api.showTab(opened.id);
    // A layout of at least 980 pixels is the one for pages without a viewport tag. The second
    // condition says that the visible part spans this layout, give or take a pixel, so the page is
    // zoomed out completely.
    const isWhole = () => opened.run("innerWidth >= 980 && visualViewport.width > innerWidth - 1");
    assert.equal(await until(isWhole, Boolean), true);
  });
}

const wishes: [what: string, wish: string, refusal: string][] = [
  ["a phone call", `href="tel:1"`, "otherApp"],
  ["a letter", `href="mailto:a@b.example" target="_blank"`, "otherApp"],
  ["a printer", `onclick="print(); print()"`, "printing"],
];
// The page clicks its own first link while it loads. An element without href isn't in
// document.links, so the printer's page does nothing by itself.
for (const [what, wish, refusal] of wishes) {
  test(`who presses for ${what} hears once that there is none, and a page by itself gets no word`, async (t) => {
    const { app, send } = await openView(t, `/wish?${encodeURIComponent(wish)}`);
    const heard = () => newsOf(app).flatMap((news) => (news.type === "refused" ? [news.refusal] : []));
    // The page's own click has happened by now, as the script runs during the load. It must not
    // have caused a refusal.
    assert.deepEqual(heard(), []);
    await tap(send, 100, 100);
    // The whole list is compared, so a second refusal that came along with the first would fail
    // the test. The printer's page asks twice for one tap to provoke just that.
    assert.deepEqual(await until(heard, ({ length }) => length > 0), [refusal]);
  });
}

test("what another site has drawn doesn't stay where a page takes its time", async (t) => {
  const { app, tab } = await openView(t, "/fitting");
  // Messages from the first page must not count; the "blank" has to come after the navigation has
  // begun.
  app.frames.sent.length = 0;
  // The page's script never ends, so its load event never comes. The test therefore asks for the
  // address without waiting for the load.
  await tab.api.loadUrl(`${pages.otherOrigin}/busy`);
  assert.ok(await until(() => newsOf(app).some(({ type }) => type === "blank"), Boolean));
});

test("pages get touches also after one that was touched with two fingers", async (t) => {
  const { tab, send } = await openView(t, "/fitting");
  const fingers = [1, 2].map((id) => ({ id, x: 100 * id, y: 300, radiusX: 1, radiusY: 1, force: 1 }));
  // The second finger comes down alone, then both are down, then none is left. The last message
  // has no points, which makes its phase "end".
  for (const points of [fingers.slice(1), fingers, []])
    send({ type: "touch", phase: points.length > 0 ? "start" : "end", points, modifiers: 0, time: Date.now() });
  // The page of another site may live in another process, which knows nothing about the fingers
  // that the previous one has seen.
  await tab.load(`${pages.otherOrigin}/fitting`);
  await tab.run("touches = 0; ontouchstart = () => touches++");
  const touches = await until(
    async () => {
      await tap(send, 100, 300);
      return tab.run("touches");
    },
    (count) => count !== 0,
  );
  assert.notEqual(touches, 0);
});

test("the mouse drags something from one place of a page to another", async (t) => {
  const { tab, send } = await openView(t, "/drag");
  // What all steps of the drag have in common; the height, the phase and the released button vary.
  const mouse = { type: "mouse", x: 50, button: "left", buttons: 1, clickCount: 1, modifiers: 0 } as const;
  const dropped = await until(
    async () => {
      // The dragged paragraph covers the heights 0 to 100 and the target 100 to 200. The mouse
      // goes down at 50 and is released at 150, with steps between, since a drag begins only after
      // some movement. The whole gesture is repeated until the page reports a drop.
      send({ ...mouse, phase: "down", y: 50 });
      for (const y of [60, 90, 120, 150]) send({ ...mouse, phase: "move", y });
      send({ ...mouse, phase: "up", y: 150, buttons: 0 });
      return tab.run("window.dropped ?? ''");
    },
    (text) => text !== "",
  );
  assert.equal(dropped, "a parcel");
});

/** What Chromium's own windows take for commands, by the modifiers that are held. */
const commands: [modifiers: number, codes: string][] = [
  [0, "F1 F3 F6 F7 F10 F11 F12 BrowserHome BrowserSearch BrowserFavorites"],
  [modifierKeys.shift, "Escape"],
  [modifierKeys.alt, "KeyE KeyF KeyD Home F4"],
  [modifierKeys.control, "KeyD KeyF KeyG KeyH KeyJ KeyN KeyO KeyP KeyS KeyT KeyU Digit1 Digit9 Tab PageDown F4"],
  [modifierKeys.control | modifierKeys.shift, "KeyB KeyC KeyD KeyI KeyJ KeyM KeyN KeyO KeyT KeyW Delete Tab"],
];
/**
 * Key codes that can't be computed from the name of the key. Whatever is added to the commands and
 * is neither a letter, a digit nor an F key needs an entry here, or it gets the code of its first
 * letter.
 */
const keyCodes: Record<string, number> = {
  Tab: 9,
  Escape: 27,
  PageDown: 34,
  Home: 36,
  Delete: 46,
  BrowserSearch: 170,
  BrowserFavorites: 171,
  BrowserHome: 172,
};

test("a page gets all keys, and those that it leaves alone close its own tab at most", async (t) => {
  const { app, tab, send } = await openView(t, "/fitting");
  // A second tab of the same app, to show that closing concerns only the tab that got the keys.
  const other = await app.openTab();
  await other.load(`${pages.origin}/fitting`);
  // The listener notes the key and doesn't prevent its default, so the engine is free to act on it
  // afterwards. The 0 at the end keeps the listener itself from being the result of the script.
  await tab.run("heard = []; onkeydown = ({ code }) => { heard.push(code) }; 0");
  const press = (code: string, modifiers: number) => {
    const name = code.replace(/^(Key|Digit)/, "");
    // The table comes first, then the F keys: F1 is 111 + 1 = 112. For the others the character
    // decides: "KeyE" becomes "E" with 69, "Digit1" becomes "1" with 49.
    const keyCode = keyCodes[code] ?? (/^F\d/.test(code) ? 111 + Number(code.slice(1)) : name.charCodeAt(0));
    const key = { type: "key", key: name, code, keyCode, location: 0, repeat: false, modifiers, text: "" } as const;
    send({ ...key, phase: "down" });
    send({ ...key, phase: "up" });
  };
  const pressed = commands.flatMap(([modifiers, codes]) => codes.split(" ").map((code) => ({ code, modifiers })));
  for (const { code, modifiers } of pressed) press(code, modifiers);
  // Waits for the number of keys alone; the comparison below then checks that they came in order
  // and that none came twice.
  const heard = await until(
    () => tab.run("window.heard ?? ''"),
    (codes) => (codes as string[]).length >= pressed.length,
  );
  assert.deepEqual(
    heard,
    pressed.map(({ code }) => code),
  );
  // The one command in this test that may have an effect. It comes last, because the tab that gets
  // it is gone afterwards.
  press("KeyW", modifierKeys.control);
  assert.deepEqual(await app.next("onTabClosed"), [tab.id, true]);
  assert.equal(await other.run("1"), 1);
  // None of the keys before has asked for a new tab, and nothing beyond the shown tab was closed.
  assert.deepEqual([...app.seen("onNewTabRequested"), ...app.seen("onTabClosed")], []);
});

test("text reaches a field in a frame of another site, and corrects what was there", async (t) => {
  const { app, tab, send } = await openView(t, "/outer");
  // The last news about a field counts. "edits" tells how many of the app's texts it already
  // includes, so the app can tell whether the news is up to date with its own typing.
  const lookAtField = () => {
    const news = newsOf(app).findLast((told) => told.type === "field");
    return news ? { edits: news.edits, text: news.field?.text, start: news.field?.start } : null;
  };
  const focused = await until(
    async () => {
      // Two quick taps select the word, also when only a busy machine has brought them together: one more ends that.
      if (lookAtField()?.start !== 3) await tap(send, 280, 50);
      // Keeps the next tap so far apart that the two don't make a double tap. The tap is at the
      // right end of the field, beyond the short text, so the caret goes to its end, position 3.
      await new Promise((resolve) => setTimeout(resolve, 600));
      return lookAtField();
    },
    (field) => field?.start === 3,
  );
  assert.deepEqual(focused, { edits: 0, text: "teh", start: 3 });
  // "before" is how many characters in front of the caret are replaced: from "teh" the last two go
  // and "he" comes, which gives "the".
  send({ type: "text", before: 2, after: 0, text: "he", composing: null });
  // With "composing" set the text is provisional, and the next text takes its place. So "the 你"
  // becomes "the 你好" and not "the 你 你好"; null in the next message makes it final.
  send({ type: "text", before: 0, after: 0, text: " 你", composing: 2 });
  send({ type: "text", before: 0, after: 0, text: " 你好", composing: null });
  assert.equal(
    await until(
      () => tab.run("window.typed ?? ''"),
      (text) => text === "the 你好",
    ),
    "the 你好",
  );
  // Three texts were sent, so the news has to arrive at three edits. The caret is behind the sixth
  // character: four for "the " and two for the Chinese ones.
  assert.deepEqual(await until(lookAtField, (field) => field?.edits === 3), { edits: 3, text: "the 你好", start: 6 });
});

// The document that asked can end in two ways: another one takes its place in the same frame, or
// the frame itself disappears.
for (const end of [`srcdoc = "another site"`, "remove()"]) {
  test(`a question from a frame is over with its document, and no later one gets the answer: ${end}`, async (t) => {
    const { app, tab, send } = await openView(t, "/outer");
    const change = (how: string) => tab.run(`void (document.querySelector("iframe").${how})`);
    // The number of the latest request of this kind, or 0 when there was none.
    const asked = (type: "ask" | "withdraw") =>
      newsOf(app).reduce((last, news) => (news.type === type ? news.request : last), 0);
    // The field has a class named "accept" but no such attribute, so the question must say that
    // nothing is prescribed for the files.
    await change(`srcdoc = '<input class="accept" type="file" style="width: 300px; height: 300px">'`);
    await until(async () => {
      await tap(send, 50, 150);
      return asked("ask");
    }, Boolean);
    const { question } = newsOf(app).find((news) => news.type === "ask")!;
    assert.deepEqual(question, { kind: "files", multiple: false, directory: false, accept: "" });
    await change(end);
    // Repeated taps may have asked several times, so the latest question is compared with the
    // latest withdrawal. They are equal when nothing is left open.
    const open = () => asked("ask") - asked("withdraw");
    assert.equal(await until(open, (count) => count === 0), 0);
    // Without any question the difference would be 0 as well, so this proves that there was one.
    assert.notEqual(asked("ask"), 0);
  });
}

/** Puts the caret behind the third letter of a page's first field. */
test("a page that has written itself anew is used like any other", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  // The document is replaced without a navigation: the tab stays on the same address, but the
  // elements and listeners from the load are gone.
  await tab.run(`document.open(); document.write("<title>Anew</title><input style='width: 300px; height: 300px'>");
    document.close(); 0`);
  await focusField(tab, send);
  const isHeard = () => newsOf(app).some((news) => news.type === "field" && news.field?.kind === "line");
  assert.ok(await until(isHeard, Boolean));
  await tab.until(({ state }) => state.title === "Anew");
  // A title set by the written document and one set later both have to reach the tab's state, so
  // the title must still be followed after the rewriting.
  await tab.run("document.title = 'Later'");
  await tab.until(({ state }) => state.title === "Later");
});

/** How often one looks whether a tap has been taken, before the next. */
const TAP_TAKES = 100;

async function focusField(shown: TestTab, send: (request: ViewRequest) => void): Promise<void> {
  // Looks at the shown page's own document. For a field inside a frame the active element would be
  // the frame, so this function can't be used there.
  const isFocused = async () => (await shown.run("document.activeElement.localName")) === "input";
  // Starting at the limit makes the first round tap at once. After that come 99 looks, 20
  // milliseconds apart, so about two seconds pass before another tap.
  for (let waited = TAP_TAKES; !(await isFocused()); waited++) {
    // A second tap, taken late, would move the caret while somebody writes.
    if (waited < TAP_TAKES) await new Promise((resolve) => setTimeout(resolve, 20));
    else {
      await tap(send, 50, 20);
      waited = 0;
    }
  }
  // Where a tap puts the caret depends on the width of the letters, so it is set explicitly. In a
  // shorter text the position is limited to its end.
  await shown.run("document.activeElement.setSelectionRange(3, 3)");
}

test("what was typed for a page that hangs never reaches the next one, where typing goes on", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  const next = await app.openTab();
  await next.load(`${pages.origin}/inner`);
  await focusField(tab, send);
  // The loop runs in a timer, so the call returns before the page hangs. The pause after it makes
  // sure that the page is busy when the texts are sent.
  await tab.run("setTimeout(() => { for (const end = Date.now() + 2000; Date.now() < end; ); })");
  await new Promise((resolve) => setTimeout(resolve, 100));
  for (const text of ["secret", " and more"]) send({ type: "text", before: 1, after: 0, text, composing: null });
  await app.api.showTab(next.id);
  await focusField(next, send);
  // The first page answers only when its loop is over. By then the texts meant for it have had the
  // chance to go astray, and the check that follows would notice.
  await tab.run("1");
  // Two taps that a busy machine has brought close together select the word, and typing would replace it.
  await next.run("document.activeElement.setSelectionRange(3, 3)");
  send({ type: "text", before: 0, after: 0, text: "!", composing: null });
  const typed = await until(
    () => next.run("document.activeElement.value"),
    (text) => String(text).includes("!"),
  );
  assert.equal(typed, "teh!");
  // The count goes on across tabs: the two texts for the hanging page and the one for this page
  // make three. An app that waits for its texts to be counted would otherwise wait for the first
  // two forever.
  const field = await until(
    () => newsOf(app).findLast((news) => news.type === "field"),
    (news) => news?.edits === 3,
  );
  assert.equal(field?.field?.text, "teh!");
});

test("of a selection of megabytes the app gets no more than a keyboard needs, and typing replaces all of it", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  await focusField(tab, send);
  // Two million characters, all of them selected.
  await tab.run("document.activeElement.value = 'ab'.repeat(1e6), document.activeElement.select()");
  const field = await until(
    () => newsOf(app).findLast((news) => news.type === "field")?.field,
    (field) => field?.text.startsWith("abab") === true && field.start === 0,
  );
  // The app gets an excerpt, and the end of the selection is given within this excerpt: the
  // selection fills it although it is really far longer.
  assert.ok(field!.text.length < 1000 && field!.end === field!.text.length);
  // Replaces the selection in the page and not just the excerpt that the app knows, so nothing but
  // "!" may be left.
  send({ type: "text", before: 0, after: 0, text: "!", composing: null });
  // Reads just nine characters, which are enough to tell "!" alone from any remainder, without
  // bringing megabytes over if the text is still there.
  const typed = () => tab.run("document.activeElement.value.slice(0, 9)");
  assert.equal(await until(typed, (text) => text === "!"), "!");
});

test("a page that writes in its field without end doesn't keep the app busy, and the keyboard still follows", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  await focusField(tab, send);
  // Messages follow each other without the delay that browsers give to nested timers, so the 3000
  // changes come as fast as the page can make them.
  await tab.run(`{
    const { port1, port2 } = new MessageChannel();
    let steps = 0;
    port1.onmessage = () => {
      document.activeElement.value = ++steps;
      if (steps < 3000) port2.postMessage(0);
      // Some pages end all their timers.
      for (let id = setTimeout(() => {}); id > 0; id--) clearTimeout(id);
    };
    port2.postMessage(0);
  } 0`);
  const told = () => newsOf(app).flatMap((news) => (news.type === "field" ? [news.field?.text] : []));
  // News may be left out on the way, but the last state has to be told, or the keyboard would work
  // with an old text.
  assert.equal(
    await until(
      () => told().at(-1),
      (text) => text === "3000",
    ),
    "3000",
  );
  // 3000 changes must be told in fewer than half as many news, so several changes have to share
  // one.
  assert.ok(told().length < 1500);
});

test("only a person opens a list or leaves the page, whatever the page pretends", async (t) => {
  const { app, tab, send } = await openView(t, "/pretender");
  await until(
    async () => {
      await tap(send, 100, 100);
      return tab.run("window.taps ?? 0");
    },
    (taps) => Number(taps) > 0,
  );
  // A last tap may not have reached the page yet, but no reaction may come without a tap.
  const reactions = newsOf(app).filter(({ type }) => type === "ask" || type === "leave");
  // Counted after the reactions were collected, so a tap that arrives in between can only raise
  // the limit. The page installs its counter after it has sent its own touch events, so these
  // aren't counted.
  const taps = Number(await tab.run("taps"));
  assert.ok(reactions.length <= taps, `${taps} taps caused ${reactions.length} reactions`);
  // The page gave its body a title and sent itself a mouse movement over it. No hint with that
  // text may be shown for it.
  assert.ok(!newsOf(app).some((news) => news.type === "cursor" && news.title !== ""));
  // The page clicked its body a hundred times while it loaded. Such clicks must not each cause
  // news about a field.
  assert.ok(newsOf(app).filter(({ type }) => type === "field").length < 100);
});

test("pages get what was copied elsewhere only when the person pastes it, and tell what is copied in them", async (t) => {
  const { app, tab, send } = await openView(t, "/thief");
  // After this the page counts as used by a person, and even so it must not get what is copied
  // elsewhere.
  await until(
    async () => {
      await tap(send, 100, 100);
      return tab.run("navigator.userActivation.hasBeenActive");
    },
    (isActive) => isActive === true,
  );
  for (let copies = 1; copies <= 8; copies++) {
    send({ type: "clipboard", content: { text: `secret ${copies}`, html: "" } });
    // Waits until the page has been told of the change, so that it has had its moment to react
    // before the next copy.
    await until(
      () => tab.run("changes"),
      (changes) => Number(changes) >= copies,
    );
  }
  assert.deepEqual(await tab.run("stolen"), []);

  // In an ordinary page the command of the person does paste, and what arrives is the last of the
  // eight copies.
  await tab.load(`${pages.origin}/inner`);
  await tab.run("document.querySelector('input').select()");
  send({ type: "edit", command: "paste" });
  const pasted = await until(
    () => tab.run("document.querySelector('input').value"),
    (text) => text !== "teh",
  );
  assert.equal(pasted, "secret 8");
  // Selects the first six characters of "secret 8", so the copy can be told from what was pasted.
  await tab.run("document.querySelector('input').setSelectionRange(0, 6)");
  send({ type: "edit", command: "copy" });
  const copied = await until(
    () => newsOf(app).findLast((news) => news.type === "copied"),
    (news) => news !== undefined,
  );
  assert.deepEqual(copied?.content, { text: "secret", html: "" });

  const paste = async (text: string) => {
    await tab.run("document.querySelector('input').value = ''");
    send({ type: "clipboard", content: { text, html: "" } });
    send({ type: "edit", command: "paste" });
    return until(
      () => tab.run("document.querySelector('input').value"),
      (now) => now !== "",
    );
  };
  // Who pastes at once is faster than the device's clipboard.
  assert.equal(await paste("copied before"), "secret");
  // From here the app's clipboard includes what was copied in the page, so what it reports is
  // newer and counts again. Before this message the page's copy "secret" won over "copied before".
  send({ type: "copyTaken" });
  assert.equal(await paste("copied later"), "copied later");
});

const lists: [where: string, path: string, field: { x: number; y: number; height: number }][] = [
  ["", "/names", { x: 20, y: 40, height: 40 }],
  // The frame shows half of the field.
  [" in a frame of another site", "/framed-names", { x: 70, y: 140, height: 20 }],
  [" in an endless frame within that one", "/framed-names?/endless", { x: 70, y: 140, height: 20 }],
];
// In the frames the field is at 50 + 20 = 70 and 100 + 40 = 140. The frame ends at 100 + 60 = 160,
// so 20 of the 40 pixels are visible. The inner frame is 5000 high, but the outer one cuts it at
// the same place.
for (const [where, path, place] of lists) {
  test(`what a field${where} suggests is shown beside it, and the page hears once what was chosen`, async (t) => {
    const { app, tab, send } = await openView(t, path);
    const suggested = () => newsOf(app).findLast((news) => news.type === "suggestions")?.suggestions;
    const all = await until(async () => {
      // Taps only while nothing is suggested, since another tap could close the list that is
      // already open.
      if (!suggested()) await tap(send, place.x + 50, place.y + 10);
      await new Promise((resolve) => setTimeout(resolve, 300));
      return suggested();
    }, Boolean);
    assert.deepEqual(all?.field, { ...place, width: 200 });
    // The page has three options, but the disabled one isn't offered.
    assert.equal(all?.options.length, 2);
    // The text is compared with labels too: "Cy" has no "b", but its label "Bo's friend" has one.
    // "Bea" would fit and stays out because it is disabled.
    send({ type: "text", before: 0, after: 0, text: "b", composing: null });
    const fitting = await until(suggested, (now) => now?.options.length === 1);
    assert.deepEqual(fitting?.options, [{ value: "Cy", label: "Bo's friend" }]);
    send({ type: "suggestion", value: "Cy" });
    // The page reports its events as one text with commas between them, so the number of parts is
    // the number of events so far.
    const heard = (count: number) =>
      until(
        () => tab.run("window.heard ?? ''"),
        (now) => String(now).split(",").length === count,
      );
    assert.equal(await heard(3), "input b,input Cy,change Cy");
    assert.equal(suggested(), null);
    // A field normally tells of a change when it loses the focus. The choice has told it already,
    // so only the blur may be added.
    await tab.run("document.activeElement.blur()");
    assert.equal(await heard(4), "input b,input Cy,change Cy,blur Cy");
  });
}

const field = `<input value="one two">`;
/**
 * Lines are 40 high, so the middles of these three are at 20, 60 and 100, and 180 is below the
 * text. The editor that follows has the same three lines as paragraphs.
 */
const lines = "<textarea>one two\n\nthree</textarea>";
const editor = "<div contenteditable><p>one two</p><p><br></p><p>three</p></div>";
/**
 * A letter is about 12 pixels wide: "two" covers roughly 48 to 84, so 60 is on the word and 90 is
 * behind it. On a word the paste replaces it; elsewhere it is inserted at the nearest place in the
 * text. A password counts as one word, so its parts aren't revealed.
 */
const pastes: [where: string, writing: string, x: number, y: number, expected: string][] = [
  ["on a word", field, 60, 20, "one NEW"],
  ["just behind the last word", field, 90, 20, "one twoNEW"],
  ["behind an email address", `<input type="email" value="a@b.example">`, 300, 20, "a@b.exampleNEW"],
  ["on a password", `<input type="password" value="one two">`, 60, 20, "NEW"],
  ["beside a short line", lines, 300, 20, "one twoNEW\n\nthree"],
  ["on an empty line", lines, 10, 60, "one two\nNEW\nthree"],
  ["below the text", lines, 20, 180, "one two\n\nthreeNEW"],
  ["on a word of an editor", editor, 60, 20, "one NEW\n\nthree"],
  ["on an empty paragraph", editor, 10, 60, "one two\nNEW\nthree"],
  ["below the text of an editor", editor, 20, 180, "one two\n\nthreeNEW"],
];

/** Rests a finger on something that is written into a page. */
async function hold({ app, tab, send }: Awaited<ReturnType<typeof openView>>, writing: string, x: number, y: number) {
  await until(() => newestPicture(app), Boolean);
  // Writes the content anew each time and resets the mark, so that a touch on the previous content
  // isn't taken for the new one.
  await tab.run(
    `touched = false; ontouchstart = () => { touched = true }; document.body.innerHTML = ${JSON.stringify(writing)}`,
  );
  const point = { id: 1, x, y, radiusX: 1, radiusY: 1, force: 1 };
  send({ type: "touch", phase: "start", points: [point], modifiers: 0, time: Date.now() });
  // The page has to get the touch before the hold is told, as with a real finger. No end is sent,
  // so the finger stays down.
  await until(() => tab.run("touched"), Boolean);
  send({ type: "hold", x, y });
}

test("a finger that rests on a text pastes there, and only a word under it is replaced", async (t) => {
  const view = await openView(t, "/writing");
  const { app, tab, send } = view;
  const isMenuOpen = () => Boolean(newsOf(app).findLast((news) => news.type === "selection")?.selection);
  send({ type: "clipboard", content: { text: "NEW", html: "" } });
  for (const [where, writing, x, y, expected] of pastes) {
    await hold(view, writing, x, y);
    // A selection in the news is what an app opens its menu for; null closes it.
    await until(isMenuOpen, Boolean);
    send({ type: "edit", command: "paste" });
    // Fields have a value; an editor is read by its paragraphs, joined by line breaks. Thus one
    // expected text format serves both, with an empty paragraph as an empty line.
    const read = "(({ value, children }) => value ?? [...children].map((line) => line.textContent).join('\\n'))";
    const text = await until(
      () => tab.run(`${read}(document.body.firstElementChild)`),
      (now) => String(now).includes("NEW"),
    );
    assert.equal(text, expected, where);
    // Pasting has to end the selection. It also brings the state back to closed, so the next round
    // can't take the old menu for its own.
    assert.equal(await until(isMenuOpen, (isOpen) => !isOpen), false, where);
  }
});

/** Where the person writes, what the page does then, and whether something of theirs is left in it. */
const drafts: [field: string, then: string, isLeft: boolean][] = [
  ["<input value=old>", "", true],
  ["<input type=password>", "", true],
  // Some pages keep the attribute like the text.
  ["<input>", "field.defaultValue = field.value", true],
  [`<div contenteditable onbeforeinput="event.preventDefault(); textContent += event.data"></div>`, "", true],
  [`<div><template shadowrootmode="open"><input></template></div>`, "", true],
  [`<div><template shadowrootmode="closed"><input></template></div>`, "", true],
  [`<iframe srcdoc="<body style='margin: 0'><textarea></textarea>"></iframe>`, "", true],
  ["<textarea></textarea>", "for (;;);", true],
  ["<textarea></textarea>", "field.value = ''", false],
  ["<textarea></textarea>", "field.remove()", false],
  // It was a search.
  ["<textarea></textarea>", "field.role = 'searchbox'", false],
];

test("what somebody has written is known to be lost with its page, until the page is done with it", async (t) => {
  const { app, tab, send } = await openView(t, "/writing");
  for (const [field, then, isLeft] of drafts) {
    // A fresh page for each row, so that what was written in the row before is gone and the first
    // check can expect no drafts.
    await tab.load(`${pages.origin}/writing`);
    // Unlike innerHTML, this method also builds the shadow roots that some of the rows declare in
    // their markup.
    await tab.run(`document.body.setHTMLUnsafe(${JSON.stringify(field)}); field = document.body.firstElementChild; 0`);
    // Nobody has done this but the page.
    await tab.run(`field.focus(); document.execCommand("insertText", false, "y")`);
    assert.equal(await app.storages.hasDrafts(), false, field);
    // Taps and types until something is noticed, because the first text may come before the field
    // has the focus.
    const hasDraft = await until(async () => {
      await tap(send, 50, 20);
      send({ type: "text", before: 0, after: 0, text: "x", composing: null });
      return app.storages.hasDrafts();
    }, Boolean);
    assert.equal(hasDraft, true, field);
    // Not awaited, as one of the scripts never ends. Its promise may fail when the page is
    // replaced, and this failure has to be caught or it would count as an unhandled one.
    if (then) tab.run(then).catch(() => {});
    // Asked once and without repeating, so the answer has to be right immediately, also while the
    // page hangs in its endless loop.
    assert.equal(await app.storages.hasDrafts(), isLeft, `${field} ${then}`);
  }
});

test("the grips of what is selected in a frame aren't drawn over the page around it", async (t) => {
  const { app, tab, send } = await openView(t, "/writing");
  const text = "one ".repeat(500);
  // The frame covers the heights 200 to 300 of the page and has far more text than fits, so a
  // selection in it can reach beyond what is visible.
  await tab.run(`document.body.innerHTML = '<iframe style="position: absolute; left: 0; top: 200px; height: 100px; border: 0">';
    frame = frames[0]; frame.document.body.textContent = "${text}"; 0`);
  const selection = () => newsOf(app).findLast((news) => news.type === "selection")?.selection;
  const point = { id: 1, x: 100, y: 220, radiusX: 1, radiusY: 1, force: 1 };
  await until(async () => {
    send({ type: "touch", phase: "start", points: [point], modifiers: 0, time: Date.now() });
    await new Promise((resolve) => setTimeout(resolve, 100));
    send({ type: "hold", x: point.x, y: point.y });
    // The touch is cancelled rather than ended, so it doesn't count as a tap, which could undo the
    // selection.
    send({ type: "touch", phase: "cancel", points: [], modifiers: 0, time: Date.now() });
    await new Promise((resolve) => setTimeout(resolve, 300));
    return selection();
  }, Boolean);
  assert.notEqual(selection()?.end, null);
  // Everything in the frame is selected and then scrolled, so both ends of the selection lie
  // outside the frame's visible part.
  await tab.run("frame.getSelection().selectAllChildren(frame.document.body); frame.scrollTo(0, 1000)");
  const hidden = await until(selection, (now) => now?.end === null);
  // Neither grip is given, and the place of the selection starts at 200, the upper edge of the
  // frame, not where the text would begin above it.
  assert.deepEqual([hidden?.start, hidden?.end, hidden?.place.y], [null, null, 200]);
});

/**
 * Neighbouring rows copy different texts. The news from the row before is still in the list, and
 * with the same text it would be taken for the new copy.
 */
const readable: [writing: string, copied: string][] = [
  [`<input readonly value="one two">`, "two"],
  [`<input readonly type="email" value="a@b.example">`, "a@b.example"],
  ["<textarea readonly>one two</textarea>", "two"],
];

test("a finger copies from fields that can't be changed, and can do nothing else there", async (t) => {
  const view = await openView(t, "/writing");
  // The type guard narrows the news to the wanted kind, so that callers can read its own fields.
  const last = <Type extends ViewNews["type"]>(type: Type) =>
    newsOf(view.app).findLast((news): news is Extract<ViewNews, { type: Type }> => news.type === type);
  for (const [writing, copied] of readable) {
    await hold(view, writing, 60, 20);
    const { hasText, editable } = (await until(() => last("selection")?.selection, Boolean))!;
    assert.deepEqual({ hasText, editable }, { hasText: true, editable: false }, writing);
    view.send({ type: "edit", command: "copy" });
    assert.equal(
      await until(
        () => last("copied")?.content.text,
        (text) => text === copied,
      ),
      copied,
    );
    // Copying ends the selection also where nothing can be changed.
    assert.equal(
      await until(
        () => last("selection")?.selection,
        (selection) => selection === null,
      ),
      null,
    );
  }
});

test("what was copied can be pasted with every identity", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  const paste = async () => {
    await tab.run("field = document.querySelector('input'); field.value = ''; field.focus()");
    send({ type: "edit", command: "paste" });
    return until(
      () => tab.run("field.value"),
      (text) => text !== "",
    );
  };
  send({ type: "clipboard", content: { text: "first", html: "" } });
  // Traced through the loop: "first" is pasted before and after the first switch, then "second"
  // replaces it. This one is pasted before and after the second switch, and then comes "third".
  for (const [storage, next] of [
    ["0c".repeat(32), "second"],
    ["", "third"],
  ] as const) {
    const copied = await paste();
    // Switching the storage loads the page again. Older events are dropped, so the one that is
    // awaited belongs to this load.
    tab.events.length = 0;
    await app.storages.use(storage);
    await tab.until(({ events }) => events.some(([name]) => name === "onPageLoaded"));
    assert.equal(await paste(), copied);
    send({ type: "clipboard", content: { text: next, html: "" } });
    assert.equal(await paste(), next);
  }
});

test("a page that loads unseen with another identity fits the view from its first picture", async (t) => {
  const { app, tab, send } = await openView(t, "/fitting");
  const view = { type: "view", ...VIEW, pixelRatio: 2 } as const;
  // The ratio differs from the one in openView. The view is then hidden, so the new page is loaded
  // while nothing shows it.
  send({ ...view, visible: true });
  send({ ...view, visible: false });
  tab.events.length = 0;
  await app.storages.use("0d".repeat(32));
  await tab.until(({ events }) => events.some(([name]) => name === "onPageLoaded"));
  const before = app.frames.sent.length;
  send({ ...view, visible: true });
  // Takes the first picture after the view is visible again, not the newest: a first one of the
  // wrong size would be seen by the person even if a right one followed. The size is in units of
  // the view, so the ratio of 2 doesn't double it.
  const first = await until(
    () => app.frames.sent.slice(before).map(readPicture).find(Boolean),
    (picture) => picture !== undefined,
  );
  assert.deepEqual([first?.width, first?.height], [VIEW.width, VIEW.height]);
});

test("a busy page gets texts and keys whole and in order, and what it never got holds up nothing in the next one", async (t) => {
  const { app, tab, send } = await openView(t, "/inner");
  await focusField(tab, send);
  // As the app's keyboard does, which opens only then.
  await until(() => newsOf(app).some((news) => news.type === "field" && news.field), Boolean);
  await tab.run(`field = document.querySelector("input"); field.value = ""; heard = [];
    onkeydown = ({ key }) => { heard.push(key) };
    oninput = () => { heard.push(field.value); for (const end = Date.now() + 100; Date.now() < end; ); }; 0`);
  const write = (text: string, composing: number | null, before = 0) =>
    send({ type: "text", before, after: 0, text, composing });
  const press = (key: string, keyCode: number) =>
    send({ type: "key", phase: "down", key, code: key, keyCode, location: 0, repeat: false, modifiers: 0, text: "" });
  // Three steps of one composition, each replacing the one before; the caret is put at the end of
  // the text. The same character is then sent once more as final, which is why the page hears it
  // twice.
  for (const text of ["n", "ni", "你"]) write(text, text.length);
  write("你", null);
  // The keys move the caret to the start and back to the end. If they were handled out of order,
  // "teh" would end up in front of "你".
  press("Home", 36);
  press("End", 35);
  write("teh", null);
  write("he", null, 2);
  press("F2", 113);
  const heard = await until(
    () => tab.run("heard.join()"),
    (all) => String(all).endsWith("F2"),
  );
  // Each input blocks the page for 100 milliseconds, so texts and keys queue up behind it. Even
  // so, every step is heard with the text it had at that moment. F2 changes nothing and marks the
  // end.
  assert.equal(heard, "n,ni,你,你,Home,End,你teh,你the,F2");

  // Chromium never tells what became of a text whose page has gone to another process.
  await tab.run(`onunload = () => {}; location = "${pages.otherOrigin}/late";
    setTimeout(() => { for (const end = Date.now() + 3000; Date.now() < end; ); })`);
  // Now the server has the request for the next page and the old one is still shown, busy and
  // unable to handle what is typed.
  const answer = await until(() => answerLate, Boolean);
  write("lost", null);
  // The busy page's process has it by then.
  await new Promise((resolve) => setTimeout(resolve, 500));
  answer!();
  await until(
    () => tab.run("location.pathname"),
    (path) => path === "/late",
  );
  await focusField(tab, send);
  // Six texts went to the first page, and "lost" is the seventh. It must be counted although no
  // page has taken it, or an app would go on waiting for it.
  const field = await until(
    () => newsOf(app).findLast((news) => news.type === "field"),
    (news) => news?.field?.start === 3 && news.edits === 7,
  );
  assert.equal(field?.edits, 7);
  write("he", null, 2);
  const typed = () => tab.run("document.activeElement.value");
  assert.equal(await until(typed, (text) => text === "the"), "the");
});

test("a frame that hangs holds up no other field, and gets what was written there when it goes on", async (t) => {
  const { app, tab, send } = await openView(t, "/framed-names?/waiting");
  // The page's own field is at the top, 60 high, and the frame begins at 100. So a tap at 30 goes
  // into the field and one at 130 into the frame.
  await tab.run(
    `document.body.insertAdjacentHTML("beforeend", "<input value=own style='width: 300px; height: 60px'>")`,
  );
  // Taps behind the text and waits until the app knows the right field with the caret at its end.
  // Both texts have three letters, so one position serves both fields.
  const tapInto = (text: string, y: number) =>
    until(
      async () => {
        await tap(send, 250, y);
        await new Promise((resolve) => setTimeout(resolve, 500));
        return newsOf(app).findLast((news) => news.type === "field")?.field;
      },
      (field) => field?.text === text && field.start === 3 && field.end === 3,
    );
  const write = (text: string, before = 0) => send({ type: "text", before, after: 0, text, composing: null });
  await tapInto("teh", 130);
  // The test before has left its function here, which would look like a request from this frame.
  answerLate = null;
  // The text becomes "teh!", the one value for which the frame makes a blocking request. It hangs
  // until the server answers.
  write("!");
  const answer = await until(() => answerLate, Boolean);
  // Replaces the last three characters of "teh!", which gives "the!". The frame can't handle this
  // yet; it has to be kept for it.
  write("he!", 3);
  send({ type: "edit", command: "selectAll" });
  write("for the frame only");
  await tapInto("own", 30);
  // From "own" the last two letters are replaced, which gives "one", while the frame still hangs.
  write("ne", 2);
  const own = () => tab.run("document.querySelector('input').value");
  assert.equal(await until(own, (text) => text !== "own"), "one");
  answer!();
  answerLate = null;
  assert.equal(
    await until(
      () => tab.run("window.heard ?? ''"),
      (text) => text === "the!",
    ),
    "the!",
  );
  // What was kept for the frame must not have gone to the field that has the focus now, also after
  // the frame has gone on.
  assert.equal(await own(), "one");
});

/**
 * A position beyond the text is limited to its end, so this works for a text of any length.
 */
const endOf = "writer.setSelectionRange(1e6, 1e6)";
/**
 * The frame keeps its default border of 2 pixels, so the caret is at 2 + 50 = 52 and the middle of
 * the line at 2 + 60 + 20 = 82.
 */
const framed = `<iframe onload="frames[0].document.body.lastChild.focus()" srcdoc="<body style='margin: 0'>
  <input style='height: 40px; margin: 60px 50px; padding: 0; border: 0'>">`;
/** Where the caret is put, and the middle of the line in which it is seen. */
const carets: [where: string, writing: string, put: string, x: number, y: number][] = [
  [
    "at the end of a long text",
    `<textarea>${"line\n".repeat(99)}last</textarea>`,
    `${endOf}; writer.scrollTop = 1e6`,
    48,
    180,
  ],
  ["on an empty line", "<textarea>one\n\n</textarea>", endOf, 0, 100],
  ["in an empty field", "<input>", "", 0, 20],
  ["in an empty paragraph", editor, "getSelection().collapse(writer.children[1], 0)", 0, 60],
  ["in a frame", framed, "", 52, 82],
];

// "last" is four letters of 12 pixels, so the caret is at 48. Its box is 200 high and scrolled to
// the end, so the last line covers 160 to 200 with its middle at 180. The third line of "one" and
// two breaks has its middle at 100.
test("the app's input methods know the line in which somebody writes", async (t) => {
  const { app, tab } = await openView(t, "/writing");
  for (const [where, writing, put, x, y] of carets) {
    await tab.run(`document.body.innerHTML = ${JSON.stringify(writing)};
      writer = document.body.firstElementChild; writer.focus(); ${put}; 0`);
    const middle = () => {
      const line = newsOf(app).findLast((news) => news.type === "caret")?.line;
      return line && [Math.round(line.x), Math.round(line.y + line.height / 2)];
    };
    // Compared as texts, because two arrays with the same numbers aren't equal. Without a line the
    // text is "null" or "undefined", which fits no place.
    const isThere = (place: ReturnType<typeof middle>) => `${place}` === `${[x, y]}`;
    assert.deepEqual(await until(middle, isThere), [x, y], where);
  }
});

test("whoever copies too much for other apps hears of it, and can paste it in pages", async (t) => {
  const { app, tab, send } = await openView(t, "/writing");
  await tab.run(`document.body.innerHTML = "<textarea></textarea>"; field = document.body.firstChild;
    field.value = "x".repeat(11e6); field.focus(); field.select(); 0`);
  send({ type: "edit", command: "copy" });
  // Both kinds together, in the order in which they came: first a copy without content, then the
  // reason why it is empty.
  const told = () => newsOf(app).filter(({ type }) => type === "copied" || type === "refused");
  assert.deepEqual(await until(told, ({ length }) => length === 2), [
    { type: "copied", content: { text: "", html: "" } },
    { type: "refused", refusal: "largeCopy" },
  ]);
  await tab.run("field.value = ''");
  // The app reports the empty content that it was given. This must not replace the long text,
  // which the engine still has for its own pages.
  send({ type: "clipboard", content: { text: "", html: "" } });
  send({ type: "edit", command: "paste" });
  // Asks for the length only, so that eleven million characters needn't be brought over at every
  // look.
  const length = () => tab.run("field.value.length");
  assert.equal(await until(length, (now) => now === 11e6), 11e6);
});
