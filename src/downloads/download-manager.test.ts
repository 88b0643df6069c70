/*
 * Runs the download manager against a real local HTTP server and real files in a test folder, and
 * checks states, requests and what lies on the disk. Each test opens its own server, queues the
 * answers it shall give, starts a manager, and waits for a task to reach a state. The server notes
 * the Range header of each request, so a test can tell a continued download from one begun anew. A
 * restart is played by a second manager on the same folder. A kill is played by file operations
 * that never settle.
 */
import assert from "node:assert/strict";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import type { BrowserCookies } from "../../host/engine/media/gateway-calls.ts";
import { MediaGateway } from "../../host/engine/media/media-gateway.node.ts";
import type { BegunDownloads, BegunProgress } from "../platform/engine/begun-downloads.ts";
import type { Files } from "../platform/files.ts";
import { NodeHttpClient } from "../platform/http.node.ts";
import { openTestPlatform, type TestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { type Clock, systemClock } from "../toolkit/clock.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { DownloadManager, type DownloadManagerOptions, type DownloadSpec } from "./download-manager.ts";
import type { DownloadTaskView } from "./download-task.ts";
import { downloadWorkers } from "./workers.node.ts";

// Failures are wanted here.
setLineSink(() => {});

/**
 * The result is ignored, so short answers may return whatever the last call of their chain
 * returns.
 */
type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

/**
 * Ten different bytes, each the digit of its own position, so a piece that is lost, doubled or
 * misplaced shows in a plain comparison of text.
 */
const content = Buffer.from("0123456789");

/** The file with its ranges, or only so much of it before the connection breaks. */
function sendFile(request: IncomingMessage, response: ServerResponse, { etag = '"1"', breakAt = content.length } = {}) {
  // The range counts only when If-Range names the current version. With "bytes=4-" and the right
  // tag the start is 4, which gives a 206 with six bytes and "bytes 4-9/10". Without the tag, or
  // with another one, the whole file comes with a 200.
  const start = request.headers["if-range"] === etag ? Number(/\d+/.exec(request.headers.range ?? "")?.[0] ?? 0) : 0;
  response.writeHead(start > 0 ? 206 : 200, {
    etag,
    "content-length": content.length - start,
    ...(start > 0 && { "content-range": `bytes ${start}-9/10` }),
  });
  // `breakAt` is a position in the file, not a number of bytes: a request from 2 with a break at 4
  // gets bytes 2 and 3. The length in the header still promises all the rest, so the client can
  // tell that something is lacking. The 20 ms give the written bytes time to arrive before the
  // connection is destroyed.
  if (breakAt === content.length) response.end(content.subarray(start));
  else response.write(content.subarray(start, breakAt), () => setTimeout(() => response.destroy(), 20));
}

/**
 * Holds what outlives a single manager: the folder, the server's answers and the state of the
 * network. Several managers started from one object therefore find each other's files, as runs of
 * the same app would.
 */
class TestDownloads {
  readonly platform: TestPlatform;
  readonly directory: string;
  /** What the server does with the next requests; the last one stays. */
  readonly answers: Answer[] = [sendFile];
  /**
   * The Range header of each request in the order of arrival, undefined where the whole file was
   * asked for. Its length is also the number of requests.
   */
  readonly asked: (string | undefined)[] = [];
  isMetered = false;
  isOnline = true;
  /**
   * Set once the server listens, so addresses must be built after `open` has settled.
   */
  origin = "";
  /** For addresses that have expired. */
  newUrl: string | null = null;
  readonly options: DownloadManagerOptions;

  constructor(t: TestContext) {
    this.platform = openTestPlatform(t, { workers: downloadWorkers });
    this.directory = path.join(this.platform.folder, "state");
    const http = new NodeHttpClient();
    const gateway = new MediaGateway(http, {
      // The name of the storage comes back as the cookie's value, so a test reads from the request
      // whose cookies were used: "work" arrives as `id=work`.
      cookies: async (storage) => (storage === "" ? [] : [{ ...cookie, value: storage }]),
      rangeAsked: async () => {},
    });
    // The gateway loads through the HTTP client, so it stops first and the client closes after it.
    t.after(() => gateway.stop().then(() => http.close()));
    this.options = {
      directory: this.directory,
      files: this.platform.files,
      workers: this.platform.workers,
      clock: soon,
      lifecycle: new AppLifecycle(),
      begun: { list: async () => [] } as Partial<BegunDownloads> as BegunDownloads,
      network: {
        openSource: ({ url, storage }) => gateway.open({ url, headers: {}, userAgent: "", storage }),
        closeSource: (address) => gateway.revoke(address),
        // This and the next two read the fields at the time of the call, so a test can change the
        // network while a manager runs.
        renewUrl: async () => this.newUrl,
        isMetered: async () => this.isMetered,
        isOnline: () => this.isOnline,
      },
    };
  }

  static async open(t: TestContext): Promise<TestDownloads> {
    const downloads = new TestDownloads(t);
    const server = createServer((request, response) => {
      downloads.asked.push(request.headers.range);
      const [answer] = downloads.answers;
      // An answer is used up by one request as long as another follows it. Tests put special
      // answers in front with `unshift`, and `sendFile` serves whatever comes after them.
      if (downloads.answers.length > 1) downloads.answers.shift();
      return answer!(request, response);
    });
    // Port 0 lets the system choose a free one, which is known only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    t.after(() => {
      // Some answers never end, and `close` alone would wait for their connections.
      server.closeAllConnections();
      server.close();
    });
    downloads.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    return downloads;
  }

  /** Starts the app's manager, on what an earlier one has left. */
  async start(t: TestContext, changes: Partial<DownloadManagerOptions> = {}): Promise<DownloadManager> {
    // `changes` replace single options, such as the folder or the files, for this manager only.
    const manager = new DownloadManager({ ...this.options, ...changes });
    // Registered before `restore`, so the manager is shut down even if that fails. A test may also
    // shut it down itself, since a second call returns at once.
    t.after(() => manager.shutdown());
    await manager.restore();
    return manager;
  }

  spec(changes: Partial<DownloadSpec> = {}): DownloadSpec {
    return { url: `${this.origin}/film`, fileName: "film.mp4", ...changes };
  }

  read(name: string): Promise<string | null> {
    return this.platform.files.readText(path.join(this.directory, name));
  }

  async records(): Promise<Record<string, unknown>[]> {
    return JSON.parse((await this.read("downloads.json")) ?? "[]");
  }

  /** The files that stay. */
  async names(): Promise<string[]> {
    // Sorted, so that comparisons don't depend on the order in which the folder is listed.
    const names = (await this.platform.files.list(this.directory)).map(({ name }) => name);
    return names.filter((name) => !name.endsWith(".tmp")).sort();
  }
}

const cookie = { name: "id", domain: "127.0.0.1", path: "/" } as BrowserCookies[number];

/** Waiting before another attempt takes a hundredth of its time. */
const soon: Clock = { ...systemClock, after: (ms, callback) => systemClock.after(ms / 100, callback) };

/** Waits until a task has come to a state. */
function reached(manager: DownloadManager, id: string, state: string): Promise<DownloadTaskView> {
  // Looks once by itself after subscribing, because the state may have been reached before the
  // call. There is no time limit: if the task ends in another state, the promise stays open and
  // the test doesn't get past it.
  return new Promise((resolve) => {
    const look = () => {
      const view = manager.taskViews.find((one) => one.id === id);
      if (view?.state !== state) return;
      stop();
      resolve(view);
    };
    const stop = manager.subscribe(look);
    look();
  });
}

// Four breaks are more than the three failures that the manager allows in a row. It still gets
// through because each attempt brings two new bytes, which sets the count back to 1.
test("a file comes over breaks of the connection, each time from where it was", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.answers.unshift(
    ...[2, 4, 6, 8].map(
      (breakAt): Answer =>
        (...args) =>
          sendFile(...args, { breakAt }),
    ),
  );
  const manager = await downloads.start(t);
  const { filePath, received, total } = await reached(manager, await manager.enqueue(downloads.spec()), "completed");
  assert.deepEqual([filePath, received, total], [path.join(downloads.directory, "film.mp4"), 10, 10]);
  assert.equal(await downloads.read("film.mp4"), "0123456789");
  assert.deepEqual(downloads.asked, [undefined, "bytes=2-", "bytes=4-", "bytes=6-", "bytes=8-"]);
  assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);
});

/**
 * Six bytes, as many as the file still lacks after the break at 4, so their number alone doesn't
 * give the page away.
 */
const page = Buffer.from("<form>");
/**
 * The last column follows from the manager's rules. A failure worth repeating is tried three
 * times, with pauses of 2 and 4 seconds that the test's clock cuts to 20 and 40 ms. An expired
 * address isn't tried again, since `newUrl` is null here. The sign-in page comes to two requests
 * because the break before it had brought bytes and was worth another attempt.
 */
const failures: [what: string, answers: Answer[], error: string, requests: number][] = [
  ["a server that is always busy", [(_, response) => response.writeHead(503).end()], "network", 3],
  ["a link that has expired", [(_, response) => response.writeHead(403).end()], "sourceExpired", 1],
  [
    "a server that says it packs what it doesn't pack",
    [(_, response) => response.setHeader("content-encoding", "gzip").end(content)],
    "network",
    3,
  ],
  ["a server that wants something else", [(_, response) => response.writeHead(400).end()], "http", 1],
  [
    "a sign-in page in place of the rest",
    [
      (request, response) => sendFile(request, response, { breakAt: 4 }),
      (_, response) => response.writeHead(200, { "content-type": "text/html" }).end(page),
    ],
    "sourceExpired",
    2,
  ],
];
for (const [what, answers, error, requests] of failures) {
  test(`${what} ends a download, and what has come stays`, async (t) => {
    const downloads = await TestDownloads.open(t);
    // Takes the place of the default answer, so the last answer of the case repeats for as long as
    // the manager asks.
    downloads.answers.splice(0, 1, ...answers);
    const manager = await downloads.start(t);
    const id = await manager.enqueue(downloads.spec({ hints: { mimeType: "video/mp4" } }));
    assert.equal((await reached(manager, id, "failed")).error, error);
    assert.equal(downloads.asked.length, requests);
    // From here on the server behaves, and `retry` has to end with the right bytes whatever the
    // failure has left in the part.
    downloads.answers.splice(0, downloads.answers.length, sendFile);
    await manager.retry(id);
    await reached(manager, id, "completed");
    assert.equal(await downloads.read("film.mp4"), "0123456789");
  });
}

// The manager asks for a new address once per run of a task and tries it without a pause, and the
// part stays. So three requests are expected: the whole file, the rest at the old address, which
// is refused with 403, and the same rest at the new one.
test("a file goes on under another address when its own has expired", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.newUrl = `${downloads.origin}/new`;
  // Stays as the last answer and so serves both addresses, telling them apart by the path.
  const answer: Answer = (request, response) =>
    request.url === "/new" ? sendFile(request, response) : response.writeHead(403).end();
  downloads.answers.splice(0, 1, (request, response) => sendFile(request, response, { breakAt: 4 }), answer);
  const manager = await downloads.start(t);
  const { url } = await reached(manager, await manager.enqueue(downloads.spec()), "completed");
  assert.deepEqual([url, downloads.asked], [downloads.newUrl, [undefined, "bytes=4-", "bytes=4-"]]);
  assert.equal(await downloads.read("film.mp4"), "0123456789");
});

test("a broken download says whether it can go on where it was: only when the server names its version", async (t) => {
  const downloads = await TestDownloads.open(t);
  const manager = await downloads.start(t);
  for (const version of [{ etag: '"1"' }, {}]) {
    downloads.answers[0] = (request, response) => {
      // A request for the rest gets no answer, so the task can't get beyond four bytes. With a
      // tag, the first attempt counts as one failure, and two refused ones make the three that end
      // the task.
      if (request.headers.range) return response.destroy();
      response.writeHead(200, { ...version, "content-length": 10 });
      return response.write(content.subarray(0, 4), () => setTimeout(() => response.destroy(), 20));
    };
    const { received, canGoOn } = await reached(manager, await manager.enqueue(downloads.spec()), "failed");
    // Both cases have received the same four bytes; the ETag alone makes the difference.
    assert.deepEqual([received, canGoOn], [4, "etag" in version]);
  }
});

// The old file has the tag "1" and ten bytes. In the first case the tag of the 206 gives the new
// version away, in the second only the total of 11 in its Content-Range.
for (const [what, version] of [
  ["tells of another version", { etag: '"2"' }],
  ["names no version but another length", {}],
] as const) {
  test(`parts of two versions of a file are never put together: the server ${what}`, async (t) => {
    const downloads = await TestDownloads.open(t);
    // One byte longer than the old file and without any of its digits, so a mixture of the two
    // couldn't pass for either.
    const newer = Buffer.from("abcdefghijk");
    downloads.answers.splice(
      0,
      1,
      (request, response) => sendFile(request, response, { breakAt: 4 }),
      // It doesn't look at the condition of the request.
      (_, response) => response.writeHead(206, { ...version, "content-range": "bytes 4-10/11" }).end(newer.subarray(4)),
      (_, response) => response.writeHead(200, { etag: '"2"' }).end(newer),
    );
    const manager = await downloads.start(t);
    const view = await reached(manager, await manager.enqueue(downloads.spec()), "completed");
    // The flag is set when the worker reports a new beginning, which also clears the received
    // count and the memo of the old version.
    assert.equal(view.restarted, true);
    assert.equal(await downloads.read("film.mp4"), "abcdefghijk");
  });
}

test("a server that goes on sending after the file's end is left, and the file begins anew", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.answers.unshift(
    (request, response) => sendFile(request, response, { breakAt: 4 }),
    (_, response) => {
      response.writeHead(206, { etag: '"1"', "content-range": "bytes 4-9/10" });
      // Tag and range are the right ones, and without a Content-Length only the count of bytes
      // shows that too much comes. The server never stops by itself: it writes ten bytes every 5
      // ms until the client closes the connection.
      const sending = setInterval(() => response.write(content), 5);
      response.on("close", () => clearInterval(sending));
    },
  );
  const manager = await downloads.start(t);
  await reached(manager, await manager.enqueue(downloads.spec()), "completed");
  assert.equal(await downloads.read("film.mp4"), "0123456789");
});

test("what a server packs on its way is unpacked", async (t) => {
  const downloads = await TestDownloads.open(t);
  // The length that goes with this answer is that of the packed bytes, so it doesn't match the ten
  // that end up in the file.
  downloads.answers[0] = (_, response) => response.setHeader("content-encoding", "gzip").end(gzipSync(content));
  const manager = await downloads.start(t);
  await reached(manager, await manager.enqueue(downloads.spec()), "completed");
  assert.equal(await downloads.read("film.mp4"), "0123456789");
});

test("so many run at once as the person wants, in their order, and fewer stop none", async (t) => {
  const downloads = await TestDownloads.open(t);
  const waiting: (() => void)[] = [];
  // Holds each request back until the test calls its function, so the test decides when a download
  // may finish.
  downloads.answers[0] = (request, response) => waiting.push(() => sendFile(request, response));
  const manager = await downloads.start(t);
  const ids: string[] = [];
  for (let i = 0; i < 4; i++) ids.push(await manager.enqueue(downloads.spec()));
  const states = () => manager.taskViews.map(({ state }) => state);
  // Three is the manager's limit before anybody sets one, so the fourth request doesn't come yet.
  while (waiting.length < 3) await sleep(5);
  assert.deepEqual(states(), ["running", "running", "running", "queued"]);
  // Three run and only one may. When one of them ends, two are left, still above the limit, so the
  // fourth goes on waiting.
  manager.setConcurrency(1);
  waiting.shift()!();
  // The requests may have arrived in another order than the tasks, so any of them may be the first
  // to finish.
  await Promise.race(ids.map((id) => reached(manager, id, "completed")));
  assert.equal(states().filter((state) => state === "running").length, 2);
  manager.setConcurrency(5);
  // Two answers are still held back, and the fourth task, which may start now, adds the third.
  while (waiting.length < 3) await sleep(5);
  for (const answer of waiting) answer();
  await Promise.all(ids.map((id) => reached(manager, id, "completed")));
  // All four ask for the same name, and each takes the first that is free when it finishes. The
  // plain name sorts last because a space comes before a dot.
  const names = ["downloads.json", "film (1).mp4", "film (2).mp4", "film (3).mp4", "film.mp4"];
  assert.deepEqual(await downloads.names(), names);
});

/** It has sent four bytes, and then nothing more comes. */
const hang: Answer = (_, response) =>
  response.writeHead(200, { etag: '"1"', "content-length": 10 }).write(content.subarray(0, 4));

test("a paused download goes on from there, a cancelled one leaves nothing, a removed one its file if wanted", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.answers.unshift(hang);
  const manager = await downloads.start(t);
  const id = await manager.enqueue(downloads.spec());
  // Pausing earlier could find an empty part, and then there would be nothing to go on from.
  while (!manager.taskViews[0]?.received) await sleep(5);
  await manager.pause(id);
  // `pause` settles only when the task's run has ended, so the part no longer grows while it is
  // read.
  assert.equal(await downloads.read(`${id}.part`), "0123");
  await manager.resume(id);
  await reached(manager, id, "completed");
  assert.deepEqual(downloads.asked, [undefined, "bytes=4-"]);
  await manager.removeTask(id);
  assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);

  downloads.answers.unshift(hang);
  const next = await manager.enqueue(downloads.spec());
  while (!manager.taskViews[0]?.received) await sleep(5);
  await manager.cancel(next);
  // The file that is left belongs to the first task, which was removed without `deleteFile`.
  assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);
  await manager.retry(next);
  const { filePath } = await reached(manager, next, "completed");
  // `cancel` has cleared the count and the memo, so this is a whole new load. The first file still
  // has the plain name, so this one gets the next.
  assert.equal(path.basename(filePath), "film (1).mp4");
  await manager.removeTask(next, { deleteFile: true });
  assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);
  assert.deepEqual([manager.taskViews, await downloads.records()], [[], []]);
});

test("finished and half loaded files are still there when somebody has moved all that the app keeps", async (t) => {
  const downloads = await TestDownloads.open(t);
  const { files, folder } = downloads.platform;
  const [before, now] = [`${folder}/before/downloads/state`, `${folder}/now/downloads/state`];
  const first = await downloads.start(t, { directory: before });
  await reached(first, await first.enqueue(downloads.spec()), "completed");
  downloads.answers.unshift(hang);
  const half = await first.enqueue(downloads.spec({ fileName: "half.mp4" }));
  while (!first.taskViews[1]?.received) await sleep(5);
  // The half loaded task is saved as running. The next `restore` makes it queued and takes its
  // count from the size of the part.
  await first.shutdown();

  // Only after the shutdown, which still writes the list into the old folder.
  await files.rename(`${folder}/before`, `${folder}/now`);
  const manager = await downloads.start(t, { directory: now });
  await reached(manager, half, "completed");
  assert.deepEqual(
    manager.taskViews.map(({ state, filePath }) => [state, filePath]),
    ["film.mp4", "half.mp4"].map((name) => ["completed", `${now}/${name}`]),
  );
  // Only the last request belongs to the second manager, and it asks for what the part lacks.
  assert.equal(downloads.asked.at(-1), "bytes=4-");
});

test("what waits for Wi-Fi waits over a restart too, and comes with it or when the person says so", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.isMetered = true;
  const first = await downloads.start(t);
  const ids = [
    await first.enqueue(downloads.spec({ wifiOnly: true })),
    await first.enqueue(downloads.spec({ wifiOnly: true })),
  ];
  // Enqueued last but finished first: tasks that wait for Wi-Fi take up no place among the running
  // ones.
  await reached(first, await first.enqueue(downloads.spec()), "completed");
  await first.shutdown();
  const manager = await downloads.start(t);
  // Gives the manager time to start something that it shouldn't; there is no event to wait for
  // when nothing happens.
  await sleep(50);
  assert.deepEqual(
    manager.taskViews.map(({ state, waitsFor }) => [state, waitsFor]),
    [
      ["queued", "wifi"],
      ["queued", "wifi"],
      ["completed", null],
    ],
  );
  await manager.loadNow(ids[1]!);
  await reached(manager, ids[1]!, "completed");
  downloads.isMetered = false;
  // The manager also looks at the network every 5 seconds, but the test's clock shortens only
  // `after`, not that interval, so the test tells it directly.
  await manager.onNetworkChanged();
  await reached(manager, ids[0]!, "completed");
});

test("a download without a network waits for one", async (t) => {
  const downloads = await TestDownloads.open(t);
  downloads.isOnline = false;
  downloads.answers[0] = (_, response) => response.destroy();
  const manager = await downloads.start(t);
  const id = await manager.enqueue(downloads.spec());
  // The first attempts are made although the network is off. Only after the third failure does the
  // task go back to the queue with this reason. Waiting for the state "queued" wouldn't do, since
  // a task has it before its first attempt as well.
  while (manager.taskViews[0]?.waitsFor !== "network") await sleep(5);
  downloads.answers[0] = sendFile;
  downloads.isOnline = true;
  await manager.onNetworkChanged();
  await reached(manager, id, "completed");
});

/**
 * Files that end, as if the whole app were killed, with the change that `isLast` recognises, before or after it.
 * `killed` settles then.
 */
function killable(all: Files, isLast: (name: string, ...args: unknown[]) => boolean, isAfter: boolean) {
  const { promise: killed, resolve: kill } = Promise.withResolvers<void>();
  let isDead = false;
  const files = new Proxy(all, {
    // Wraps whatever method is asked for, so no operation of the manager gets past the check.
    get(target, name: keyof Files) {
      return async (...args: never[]) => {
        const never = new Promise<never>(() => {});
        // A promise that never settles, not an error: a killed app has no code left that could
        // handle a failure and tidy up.
        if (isDead) return never;
        const isKill = isLast(name, ...args);
        // Set before anything is awaited, so operations that begin while the last one is under way
        // already hang.
        isDead = isKill;
        if (isKill && !isAfter) {
          kill();
          return never;
        }
        const result = await (target[name] as (...args: never[]) => Promise<unknown>).apply(target, args);
        if (isKill) kill();
        // Operations that began before the kill and end after it don't return to the manager
        // either.
        return isDead ? never : result;
      };
    },
  });
  return { files, killed };
}

const moves = (name: string) => name === "renameUnlessTaken";
/**
 * Looks for the state anywhere in the saved list, so it recognises the first write in which some
 * task has it.
 */
const writesState = (state: string) => (name: string, _: unknown, text: unknown) =>
  name === "writeAtomic" && String(text).includes(`"state":"${state}"`);
/**
 * One request in all cases, for different reasons. After the first kill nothing had been asked
 * yet, so the second manager makes the request. Before the renaming, the whole part is still there
 * under the task's id. In the last two the record says that the file was being moved, the part is
 * gone and the name exists, from which `restore` concludes that the task is complete.
 */
const kills: [
  when: string,
  isLast: (name: string, ...args: unknown[]) => boolean,
  isAfter: boolean,
  requests: number,
][] = [
  ["a download is in the list", writesState("queued"), true, 1],
  ["the file gets its name", moves, false, 1],
  ["the file has got its name", moves, true, 1],
  ["its end is written down", writesState("completed"), false, 1],
];
for (const [when, isLast, isAfter, requests] of kills) {
  test(`a kill at the moment when ${when} loses nothing and loads nothing twice`, async (t) => {
    const downloads = await TestDownloads.open(t);
    const { files, killed } = killable(downloads.platform.files, isLast, isAfter);
    // Not made with `start`, which would shut it down at the end: that waits for runs and writes
    // that never settle here.
    const first = new DownloadManager({ ...downloads.options, files });
    await first.restore();
    // Not awaited, because its promise stays open when the kill comes while the list is being
    // written.
    void first.enqueue(downloads.spec());
    await killed;
    const manager = await downloads.start(t);
    await reached(manager, manager.taskViews[0]!.id, "completed");
    assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);
    assert.equal(await downloads.read("film.mp4"), "0123456789");
    assert.equal(downloads.asked.length, requests);
  });
}

test("a file that gets the name of one that was moved away is never deleted with that one, after a kill, too", async (t) => {
  const downloads = await TestDownloads.open(t);
  let count = 0;
  // Only renamings are counted, so the kill comes right after the second download has got its
  // name.
  const isLast = (name: string) => moves(name) && ++count === 2;
  const { files, killed } = killable(downloads.platform.files, isLast, true);
  const first = new DownloadManager({ ...downloads.options, files });
  await first.restore();
  const earlier = await first.enqueue(downloads.spec());
  const { filePath } = await reached(first, earlier, "completed");
  // Goes through the real files, not the wrapped ones, as somebody else moving the file would.
  await downloads.platform.files.rename(filePath, `${filePath}.old`);
  void first.enqueue(downloads.spec());
  await killed;
  const manager = await downloads.start(t);
  // The second download took the free name `film.mp4`. Before the renaming the manager marked the
  // earlier task, which still claimed that name, as missing its file and saved both, so this is
  // known after the kill.
  assert.deepEqual(
    manager.taskViews.map(({ state, error }) => [state, error]),
    [
      ["failed", "fileMissing"],
      ["completed", null],
    ],
  );
  // `deleteFile` deletes only for a completed task, and the earlier one no longer is.
  await manager.removeTask(earlier, { deleteFile: true });
  assert.equal(await downloads.read("film.mp4"), "0123456789");
});

test("an app that ends while a file gets its name has the file at the next start", async (t) => {
  const downloads = await TestDownloads.open(t);
  const ended = Promise.withResolvers<void>();
  const { files } = killable(
    downloads.platform.files,
    (name) => {
      // Used as a hook here: returning false means that nothing is killed. The shutdown begins
      // just before the renaming, which still goes through. The manager then leaves the file where
      // it is, whereas after a cancelled task it would delete it.
      if (moves(name)) ended.resolve(first.shutdown());
      return false;
    },
    false,
  );
  const first = await downloads.start(t, { files });
  const id = await first.enqueue(downloads.spec());
  // Resolved with the promise of the shutdown, so this waits until the first manager has ended its
  // run and written its list.
  await ended.promise;
  const manager = await downloads.start(t);
  await reached(manager, id, "completed");
  assert.deepEqual([await downloads.read("film.mp4"), downloads.asked.length], ["0123456789", 1]);
});

test("a download has the cookies with which it began, after a restart, too", async (t) => {
  const downloads = await TestDownloads.open(t);
  const cookies: (string | undefined)[] = [];
  downloads.answers[0] = (request, response) => {
    cookies.push(request.headers.cookie);
    sendFile(request, response);
  };
  downloads.isOnline = false;
  const first = await downloads.start(t);
  const ids = [await first.enqueue(downloads.spec({ storage: "work" })), await first.enqueue(downloads.spec())];
  await first.shutdown();
  downloads.isOnline = true;
  const manager = await downloads.start(t);
  for (const id of ids) await reached(manager, id, "completed");
  // Sorting puts undefined last whichever request came first.
  assert.deepEqual(cookies.sort(), ["id=work", undefined]);
});

test("incognito downloads are in no file but their own, and a kill leaves no part of them", async (t) => {
  const downloads = await TestDownloads.open(t);
  const manager = await downloads.start(t);
  const id = await manager.enqueue(downloads.spec({ storage: "incognito" }));
  await reached(manager, id, "completed");
  assert.deepEqual(await downloads.records(), []);
  await manager.shutdown();
  // Plays what a kill leaves of an incognito download: a part with no record in the list.
  // `restore` deletes parts whose id no task has, but only if a list could be read, which the
  // earlier manager has written.
  await downloads.platform.files.append(path.join(downloads.directory, "1767225600000-9.part"), "secret");
  const next = await downloads.start(t);
  assert.deepEqual(next.taskViews, []);
  assert.deepEqual(await downloads.names(), ["downloads.json", "film.mp4"]);
});

test("only sound records of an earlier run count", async (t) => {
  const downloads = await TestDownloads.open(t);
  // The count of 1 is wrong on purpose: the part gets four bytes below, and its size is what
  // counts after a restart.
  const record = {
    id: "1767225600000-7",
    serial: 7,
    url: `${downloads.origin}/old`,
    filePath: path.join(downloads.directory, "old.zip"),
    state: "paused",
    etag: '"1"',
    received: 1,
  };
  // Kept are the first record and the one that claims to be completed. The others have an id of
  // the wrong form, a path that leads out of the folder or names no file in it, an address that
  // can't be parsed, or are no record at all.
  const records = [
    record,
    { ...record, id: "abc" },
    { ...record, id: "1-8", filePath: "/etc/passwd" },
    { ...record, id: "1-9", filePath: path.join(downloads.directory, "../old.zip") },
    { ...record, id: "1-9", filePath: path.join(downloads.directory, "/") },
    { ...record, id: "1-9", filePath: `${downloads.directory}/..` },
    { ...record, id: "1-10", url: "http://[" },
    { ...record, id: "1-11", state: "completed" },
    "text",
  ];
  const { files } = downloads.platform;
  await files.writeAtomic(path.join(downloads.directory, "downloads.json"), JSON.stringify(records));
  await files.append(path.join(downloads.directory, `${record.id}.part`), "0123");
  const manager = await downloads.start(t);
  // The records name no time of creation; it is the number before the dash in the id. The
  // completed one has failed because no `old.zip` is there.
  assert.deepEqual(
    manager.taskViews.map(({ id, state, error, received, createdAt }) => [id, state, error, received, createdAt]),
    [
      [record.id, "paused", null, 4, 1767225600000],
      ["1-11", "failed", "fileMissing", 0, 1],
    ],
  );
  await manager.resume(record.id);
  await reached(manager, record.id, "completed");
  assert.deepEqual(downloads.asked, ["bytes=4-"]);
  // The number at the end of an id is a serial, one above the highest of the restored tasks. Both
  // of these carry 7, also the one whose id ends in 11.
  assert.match(await manager.enqueue(downloads.spec()), /-8$/);
});

/**
 * The whole file comes from an address that the server doesn't serve, so it must end without a
 * request. The part has the usual address, and its missing six bytes come from there.
 */
const takeovers: [what: string, end: "whole" | "part", url: string | null, asked: (string | undefined)[]][] = [
  ["the whole file, which nobody else gives", "whole", "blob://site.example/1", []],
  ["a part, and asks only for the rest", "part", null, ["bytes=4-"]],
];
for (const [what, end, url, asked] of takeovers) {
  test(`a download that the engine has begun takes over ${what}`, async (t) => {
    const downloads = await TestDownloads.open(t);
    const received = end === "whole" ? 10 : 4;
    // What the engine reports each time the manager asks: two bytes and still loading, then its
    // end. The validator begins with a quote and is therefore kept as an ETag, which later lets
    // the request for the rest go on from byte 4.
    const steps: (BegunProgress | null)[] = [
      { received: 2, total: 10, end: null, validator: '"1"' },
      { received, total: 10, end, validator: '"1"' },
      null,
    ];
    const begun: Partial<BegunDownloads> = {
      list: async () => [],
      follow: async () => steps.shift() ?? null,
      // The file is the task's own part, so after this the download looks like any other that was
      // interrupted or is fully loaded.
      take: async (_, file) => {
        await downloads.platform.files.append(file, content.subarray(0, received));
        return true;
      },
    };
    const manager = await downloads.start(t, { begun: begun as BegunDownloads });
    const file = { id: "1", url: "", fileName: "", contentType: "", headers: [] };
    // `enqueue` takes only the id and `canWait` from this; address, name and storage come from the
    // spec.
    const known = { ...file, wifiOnly: false, canWait: true, storage: "", page: null };
    const id = await manager.enqueue(downloads.spec({ begun: known, ...(url && { url }) }));
    await reached(manager, id, "completed");
    assert.equal(await downloads.read("film.mp4"), "0123456789");
    assert.deepEqual(downloads.asked, asked);
  });
}
