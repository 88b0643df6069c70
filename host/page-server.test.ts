/*
 * Drives a real page server over local sockets and requests, with a test client in the place of
 * the browser. One server and one temporary folder are shared by the tests: calls go in through
 * the page's `platform`, and some results are checked on the host's side, through `session` or
 * straight on the disk. The host holds one page at a time, so opening another page ends the one
 * before. Tests that call through the shared `platform` must therefore stand before those that
 * open pages of their own. Some tests replace the global `fetch` for a while and have to put it
 * back.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { after, before, test } from "node:test";
import { WebSocket as NodeWebSocket } from "undici";
import type { SettingsCalls, WatchCalls, WatchListener } from "../src/data/database-calls.ts";
import { dataWorkers } from "../src/data/workers.node.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import type { Platform } from "../src/platform/platform.ts";
import { remoteService, serveService } from "../src/platform/remote-service.ts";
import { setErrorSink } from "../src/toolkit/error-reporter.ts";
import { FilmPlayers } from "./media/film-players.node.ts";
import { PageServer } from "./page-server.node.ts";
import type { PageSession } from "./page-session.node.ts";
import { type PageConnection, PageSessions } from "./page-sessions.node.ts";
import { PlatformServices } from "./platform-services.node.ts";
import { openTestPage } from "./test-page.node.ts";

let folder: string;
let server: PageServer;
/**
 * The host's side of the page that was attached last; `keepSession` sets it anew for each page.
 */
let session: PageConnection;
/**
 * The page's side of the connection that `before` opens. Its calls end once a later test opens
 * another page.
 */
let platform: Platform;

before(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "page-server-"));
  const directories = { support: folder, documents: path.join(folder, "documents"), temporary: folder };
  const services = new PlatformServices({
    files: new NodeFiles({ roots: [folder] }),
    secureStore: { read: async () => null, write: async () => {}, remove: async () => {} },
    workers: dataWorkers,
  });
  // A host part that just keeps the connection. The cast holds because `PageSessions` passes its
  // own `PageConnection` to `attach`, and it does so before it tells the page "ready".
  const keepSession = {
    attach(opened: PageSession) {
      session = opened as PageConnection;
    },
  };
  const sessions = new PageSessions([services, keepSession], directories);
  // Port 0 lets the system choose a free one. It isn't null, so `start` neither tries the usual
  // port nor falls back.
  server = await PageServer.start({ port: 0, sessions, pictureFolders: [folder], films: new FilmPlayers([folder]) });
  // The parentheses are needed: a statement that begins with a brace would be read as a block, not
  // as an assignment to the outer `platform`.
  ({ platform } = await openTestPage(server.address));
});

after(async () => {
  server.stop();
  await rm(folder, { recursive: true, force: true });
});

test("large messages go both ways, and calls of the host keep their order", async () => {
  const file = path.join(folder, "large");
  // The pattern repeats every 251 bytes, which divides no power of two, so swapped or shifted
  // blocks show. Byte 65,536, for example, is 25, where a repeated first block would have 0.
  const content = new Uint8Array(3_000_000).map((_, at) => at % 251);
  await platform.files.writeAtomic(file, content);
  assert.deepEqual(await platform.files.read(file), content);

  const heard: number[] = [];
  platform.messenger.setHandler("events", (message) => {
    heard.push(message!.length);
    return null;
  });
  // Sent without waiting in between. The host puts short frames on the socket, but for long ones
  // it sends a notice and the page fetches them, so a short one could overtake a long one if the
  // page didn't keep the order.
  await Promise.all([1, 500_000, 2, 200_000, 3].map((size) => session.messenger.send("events", new Uint8Array(size))));
  assert.deepEqual(heard, [1, 500_000, 2, 200_000, 3]);

  // As large as a long text that is pasted into a web page.
  const received = new Promise<number>((resolve) => session.frames.listen((message) => resolve(message.length)));
  // The listener above must be there first, because a socket doesn't keep messages for listeners
  // that come later.
  platform.frames.send(new Uint8Array(5_000_000));
  // If the message made the socket close, `closed` would win with undefined and the test would
  // fail instead of waiting forever.
  assert.equal(await Promise.race([received, session.closed]), 5_000_000);
});

test("a large message comes even if the browser cuts its request short at the last moment", async () => {
  const file = path.join(folder, "cut");
  await platform.files.writeAtomic(file, new Uint8Array(200_000));
  const { fetch } = globalThis;
  // Fails once: the first call puts the real `fetch` back, so a second attempt gets through. It is
  // set after the write, so that it meets the read's answer.
  globalThis.fetch = async (...request) => {
    globalThis.fetch = fetch;
    // Takes the whole body before it fails. The host must still have the message then; it drops it
    // at the page's "fetched" notice, not when the request was answered.
    await (await fetch(...request)).arrayBuffer();
    throw new TypeError("the network has changed");
  };
  assert.equal((await platform.files.read(file)).length, 200_000);
});

test("of several writes to one file the last one stays, however long the others are", async () => {
  const file = path.join(folder, "notes");
  // Both writes start at once. The short one could arrive long before the 3,000,000 characters,
  // and would then be overwritten by them if the host ran calls as they came.
  const changes = [platform.files.writeAtomic(file, "x".repeat(3_000_000)), platform.files.writeAtomic(file, "new")];
  // The append is called third, so it must find "new" and make "newest" of it. Run before the
  // second write, it would be lost and leave "new".
  await Promise.all([...changes, platform.files.append(file, "est")]);
  assert.equal(await platform.files.readText(file), "newest");
});

test("files outside the app's folders are denied", async () => {
  // A foreign absolute path, one that climbs out with "..", a neighbour whose name merely begins
  // like the folder's, which a plain prefix check would let through, and a path without a root.
  for (const file of ["/etc/passwd", `${folder}/../x`, `${folder}x/y`, "relative"]) {
    await assert.rejects(platform.files.read(file), { code: "denied" });
    // The source lies inside the folder, so the denial can only be due to the target.
    await assert.rejects(platform.files.rename(path.join(folder, "large"), file), { code: "denied" });
  }
});

test("web answers stream as fast as they are read, and end when they are aborted", async () => {
  // Bytes handed to the response so far, including those that still wait in its buffer.
  let sent = 0;
  let closed!: Promise<unknown>;
  const web = createServer((request, response) => {
    // Never answered, so that the request can be aborted while it waits for its headers.
    if (request.url === "/late") return;
    closed = once(response, "close");
    // An unusual status and reason, and a header given twice, show whether the answer passes
    // through unchanged, without the two cookies being joined.
    response.writeHead(203, "Just so", [
      ["Set-Cookie", "a=1"],
      ["Set-Cookie", "b=2"],
    ]);
    void sendForever(response);
  });
  async function sendForever(response: ServerResponse) {
    const piece = Buffer.alloc(1 << 16);
    while (!response.destroyed) {
      sent += piece.length;
      // `write` returns false when the buffer is full. After a close no "drain" would come, so the
      // wait ends with `closed` too, and the loop then sees the destroyed response.
      if (!response.write(piece)) await Promise.race([once(response, "drain"), closed]);
    }
  }
  web.listen(0, "127.0.0.1");
  await once(web, "listening");
  const address = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  try {
    const response = await platform.http.send({ method: "GET", url: `${address}/endless` });
    assert.deepEqual([response.status, response.reason], [203, "Just so"]);
    assert.deepEqual(
      response.headers.filter(([name]) => name === "Set-Cookie").map(([, value]) => value),
      ["a=1", "b=2"],
    );
    // The loop has no body: its step reads a piece and counts it. The answer is endless, so `read`
    // has no end to report here.
    for (let received = 0; received < 2_000_000; received += (await response.read())!.length);
    const atRest = await stillness(() => sent);
    assert.ok(atRest < 100_000_000, `${atRest} bytes were fetched ahead`);
    response.close();
    // The page's `close` must reach the web server itself; otherwise the server would go on
    // sending to nobody.
    await closed;
    await assert.rejects(response.read(), { code: "aborted" });

    const abort = new AbortController();
    const late = platform.http.send({ method: "GET", url: `${address}/late` }, abort.signal);
    // Aborts only once the request has arrived, so that a running request is tested and not one
    // that never left.
    await once(web, "request");
    abort.abort();
    await assert.rejects(late, { code: "aborted" });
  } finally {
    // `close` alone would wait for connections that are still busy, such as one left over when an
    // assertion failed.
    web.closeAllConnections();
    web.close();
  }
});

/** The value once it no longer changes. */
async function stillness(read: () => number): Promise<number> {
  for (let last = -1; ; last = read()) {
    if (last === read()) return last;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

test("workers answer and call the page, and their end fails the calls that wait", async () => {
  const options = { path: path.join(folder, "test.sqlite"), temporaryDirectory: folder };
  const worker = await platform.workers.start("database", options);
  const delivered: unknown[] = [];
  // Served before the watch begins, because the worker calls back through the same messenger with
  // the first result.
  serveService<WatchListener>(worker.messenger, "watches", {
    // `push` returns the new length, which is at least 1, so the answer is always true.
    deliver: async (id, result) => delivered.push([id, result.length > 0]) > 0,
    fail: async () => false,
  });
  await remoteService<WatchCalls>(worker.messenger, "live").watch(7n, "speedDial", []);
  assert.deepEqual(delivered, [[7n, true]]);

  const settings = remoteService<SettingsCalls>(worker.messenger, "settings");
  await settings.set("a", "b");
  assert.equal(await settings.get("a"), "b");
  await worker.stop();
  // Null stands for an end without an error; the broken worker below gives a text instead.
  assert.equal(await worker.ended, null);
  await assert.rejects(settings.get("a"), { code: "closed" });

  // The failure below is expected, so reports go nowhere until the former sink is put back.
  const errorSink = setErrorSink(() => {});
  // `/dev/null` is no folder, so no database can be opened beneath it. `start` still resolves; the
  // failure shows in the first call and in `ended`.
  const broken = await platform.workers.start("database", { ...options, path: "/dev/null/x" });
  await assert.rejects(remoteService<SettingsCalls>(broken.messenger, "settings").get("a"), { code: "closed" });
  assert.match((await broken.ended)!, /\/dev\/null/);
  setErrorSink(errorSink);
});

test("only the app's own page gets anything, and foreign bytes only as pictures", async () => {
  const { origin, host, pathname } = new URL(server.address);
  const picture = path.join(folder, "picture.html");
  const page = path.join(folder, "page.png");
  // In latin1 `\x89` becomes the single byte that a PNG begins with; UTF-8 would make two bytes of
  // it. The name says HTML and the content says picture, while the next file has it the other way
  // round.
  await writeFile(picture, Buffer.from("\x89PNG\r\n\x1a\n and more", "latin1"));
  await writeFile(page, "<html><script>alert(1)</script>");
  // Opening a named pipe for reading blocks until somebody writes to it, so a server that simply
  // opened it would hang.
  execFileSync("mkfifo", [path.join(folder, "pipe")]);
  await writeFile(path.join(folder, "icon"), '<?xml version="1.0"?><svg xmlns="http://www.w3.org/2000/svg"/>');
  // What a browser sends when the app's own page loads a picture. The refused cases change one of
  // these headers, or the address.
  const own = { Host: host, "Sec-Fetch-Site": "same-origin", "Sec-Fetch-Dest": "image", "Sec-Fetch-Mode": "no-cors" };
  const pictureAddress = (file: string) => platform.pictureAddress(file, 1).slice(origin.length);

  // A string is the content type expected with status 200, a number the status itself. The wrong
  // secret has 32 characters because 24 random bytes make 32 in base64url: it passes the check of
  // the length and fails in the comparison.
  const cases: [what: string, path: string, headers: Record<string, string>, expected: string | number][] = [
    ["its picture, whatever its name", pictureAddress(picture), own, "image/png"],
    ["an SVG icon", pictureAddress(path.join(folder, "icon")), own, "image/svg+xml"],
    ["no page that calls itself a picture", pictureAddress(page), own, 404],
    ["no named pipe, which may never answer", pictureAddress(path.join(folder, "pipe")), own, 404],
    ["no picture from elsewhere", pictureAddress("/usr/share/pixmaps/debian-logo.png"), own, 404],
    ["no picture as a page", pictureAddress(picture), { ...own, "Sec-Fetch-Dest": "document" }, 404],
    ["nothing for another site", pictureAddress(picture), { ...own, "Sec-Fetch-Site": "cross-site" }, 404],
    [
      "nothing for another port of this machine",
      pictureAddress(picture),
      { ...own, "Sec-Fetch-Site": "same-site" },
      404,
    ],
    ["nothing under another name", pictureAddress(picture), { ...own, Host: `evil.test:${new URL(origin).port}` }, 404],
    ["nothing without the secret", `/picture?path=${picture}`, own, 404],
    ["nothing with a wrong secret", pictureAddress(picture).replace(pathname, `/${"A".repeat(32)}/`), own, 404],
    ["nothing outside the built page", `${pathname}../package.json`, own, 404],
    ["nothing outside it by another spelling", `${pathname}..%2fpackage.json`, own, 404],
  ];
  for (const [what, target, headers, expected] of cases) {
    const answer = await new NodeHttpClient().send({
      method: "GET",
      url: origin + target,
      headers: Object.entries(headers),
    });
    const type = answer.headers.find(([name]) => name.toLowerCase() === "content-type")?.[1];
    assert.equal(answer.status === 200 ? type : answer.status, expected, what);
    answer.close();
  }
});

test("sockets open only for the app's own page", async () => {
  const address = server.address.replace("http:", "ws:");
  // Each case breaks one condition of `#upgrade`: the origin must equal the `Host` header's
  // address, the secret must fit, and a session or film must be known.
  const cases: [what: string, url: string, headers: Record<string, string>][] = [
    ["another site", `${address}calls`, { origin: "http://evil.test" }],
    ["another port of this machine", `${address}calls`, { origin: "http://127.0.0.1:1" }],
    ["no origin", `${address}calls`, {}],
    ["a wrong secret", `${new URL("/wrong/calls", address)}`, { origin: new URL(server.address).origin }],
    ["an unknown session", `${address}frames/x`, { origin: new URL(server.address).origin }],
    ["an unknown film", `${address}film/x`, { origin: new URL(server.address).origin }],
  ];
  for (const [what, url, headers] of cases) {
    // This `WebSocket` takes headers as an option, which the standard constructor doesn't, so the
    // test can choose the origin.
    const socket = new NodeWebSocket(url, { headers });
    const opened = await new Promise((resolve) => {
      socket.addEventListener("open", () => resolve(true));
      socket.addEventListener("error", () => resolve(false));
    });
    assert.equal(opened, false, what);
  }
});

test("a closed page's writes are finished before the next page begins", async () => {
  const file = path.join(folder, "last");
  const { connection, platform: last } = await openTestPage(server.address);
  let written = Promise.resolve();
  // Runs when the host tells this page to end, so the write begins only while the next page is
  // already waiting.
  connection.onEnding(() => {
    written = last.files.writeAtomic(file, "the newest");
    written.catch(() => {});
  });
  // The host tells the new page "ready" after `end("replaced")` of the old one, which waits for
  // the old page's finishers up to a limit.
  const next = await openTestPage(server.address);
  assert.equal(await next.platform.files.readText(file), "the newest");
  assert.equal(await connection.ended, "replaced");
  // Read straight from the disk: "the newest" has 10 characters.
  assert.equal((await readFile(file, "utf8")).length, 10);
});

test("what a page has written at last is there in its order, however long the pieces are", async () => {
  const file = path.join(folder, "log");
  const { connection, platform: last } = await openTestPage(server.address);
  connection.onEnding(() => {
    // The page ends before it has an answer to any of these calls.
    for (const text of ["a", "b".repeat(3_000_000), "c", "d".repeat(40_000), "e".repeat(200_000), "f"]) {
      // Short pieces travel on the socket and long ones as requests, so the host has to wait for
      // announced requests after the socket has closed.
      last.files.append(file, text).catch(() => {});
    }
  });
  await openTestPage(server.address);
  await connection.ended;
  // Shrinks each run of one letter to a single letter, "bbb" to "b", so the result shows the order
  // of the six pieces.
  assert.equal((await readFile(file, "utf8")).replace(/(.)\1+/g, "$1"), "abcdef");
});

test("a large call that never comes holds up nothing for long", async () => {
  const file = path.join(folder, "cut off");
  const { files } = (await openTestPage(server.address)).platform;
  const { fetch } = globalThis;
  // Stays broken until it is put back below, so repeated attempts fail as well.
  globalThis.fetch = async () => {
    throw new TypeError("the network has gone");
  };
  const lost = files.append(file, "x".repeat(100_000));
  // Sent right behind the lost call, which the host may already expect. It can run once the page
  // gives up the lost number, or the host stops waiting for it.
  const next = files.append(file, "next");
  await assert.rejects(lost, TypeError);
  globalThis.fetch = fetch;
  await next;
  assert.equal(await files.readText(file), "next");
});

test("a page that is killed while it writes leaves a whole file, and the next page can begin", async () => {
  const file = path.join(folder, "whole");
  // Runs in a process of its own, which can be killed without ending the tests. It needs absolute
  // addresses, as a script from the command line has no place of its own here. Each write fills
  // the file with one value, and its number is printed when it is done.
  const script = `
    const { openTestPage } = await import(${JSON.stringify(import.meta.resolve("./test-page.node.ts"))});
    const { platform } = await openTestPage(${JSON.stringify(server.address)});
    for (let n = 0; ; n++) {
      await platform.files.writeAtomic(${JSON.stringify(file)}, new Uint8Array(2_000_000).fill(n));
      console.log(n);
    }`;
  for (const writes of [1, 4]) {
    const page = spawn(process.execPath, ["--input-type=module", "-e", script], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    // One piece of output may hold several lines, so line ends are counted: "0\n1\n" splits into
    // three parts and counts as 2.
    for (let seen = 0; seen < writes; ) seen += String((await once(page.stdout, "data"))[0]).split("\n").length - 1;
    // `SIGKILL` can't be handled, so the page saves nothing and says no farewell. The script
    // writes on without a pause, so the kill may well hit a write halfway.
    page.kill("SIGKILL");
    const next = await openTestPage(server.address);
    const content = await next.platform.files.read(file);
    assert.equal(content.length, 2_000_000);
    // A file mixed from two writes would hold two values, such as 2 and 3; a whole one has the
    // same byte throughout.
    assert.ok(content.every((byte) => byte === content[0]));
  }
});
