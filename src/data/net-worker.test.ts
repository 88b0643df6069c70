/*
 * Tests the requests from both ends: through `NetWorker` with a real background worker and a local
 * HTTP server, and directly on the scheduler and the file cache, where a fake clock makes long
 * waits instant. Servers and platforms are tied to the test context. Several assertions depend on
 * earlier steps of the same test, such as which files exist or how many writes were made, so the
 * order of steps matters.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import type { BackgroundWorker, BackgroundWorkers } from "../platform/background-workers.ts";
import { NodeHttpClient } from "../platform/http.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { systemClock } from "../toolkit/clock.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { NetFetcher } from "./net-fetcher.ts";
import { NetFileCache } from "./net-file-cache.ts";
import { NetWorker } from "./net-worker.ts";
import { NetWorkerScheduler } from "./net-worker-scheduler.ts";
import { dataWorkers } from "./workers.node.ts";

async function listen(t: TestContext, answer: RequestListener): Promise<number> {
  const server = createServer(answer);
  // Port 0 lets the system choose a free one, so tests can't collide.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  t.after(() => {
    // Some tests leave requests unanswered, and `close` alone would wait for their connections.
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

/** A site on the public internet that really is a server of this machine. */
async function openPublicSite(t: TestContext, answer: RequestListener) {
  const port = await listen(t, answer);
  // The first entry gives the site a public address and the second leads that address to the local
  // server. The last is a harmless-looking name with an address of the local network behind it.
  const names = {
    "site.example": "93.184.216.34",
    "93.184.216.34": `127.0.0.1:${port}`,
    "rebound.example": "192.168.1.1",
  };
  const platform = openTestPlatform(t, { http: { names }, workers: dataWorkers });
  return { platform, port, worker: new NetWorker(platform.workers, systemClock) };
}

test("public requests never reach this device, whatever names and redirects say", async (t) => {
  const agents = new Set<string | undefined>();
  const { worker, port } = await openPublicSite(t, (request, response) => {
    agents.add(request.headers["user-agent"]);
    // The path tells the server what to do: `/hops/3` gives kind "hops" and rest "3". A path
    // without letters, such as `/`, leaves the kind undefined and is answered with "found".
    const [, kind, rest = ""] = /^\/([a-z]+)\/?(.*)/.exec(request.url!) ?? [];
    if (kind === "to") response.writeHead(302, { location: decodeURIComponent(rest) }).end("x".repeat(100));
    else if (kind === "both") response.writeHead(302, ["location", "/a", "location", "/b"]).end();
    else if (kind === "hops" && rest !== "0") response.writeHead(307, { location: `${Number(rest) - 1}` }).end();
    else if (kind === "bytes") response.end("x".repeat(Number(rest)));
    else response.end("found");
  });
  const local = `http://127.0.0.1:${port}/`;
  // `/hops/3` redirects to 2, 1 and 0, just the three redirects allowed; `/hops/4` needs a fourth.
  // The `to` cases start at a permitted address, so they fail only if the target of a redirect is
  // checked too.
  const cases: [url: string, expected: string][] = [
    ["http://site.example/", "found"],
    ["http://site.example/hops/3", "found"],
    ["http://site.example/hops/4", "too many redirects"],
    ["http://site.example/both", "the answer names several locations"],
    [local, "private address: 127.0.0.1"],
    [`http://site.example/to/${encodeURIComponent(local)}`, "private address: 127.0.0.1"],
    ["http://site.example/to/http%3A%2F%2Frebound.example%2F", "private address: rebound.example"],
    ["http://site.example/to/ftp%3A%2F%2Fsite.example%2F", "private address: site.example"],
    ["http://site.example/bytes/524289", "body over 524288 bytes"],
  ];
  for (const [url, expected] of cases) {
    // Success and failure both become text, so one table can hold bodies and error messages.
    const outcome = await worker.getPublicBytes(url).then(({ body }) => Buffer.from(body).toString(), String);
    assert.equal(outcome.replace("NetFetchFailure: ", ""), expected, url);
  }
  // Exactly the limit still passes; the table above has the case of one byte more.
  assert.equal((await worker.fetchPublicBytesOrNull("http://site.example/bytes/524288"))?.length, 524_288);
  // This has to come before the next request, which isn't `publicOnly` and so does send a user
  // agent.
  assert.deepEqual([...agents], [undefined]);
  // The same local address is reachable without `publicOnly`, so the refusals above come from that
  // option.
  assert.equal((await worker.get({ url: local, timeoutMs: 5000 }).result).status, 200);
});

test("a body that was kept needs no network, and only good bodies are kept", async (t) => {
  const asked: string[] = [];
  const { platform, port, worker } = await openPublicSite(t, (request, response) => {
    asked.push(request.url!);
    response.writeHead(request.url === "/missing" ? 404 : 200).end(request.url === "/empty" ? "" : "picture");
  });
  const directory = `${platform.folder}/images`;
  const get = (name: string) => {
    const cache = { directory, fileName: name, maxFiles: 5 };
    return worker.get({ url: `http://127.0.0.1:${port}/${name}`, timeoutMs: 5000, cache }).result;
  };
  assert.deepEqual([(await get("missing")).status, (await get("empty")).status], [404, 200]);
  assert.equal((await get("good")).fromCache, false);
  // The answer comes before the file is complete, so the directory can be checked only after this.
  await worker.flush();
  assert.deepEqual(readdirSync(directory), ["good"]);
  // The times are in seconds, so the file is now dated 1,000,000 ms after the epoch, and a later
  // use is easy to tell.
  utimesSync(`${directory}/good`, 1000, 1000);
  const kept = await get("good");
  assert.deepEqual([kept.status, kept.fromCache, Buffer.from(kept.body).toString()], [200, true, "picture"]);
  // Reading from the cache doesn't wait for the new file time to be set, so the test polls until
  // it shows.
  while (statSync(`${directory}/good`).mtimeMs < 2_000_000) await new Promise((resolve) => setTimeout(resolve, 5));
  // An empty file counts as missing, so the next request goes to the network again.
  writeFileSync(`${directory}/good`, "");
  assert.equal((await get("good")).fromCache, false);
  // "/good" stands here twice for three requests: the one in the middle came from the file.
  assert.deepEqual(asked, ["/missing", "/empty", "/good", "/good"]);
});

test("the worker's death fails what waits, and the next request starts a new one", async (t) => {
  const { platform, port } = await openPublicSite(t, (request, response) => {
    // "/slow" never gets an answer, so its request is still open when the worker stops.
    if (request.url !== "/slow") response.end("x");
  });
  const started: BackgroundWorker[] = [];
  const workers: BackgroundWorkers = {
    async start(name, options) {
      started.push(await platform.workers.start(name, options));
      return started.at(-1)!;
    },
  };
  const worker = new NetWorker(workers, systemClock);
  const slow = worker.get({ url: `http://127.0.0.1:${port}/slow`, timeoutMs: 60_000 });
  const quick = () => worker.get({ url: `http://127.0.0.1:${port}/`, timeoutMs: 60_000 }).result;
  // Once this is answered, the worker has surely started and `started[0]` exists.
  await quick();
  void started[0]!.stop();
  await assert.rejects(slow.result, { kind: "failed", message: "net isolate down" });
  // With its worker gone, `flush` must settle instead of failing or hanging.
  await worker.flush();
  // Only after its end is the old worker forgotten; a request before that could still be sent to
  // it.
  await started[0]!.ended;
  assert.equal((await quick()).status, 200);
  assert.equal(started.length, 2);
});

test("six requests to one origin run at once; the others wait in order, 30 s at most", async (t) => {
  const running = new Map<string, () => void>();
  let arrived = () => {};
  const port = await listen(t, (request, response) => {
    running.set(request.url!, () => response.end("x"));
    arrived();
  });
  const arrivals = async (count: number) => {
    // Finished requests stay in `running`, so the count is of all that ever reached the server,
    // not of those open now.
    while (running.size < count) await new Promise<void>((resolve) => (arrived = resolve));
  };
  const clock = new FakeClock();
  const http = new NodeHttpClient();
  t.after(() => http.close());
  const { files } = openTestPlatform(t);
  const scheduler = new NetWorkerScheduler(new NetFetcher(http), new NetFileCache(files, clock), clock);
  const outcomes: string[] = [];
  const get = async (id: number, timeoutMs: number) => {
    const outcome = scheduler.get(id, { url: `http://127.0.0.1:${port}/${id}`, timeoutMs });
    outcomes.push(
      `${id} ${await outcome.then(
        ({ status }) => status,
        (error) => error.code,
      )}`,
    );
  };
  // Requests 1 to 6 take the places and 7 to 10 wait. Only the first has a short limit, so its
  // timeout frees a place at 20 s.
  const work = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((id) => get(id, id === 1 ? 20_000 : 100_000));
  await arrivals(6);
  assert.equal(running.size, 6);
  await scheduler.cancel(8);
  // The free place goes to 7, the first in line; 8 has already left the queue.
  running.get("/2")!();
  await arrivals(7);
  assert.ok(running.has("/7"));
  await clock.advance(20_000);
  await arrivals(8);
  assert.ok(running.has("/9"));
  // At 30 s in all, 10 has used up its wait. Request 9 got its place at 20 s, so that limit no
  // longer applies to it.
  await clock.advance(10_000);
  for (const finish of running.values()) finish();
  await Promise.all(work);
  assert.deepEqual(outcomes.slice(0, 4), ["8 cancelled", "2 200", "1 timeout", "10 timeout"]);
  // These six are finished together, so their order isn't fixed and they are sorted.
  assert.deepEqual(outcomes.slice(4).sort(), ["3 200", "4 200", "5 200", "6 200", "7 200", "9 200"]);
});

test("writes 1 and 21 delete what was used least recently", async (t) => {
  const { files, folder } = openTestPlatform(t);
  const directory = `${folder}/images`;
  mkdirSync(directory);
  const add = (name: string, age: number) => {
    writeFileSync(`${directory}/${name}`, "x");
    // The ages are seconds before a moment long past, so files written by the test itself are
    // always newer.
    utimesSync(`${directory}/${name}`, 1_000_000 - age, 1_000_000 - age);
  };
  for (const [name, age] of [
    ["old", 3],
    ["older", 4],
    ["half.part", 9],
    ["recent", 1],
  ] as const)
    add(name, age);
  const cache = new NetFileCache(files, new FakeClock());
  const write = async (fileName: string, text = "x") => {
    cache.write({ directory, fileName, maxFiles: 3 }, Buffer.from(text));
    await cache.flush();
  };
  await write("1");
  // Of the four finished files the three newest stay and "older" goes. The unfinished "half.part"
  // is neither counted nor deleted, though it is the oldest.
  assert.deepEqual(readdirSync(directory).sort(), ["1", "half.part", "old", "recent"]);
  for (let i = 2; i <= 20; i++) await write(`${i}`);
  // Writes 2 to 20 delete nothing: 4 files and 19 new ones make 23.
  assert.equal(readdirSync(directory).length, 23);
  // Two writes to one name overlap here, and the later body has to win.
  for (const text of ["first", "second"]) cache.write({ directory, fileName: "21", maxFiles: 3 }, Buffer.from(text));
  await cache.flush();
  // Three finished files and "half.part" are left.
  assert.equal(readdirSync(directory).length, 4);
  assert.ok(existsSync(`${directory}/half.part`));
  assert.equal(readFileSync(`${directory}/21`, "utf8"), "second");
});
