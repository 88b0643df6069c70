/*
 * Follows downloads from a click in a page, or a request of the app, to the finished file on the
 * disk, against a small local server. One engine serves all the tests, which share its folders;
 * each test gets a new tab on the start page, and those that restart the engine also replace
 * `app`. What the server sends is steered through `sent`, `breakOff` and `secondAnswer`. The
 * helpers poll the disk or the messages of the app until the wanted state is there, so a state
 * that never comes shows as a test that doesn't end.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { hostOrSelf } from "../../../src/formats/web-addresses.ts";
import { DownloadRequest } from "../../../src/platform/engine/engine-messages.ts";
import {
  decodeViewMessage,
  encodeViewMessage,
  readPicture,
  type ViewNews,
} from "../../../src/platform/engine/view/view-messages.ts";
import { setLineSink } from "../../../src/toolkit/error-reporter.ts";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/**
 * Each digit is its own offset: the rest from byte 4 reads "456789", and a gap or a repeated piece
 * shows in the text.
 */
const content = Buffer.from("0123456789");
/** How much is sent before the connection breaks or stands still. */
let sent = content.length;
/**
 * The `Range` header of each request for "/file", in order, undefined for a request without one.
 * Its length thus also tells how often the server was asked.
 */
const ranges: unknown[] = [];

/**
 * Sends the file from the offset that is asked for. With "bytes=4-" it answers 206 with a length
 * of 6 and "bytes 4-9/10"; without a range it answers 200 with a length of 10.
 */
function sendFile(request: IncomingMessage, response: ServerResponse): void {
  ranges.push(request.headers.range);
  const start = Number(/bytes=(\d+)-/.exec(request.headers.range ?? "")?.[1] ?? 0);
  response.writeHead(request.headers.range ? 206 : 200, {
    "content-type": "application/x-notes",
    "content-disposition": `attachment; filename*=UTF-8''n%C3%B6tes.bin`,
    "content-length": content.length - start,
    "accept-ranges": "bytes",
    etag: '"1"',
    ...(request.headers.range && { "content-range": `bytes ${start}-9/10` }),
  });
  // Below the full length the response is never ended: with `sent` at 4, ten bytes are promised,
  // four come, and the connection stays open. A request that goes on at byte 4 gets nothing either
  // until `sent` is raised.
  if (sent === content.length) response.end(content.subarray(start));
  else response.write(content.subarray(start, sent));
}

type Answer = (response: ServerResponse) => unknown;
/** What the server has for whoever asks a second time for a file whose connection broke. */
let secondAnswer: Answer;
/**
 * Null until "/half" has been asked for once. Then it cuts that first connection, and its being
 * set sends later requests to `secondAnswer`, so tests with "/half" set it back to null first.
 */
let breakOff: (() => void) | null = null;

/**
 * Promises ten bytes and sends four, with the connection left open until `breakOff` is called.
 */
function sendHalf(_: IncomingMessage, response: ServerResponse): void {
  if (breakOff) return void secondAnswer(response);
  const headers = { "content-type": "application/x-notes", "content-disposition": "attachment", "content-length": 10 };
  response.writeHead(200, { ...headers, etag: '"1"' }).write(content.subarray(0, 4));
  breakOff = () => response.destroy();
}

/**
 * The queries that tests add, as in "/file?1", reach the same handler, but give each download an
 * address of its own. The page's `save` clicks a link that isn't in the document.
 */
const site = await servePages({
  "/": `<title>Start</title><body style="height: 600px"><a id="plain" href="/file">file</a><a id="apart" href="/file?window" target="_blank">file</a>
    <a id="named" href="/text" download="my text.txt">text</a><form method="post" action="/sent"></form><script>
      const save = (href, download) => Object.assign(document.createElement("a"), { href, download }).click();
    </script>`,
  "/file": sendFile,
  "/half": sendHalf,
  "/text": (_, response) => response.writeHead(200, { "content-type": "text/plain", "content-length": 4 }).end("text"),
  "/sent": ({ method }, response) => {
    // The method is the content, so a saved "POST" proves that the form's own answer was kept; a
    // repeated request with GET would have saved "GET".
    response
      .writeHead(200, { "content-disposition": "attachment; filename=sent.txt", "content-length": 4 })
      .end(method);
  },
  "/silent": ({ headers }, response) => {
    // Refuses whoever sends a referer, so the picture can be saved only if the download keeps as
    // silent about the page as the page itself was.
    response.writeHead(headers.referer ? 403 : 200, { "content-type": "image/svg+xml" });
    response.end('<svg xmlns="http://www.w3.org/2000/svg"></svg>');
  },
  "/private": ({ headers }, response) => response.writeHead(headers.cookie === "id=7" ? 200 : 403).end("secret"),
});
let engine: TestEngine;
let app: TestApp;
let tab: TestTab;

before(async () => {
  // Refusals are wanted here.
  setLineSink(() => {});
  engine = await TestEngine.start();
  app = engine.openApp();
  // Takes the name "my text.txt", so that the download of that name has to become "my text
  // (1).txt".
  await writeFile(path.join(engine.downloads, "my text.txt"), "older");
});

// The tab has to be shown, since a download is announced only when its tab is. `breakOff` isn't
// set back here; the tests that use "/half" do that themselves.
beforeEach(async () => {
  sent = content.length;
  ranges.length = 0;
  tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(`${site.origin}/`);
});

after(async () => {
  await app.close();
  await engine.stop();
  site.close();
});

/** Waits for a finished download and takes it away. */
async function finished(name: string): Promise<string> {
  // Taking the file away frees its name for the next test that downloads the same file. The
  // content mustn't be empty, or the wait has no end.
  const file = path.join(engine.downloads, name);
  // An empty one keeps the name for it.
  let text = "";
  // While there is no such file, the failed read turns into a pause of 20 ms that yields the empty
  // text, and the loop goes on.
  while (!text) text = await readFile(file, "utf8").catch(() => sleep(20, ""));
  // The mask covers the execute bits of owner, group and others.
  assert.equal((await stat(file)).mode & 0o111, 0, "nothing can be run");
  await rm(file);
  return text;
}

/** Waits until so many downloads have on the disk what the server has sent of them. */
async function arrived(count: number): Promise<void> {
  // Counts a download when a file of it is exactly `sent` bytes long, so `sent` mustn't change
  // before this has returned.
  const folder = path.join(engine.downloads, ".arriving");
  // The set is built anew in each round and holds names without their endings: "x.part" and
  // "x.crdownload" count as one download.
  for (let found = new Set<string>(); found.size < count; await sleep(20)) {
    found = new Set();
    for (const name of await readdir(folder)) {
      // A file may be renamed or removed between the listing and this call; it then counts as
      // empty.
      const size = await stat(path.join(folder, name)).then(
        (file) => file.size,
        () => 0,
      );
      if (size === sent) found.add(path.parse(name).name);
    }
  }
}

/** Waits for the page's menu, and answers the number of its question. */
async function menuOpened(): Promise<number> {
  // Finds the first question among all messages since `app.frames.sent` was last emptied. The
  // caller empties it before the tap, or an answered menu would be found again.
  for (;;) {
    // Pictures travel among the same messages and are sorted out before the rest is decoded.
    const news = app.frames.sent.filter((message) => !readPicture(message)).map(decodeViewMessage<ViewNews>);
    const menu = news.find((one) => one.type === "ask");
    if (menu) return menu.request;
    await sleep(20);
  }
}

/**
 * `type` and `length` are what the app is told, `name` is the file's final name. "1;" repeated
 * 250,000 times makes the 500,000 bytes of the long address.
 */
const cases: [what: string, script: string, type: string, length: number, name: string, content: string][] = [
  ["a file", "plain.click()", "application/x-notes", 10, "nötes.bin", "0123456789"],
  ["a file for a new window", "onclick = () => apart.click()", "application/x-notes", 10, "nötes.bin", "0123456789"],
  ["what a page wants kept", "named.click()", "text/plain; charset=utf-8", 4, "my text (1).txt", "text"],
  ["the answer to a form", "document.forms[0].submit()", "text/plain", 4, "sent.txt", "POST"],
  [
    "what a page has made",
    "save(URL.createObjectURL(new Blob(['blob'])), 'made.txt')",
    "text/plain; charset=utf-8",
    4,
    "made.txt",
    "blob",
  ],
  [
    "a long file in its address",
    "save('data:text/csv,' + '1;'.repeat(250_000), 'list.csv')",
    "text/csv",
    500_000,
    "list.csv",
    "1;".repeat(250_000),
  ],
];
for (const [what, script, type, length, name, content] of cases) {
  test(`${what} is announced and kept when the app agrees`, async () => {
    await tab.run(`${script}; 0`);
    // The second row has only set a handler, which needs this tap; the other scripts have begun
    // their download already.
    app.tap(200, 400);
    const [id, request] = await app.next("onDownloadRequested");
    assert.equal(id, tab.id);
    // The app hears the name that was suggested. The number is added only when the finished file
    // meets an older one.
    assert.deepEqual(
      [request.fileName, request.mimeType, request.contentLength],
      [name.replace(" (1)", ""), type, length],
    );
    assert.match(request.userAgent, /Mobile/);
    assert.equal(hostOrSelf(request.url), "127.0.0.1");
    assert.equal(await app.api.startDownload(request, false), true);
    assert.equal(await finished(name), content);
  });
}

test("all files that one touch asks for are announced, one after the other, when the tab is shown", async () => {
  await tab.run("onclick = () => { for (const name of ['1', '2', '3']) save('data:,' + name, name + '.txt') }; 0");
  app.tap(200, 400);
  // Without a shown tab the announcement has to wait. The round trip through the page on the next
  // line gives a premature one time to turn up.
  await app.api.showTab(null);
  await tab.run("0");
  assert.deepEqual(app.seen("onDownloadRequested"), []);
  await app.api.showTab(tab.id);
  // On a busy machine Chromium may begin with any of them.
  const files = new Set(["1.txt", "2.txt", "3.txt"]);
  while (files.size > 0) {
    const [, request] = await app.next("onDownloadRequested");
    // The next question waits for the answer to this one, so nothing more may be announced before
    // `startDownload`.
    assert.deepEqual(app.seen("onDownloadRequested"), []);
    assert.ok(files.delete(request.fileName));
    await app.api.startDownload(request, false);
    // Each content is the name without its ending, "1" for "1.txt", so files that were mixed up
    // would be noticed.
    assert.equal(`${await finished(request.fileName)}.txt`, request.fileName);
  }
});

/**
 * No page has announced this one, so `startDownload` makes a new request for it. Its name points
 * out of the folder, and the finished file is expected as "_notes.bin" inside it.
 */
const notes = new DownloadRequest({
  url: `${site.origin}/file?notes`,
  userAgent: "",
  contentDisposition: "",
  mimeType: "",
  contentLength: -1,
  fileName: "../notes.bin",
});

test("a download waits for a network that costs nothing, with what came before the app was asked", async () => {
  sent = 4;
  await tab.run("plain.search = 1; plain.click()");
  const [, request] = await app.next("onDownloadRequested");
  // The four bytes must lie on the disk before the network changes, or the later range wouldn't
  // begin at 4.
  await arrived(1);
  engine.engine.network.pretend({ online: true, metered: true });
  assert.equal(await app.api.startDownload(request, true), true);
  // This doesn't wake the first response, which has written its four bytes. The rest can come only
  // through another request, and there must be none while the network is metered.
  sent = content.length;
  assert.deepEqual(ranges, [undefined]);
  engine.engine.network.pretend({ online: true, metered: false });
  assert.equal(await finished("nötes.bin"), "0123456789");
  // Four bytes from before the question and six from the second request make the whole, so nothing
  // was loaded twice.
  assert.deepEqual(ranges, [undefined, "bytes=4-"]);
  // The engine is shared, so a pretended network mustn't outlast its test.
  engine.engine.network.pretend(null);
});

test("the app's own downloads also take over what still waits for its network", async () => {
  engine.engine.network.pretend({ online: true, metered: true });
  // True although nothing has been loaded yet: the download is accepted and waits.
  assert.equal(await app.api.startDownload(notes, true), true);
  const waiting = await app.begun.list();
  assert.deepEqual(
    waiting.map(({ url }) => url),
    [notes.url],
  );
  // Left in the list, it would turn up in later tests that look at the same folder.
  await app.begun.drop(waiting[0]!.id);
  engine.engine.network.pretend(null);
});

test("a download whose connection has died with its network goes on in the next one", async () => {
  sent = 4;
  await tab.run("plain.search = 6; plain.click()");
  const [, request] = await app.next("onDownloadRequested");
  await app.api.startDownload(request, false);
  await arrived(1);
  // The first response stands still with four bytes sent. Only the news from the network on the
  // next line can make the engine ask again.
  sent = content.length;
  engine.engine.network.pretend(null);
  assert.equal(await finished("nötes.bin"), "0123456789");
  assert.deepEqual(ranges, [undefined, "bytes=4-"]);
});

test("what a page or the app has begun to download goes on after a restart", async () => {
  sent = 4;
  await tab.run("plain.search = 2; plain.click()");
  const [, request] = await app.next("onDownloadRequested");
  await app.api.startDownload(request, false);
  assert.equal(await app.api.startDownload(notes, false), true);
  // The app closes before both parts have arrived, since what has begun goes on without it.
  await app.close();
  await arrived(2);
  assert.ok(!(await readdir(engine.downloads)).includes("_notes.bin"), "nothing looks finished before it is");
  sent = content.length;
  await engine.restart();
  app = engine.openApp();
  assert.equal(await finished("_notes.bin"), "0123456789");
  assert.equal(await finished("nötes.bin"), "0123456789");
  // The first two entries belong to the requests before the restart. Both downloads go on at byte
  // 4, so it doesn't matter which of them is first.
  assert.deepEqual(ranges.slice(2), ["bytes=4-", "bytes=4-"]);
});

test("the app's own downloads have the cookies of the page in front, and a refusal is told", async () => {
  const secret = new DownloadRequest({ ...notes, url: `${site.origin}/private`, fileName: "secret.txt" });
  // Without the cookie the server answers 403, which the app learns as false.
  assert.equal(await app.api.startDownload(secret, false), false);
  await tab.run("document.cookie = 'id=7'");
  assert.equal(await app.api.startDownload(secret, false), true);
  assert.equal(await finished("secret.txt"), "secret");
  const incognito = await app.openTab(null, true);
  await app.api.showTab(incognito.id);
  await incognito.load(`${site.origin}/`);
  // The normal tabs still have the cookie, but the incognito tab in front has a storage of its
  // own, so the same request is refused.
  assert.equal(await app.api.startDownload(secret, false), false);
});

test("a person keeps pictures and what links lead to", async () => {
  // The link covers the whole view and holds the picture, so one right click offers both. They lie
  // in a shadow root, where a search through the document alone wouldn't find them, and the
  // address of the picture is over 200,000 characters long.
  await tab.run(`document.body.attachShadow({ mode: "open" }).innerHTML = '<a href="/file?4" style="position: fixed; inset: 0">' +
    '<img width=300 height=300 src="data:image/svg+xml,<svg xmlns=%22http://www.w3.org/2000/svg%22>' +
    '-'.repeat(200_000) + '</svg>"></a>'; 0`);
  // Shows the same picture from a blob whose address is then revoked. It stays on the screen, but
  // the address yields nothing more once the loop has seen `fetch` fail. What is saved has to come
  // from what is shown, which is why a PNG is expected, with "IEND" as its last chunk.
  const takeBack = `new Promise((resolve) => {
    const picture = document.body.shadowRoot.querySelector("img");
    picture.onload = async () => {
      URL.revokeObjectURL(picture.src);
      // Chromium takes a moment for that.
      while (await fetch(picture.src).then(() => true, () => false));
      resolve("gone");
    };
    picture.src = URL.createObjectURL(new Blob([decodeURI(picture.src.split(",")[1])], { type: "image/svg+xml" }));
  })`;
  const showSilent = `new Promise((resolve) => {
    const picture = document.body.shadowRoot.querySelector("img");
    picture.onload = () => resolve("shown");
    Object.assign(picture, { referrerPolicy: "no-referrer", src: "/silent" });
  })`;
  // The rows build on each other: the third turns the first picture into a blob, the fourth
  // replaces that. `end` is a piece of text near the end of the file, which a cut file would lack.
  for (const [before, action, type, name, end] of [
    ["", "savePicture", "image/svg+xml", /^download.svg$/, "-</svg>"],
    ["", "saveLink", "application/x-notes", /^nötes.bin$/, "789"],
    [takeBack, "savePicture", "image/png", /.png$/, "IEND"],
    [showSilent, "savePicture", "image/svg+xml", /^silent.svg$/, "</svg>"],
  ] as const) {
    if (before) await tab.outcome(before);
    // Otherwise `menuOpened` would find the question of the row before.
    app.frames.sent.length = 0;
    app.tap(100, 100, "right");
    const request = await menuOpened();
    app.frames.send(encodeViewMessage({ type: "answer", request, answer: { kind: "menu", action } }));
    const [, download] = await app.next("onDownloadRequested");
    assert.equal(download.mimeType, type);
    assert.match(download.fileName, name);
    await app.api.startDownload(download, false);
    assert.ok((await finished(download.fileName)).includes(end));
  }
});

test("a download that isn't wanted leaves nothing behind, before its start and after", async () => {
  sent = 4;
  // The first download is cancelled while it waits for an answer, the second after it has begun.
  // With `sent` at 4 neither can finish on its own.
  await tab.run("plain.search = 3; plain.click()");
  const [, request] = await app.next("onDownloadRequested");
  await app.api.cancelDownload(request);
  await app.api.startDownload(notes, false);
  await app.api.cancelDownload(notes);
  // Listed without waiting, so `cancelDownload` must have removed the files by the time it
  // returns.
  assert.deepEqual(await readdir(path.join(engine.downloads, ".arriving")), []);
});

test("a full disk keeps no file back that is whole, and nothing of others stays", async () => {
  const arriving = path.join(engine.downloads, ".arriving");
  for (const isWhole of [true, false]) {
    sent = isWhole ? content.length : 4;
    await tab.run(`plain.search = 'full${sent}'; plain.click()`);
    const [, request] = await app.next("onDownloadRequested");
    await arrived(1);
    // What says how to go on with it can't be written.
    const inTheWay = `${path.parse((await readdir(arriving))[0]!).name}.json.tmp`;
    // A folder with the name of the temporary file makes writing the record fail, just for this
    // download. Its name comes from the first file listed, so nothing else may be arriving.
    await mkdir(path.join(arriving, inTheWay));
    const starting = app.api.startDownload(request, false);
    // A whole file needs no record to go on with and has to appear all the same. Of a part nothing
    // may stay, and the caller has to hear of the failure.
    if (isWhole) assert.equal(await finished("nötes.bin"), "0123456789");
    else await assert.rejects(starting);
    assert.deepEqual(await readdir(arriving), [inTheWay]);
    await rm(path.join(arriving, inTheWay), { recursive: true });
  }
});

test("the app's own downloads take over what was begun, without a second request", async () => {
  await tab.run("document.forms[0].submit(); 0");
  const [, request] = await app.next("onDownloadRequested");
  // `keep` gets plain fields here and makes a `DownloadRequest` of them again before it looks for
  // the announced one.
  const { id, canWait } = (await app.begun.keep({ ...request } as DownloadRequest))!;
  assert.equal(canWait, false, "another request gives something else");
  while ((await app.begun.follow(id))?.end !== "whole");
  const file = path.join(engine.downloads, "sent.part");
  // A target outside the folder of downloads is refused, and the refusal must leave the download
  // as it is, since the next line still takes it.
  await assert.rejects(app.begun.take(id, path.join(engine.downloads, "../elsewhere")), { code: "denied" });
  assert.equal(await app.begun.take(id, file), true);
  assert.equal(await finished("sent.part"), "POST");
  // Taking hands the file over for good: afterwards the id is unknown, and a second take yields
  // false.
  assert.deepEqual([await app.begun.follow(id), await app.begun.take(id, file)], [null, false]);
});

/**
 * Ends the connection of "/half" when the host has set apart what has come. Had it broken a moment earlier, Chromium would
 * have joined whatever comes next.
 */
async function breakWhenApart(): Promise<void> {
  const folder = path.join(engine.downloads, ".arriving");
  const sizeOf = async (ending: string) => {
    const name = (await readdir(folder)).find((file) => file.endsWith(ending)) ?? "missing";
    return (await stat(path.join(folder, name)).catch(() => null))?.size;
  };
  // Set apart means that the ".part" has the four bytes and the ".crdownload" is empty. A missing
  // file has the size undefined, which is neither 4 nor 0, so the loop waits for both files.
  while ((await sizeOf(".part")) !== 4 || (await sizeOf(".crdownload")) !== 0) await sleep(20);
  breakOff!();
}

/**
 * The range fits the missing bytes, but the tag "2" belongs to another version than the first four
 * bytes with the tag "1". Joined, they would make a file that never existed.
 */
const restOfOther: Answer = (response) =>
  response.writeHead(206, { "content-range": "bytes 4-9/10", "content-length": 6, etag: '"2"' }).end("efghij");
const signInPage: Answer = (response) => response.writeHead(200, { "content-type": "text/html" }).end("Sign in");
const busy: Answer = (response) => response.writeHead(503).end();
for (const [what, answer] of Object.entries({ restOfOther, signInPage, busy })) {
  test(`a part stays as it came when its connection breaks and Chromium asks again: ${what}`, async () => {
    // Must come before the navigation, or the first request would already get the second answer.
    breakOff = null;
    secondAnswer = answer;
    await tab.run("location = '/half'; 0");
    const [, request] = await app.next("onDownloadRequested");
    const { id } = (await app.begun.keep({ ...request } as DownloadRequest))!;
    while ((await app.begun.follow(id))!.received < 4) await sleep(20);
    await breakWhenApart();
    let progress = await app.begun.follow(id);
    // `end` is null as long as the download is still running.
    while (progress?.end === null) progress = await app.begun.follow(id);
    // Four of ten bytes under the first tag: nothing of the second answer was added, and it hasn't
    // replaced the size or the version either.
    assert.deepEqual(progress, { received: 4, total: 10, end: "part", validator: '"1"' });
    await app.begun.take(id, path.join(engine.downloads, "half"));
    assert.equal(await finished("half"), "0123");
    assert.deepEqual(await readdir(path.join(engine.downloads, ".arriving")), []);
  });
}

/**
 * Seven bytes where the range names six. No length is announced, so the surplus shows only when
 * the bytes themselves are counted.
 */
const tooLong: Answer = (response) =>
  response.writeHead(206, { "content-range": "bytes 4-9/10", etag: '"1"' }).end("4567890");
for (const [what, answer] of Object.entries({ restOfOther, tooLong })) {
  test(`the engine begins anew when the rest doesn't fit: ${what}`, async () => {
    breakOff = null;
    const answers: Answer[] = [answer, (response) => response.writeHead(200, { etag: '"2"' }).end("abcdefghij")];
    // The answer depends on the range and not on the number of requests: whoever asks for a rest
    // gets the misfit, whoever asks for the whole gets the new version.
    secondAnswer = (response) => (response.req.headers.range ? answers[0] : answers[1])!(response);
    await tab.run("location = '/half'; 0");
    const [, request] = await app.next("onDownloadRequested");
    await app.api.startDownload(request, false);
    await breakWhenApart();
    assert.equal(await finished(request.fileName), "abcdefghij");
  });
}

/**
 * Browsers withhold cookies with `SameSite=Strict` when another site's page leads to an address,
 * but send them when the person enters it. Lax ones go along in both cases, as these are
 * navigations of the whole tab.
 */
const beginnings: [who: string, begin: (url: string) => Promise<unknown>, hasStrict: boolean][] = [
  ["another site's page", (url) => tab.run(`location = "${url}"; 0`), false],
  ["the person, over another site's page,", (url) => tab.api.loadUrl(url), true],
];
for (const [who, begin, hasStrict] of beginnings) {
  test(`the rest of what ${who} has begun is asked for with the same cookies`, async () => {
    breakOff = null;
    let cookies: string | undefined;
    secondAnswer = (response) => {
      // A later request overwrites this, so the cookies checked are those of the last one.
      cookies = response.req.headers.cookie;
      response.writeHead(206, { "content-range": "bytes 4-9/10", etag: '"1"' }).end("456789");
    };
    // The cookies are set while the tab is still on the site they belong to; the next line takes
    // it to the other origin.
    await tab.run("document.cookie = 'lax=1; SameSite=Lax'; document.cookie = 'strict=1; SameSite=Strict'");
    await tab.load(`${site.otherOrigin}/`);
    await begin(`${site.origin}/half`);
    const [, request] = await app.next("onDownloadRequested");
    await app.api.startDownload(request, false);
    await breakWhenApart();
    assert.equal(await finished(request.fileName), "0123456789");
    assert.match(cookies!, /lax=1/);
    assert.equal(/strict=1/.test(cookies!), hasStrict);
  });
}

test("what was begun, for the app or by the engine alone, waits over a restart until the app takes it", async () => {
  sent = 4;
  await tab.run("plain.search = 5; plain.click()");
  const [, request] = await app.next("onDownloadRequested");
  await app.begun.keep({ ...request } as DownloadRequest);
  await app.api.startDownload(notes, false);
  await arrived(2);
  await app.close();
  await engine.restart();
  app = engine.openApp();
  const begun = await app.begun.list();
  // The list tells the names as they were asked for. "../notes.bin" is still unchanged here, so it
  // can't serve as a path.
  assert.deepEqual(begun.map(({ fileName }) => fileName).sort(), ["../notes.bin", "nötes.bin"]);
  for (const { id, canWait } of begun) {
    assert.deepEqual(await app.begun.follow(id), { received: 4, total: null, end: "part", validator: '"1"' });
    assert.equal(canWait, true);
    // The id serves as the file name, which keeps the two apart and inside the folder.
    await app.begun.take(id, path.join(engine.downloads, id));
    assert.equal(await finished(id), "0123");
  }
  assert.deepEqual(await readdir(path.join(engine.downloads, ".arriving")), []);
});
