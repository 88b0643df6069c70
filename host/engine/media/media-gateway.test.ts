/*
 * Sends real requests through a MediaGateway to a small server on a loopback port, whose handler
 * picks a behaviour by path: redirects, playlists, failures, an answer held back. A test opens an
 * address, fetches it as a player (user agent "libmpv"), as a download (headersForTarget) or
 * plainly, and compares what comes back. Tests with a FakeClock build their own gateway; the
 * others share one, so what a test switches on there stays on, and `held`, `ranges` and
 * `answersOfBusy` are shared too. The server must listen before the names and addresses are put
 * together, since they contain its port.
 */
import assert from "node:assert/strict";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { after, type TestContext, test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import {
  BEGUN_FROM,
  gatewayFailureOf,
  headersForTarget,
  reachedUrlOf,
  SILENT_SERVER,
  WANTED_VARIANT,
} from "../../../src/platform/engine/gateway-protocol.ts";
import { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { FakeClock } from "../../../src/toolkit/fake-clock.ts";
import { MediaGateway } from "./media-gateway.node.ts";

/**
 * Each byte is the digit of its own offset, so the text of a part shows where it began: from byte
 * 4 on it reads "456789".
 */
const film = Buffer.from("0123456789");
/**
 * Both qualities use the audio group "a", so sound.m3u8 has to stay whichever is chosen. The blank
 * line before low.m3u8 checks that an address is still found when it doesn't directly follow its
 * tag.
 */
const master = `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="English",URI="sound.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=900000,AUDIO="a"
high.m3u8?token=2
#EXT-X-STREAM-INF:BANDWIDTH=100000,AUDIO="a"

low.m3u8?token=2
`;
let answersOfBusy = 0;
/**
 * Hands a test the response to /held, to be written and ended when the test likes. A promise
 * resolves just once, so a test puts a new one here before it asks.
 */
let held = Promise.withResolvers<ServerResponse>();
const server = createServer((request, response) => {
  const { url = "", headers } = request;
  if (url === "/film.mp4") {
    // Status 200 or 206 thus proves that both the cookie and the referer arrived; tests that keep
    // the referer the same read the fate of the cookie from it.
    if (headers.cookie !== "id=7" || headers.referer !== "https://page.example/") return response.writeHead(403).end();
    // Without a range the film starts at 0. For "bytes=4-" the start is 4 and the answer says
    // "bytes 4-9/10"; an end in the range is ignored.
    const start = Number(/bytes=(\d+)-/.exec(headers.range ?? "")?.[1] ?? 0);
    response.writeHead(headers.range ? 206 : 200, {
      etag: '"a"',
      "set-cookie": "secret=1",
      ...(headers.range && { "content-range": `bytes ${start}-9/10` }),
    });
    response.end(film.subarray(start));
  } else if (url === "/moved") response.writeHead(302, { location: "/film.mp4" }).end();
  else if (url === "/to-local") response.writeHead(302, { location: `http://127.0.0.1:${port}/film.mp4` }).end();
  else if (url === "/circle") response.writeHead(302, { location: "/circle" }).end();
  else if (url === "/to-file") response.writeHead(302, { location: "file:///etc/passwd" }).end();
  else if (url === "/echo") response.end(String(headers["x-encryption-key"]));
  else if (url === "/referer") response.end(headers.referer);
  else if (url === "/busy") {
    // The first request loses its connection, the second gets a 503 and the third succeeds. The
    // count isn't reset, so this works for one test per run.
    if (++answersOfBusy === 1) request.socket.destroy();
    else if (answersOfBusy === 2) response.writeHead(503).end();
    else response.end("at last");
  } else if (url === "/dash") {
    // This template counts from the absolute BaseURL, the one before it from the manifest's own
    // address, so both ways of resolving are covered. $Number$ is left for the player to fill in.
    const parts = `<BaseURL>http://127.0.0.1:${port}/parts/</BaseURL><SegmentTemplate media="$Number$.m4s" />`;
    const text = `<?xml version="1.0"?><MPD><SegmentTemplate media="near/$Number$.m4s" />${parts}</MPD>`;
    // Sends the manifest as a part, with a content type that says nothing.
    const headers = { "content-type": "text/plain", "content-range": `bytes 0-${text.length - 1}/${text.length}` };
    response.writeHead(206, headers).end(text);
  } else if (/^\/(near|parts)\//.test(url)) response.end(url);
  else if (url === "/live.m3u8") {
    // The key has a relative address inside a tag and the segment has one on a line of its own:
    // two places that have to be rewritten for a player.
    response.end('#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="key"\n#EXTINF:2,\nfilm.mp4\n#EXTINF:2,\n');
  } else if (url === "/master.m3u8") response.end(master);
  else if (url.startsWith("/deep/"))
    response.end(`#EXTM3U\n${Array.from({ length: 500_000 }, (_, i) => `../${i}`).join("\n")}`);
  else if (url === "/held") held.resolve(response);
  else response.writeHead(404).end();
});
// Port 0 lets the system choose a free one, which is known only once the server listens.
await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
const { port } = server.address() as AddressInfo;

// Public names, so that the rules for local addresses apply.
const names = {
  "media.example": "93.184.216.34",
  "93.184.216.34": `127.0.0.1:${port}`,
  "nas.home": `127.0.0.1:${port}`,
};
const cloud = await TestCloud.start();
/**
 * media.example leads to a public address, and that one to the test server: it counts as public
 * although its requests end on this machine.
 */
const http = new NodeHttpClient({ names, cloud: cloud.place });
const ranges: unknown[] = [];
const gateway = new MediaGateway(http, {
  // The cookie takes on the sameSite value that the gateway asks with, and its domain is that of
  // the test server.
  cookies: async (sameSite) => [
    { name: "id", value: "7", domain: "127.0.0.1", path: "/", sameSite } as Protocol.Network.Cookie,
  ],
  rangeAsked: async (url, start) => void ranges.push([url, start]),
});
// The gateway goes first, since it sends through the client that is closed next.
after(async () => {
  await gateway.stop();
  await http.close();
  server.close();
  await cloud.dispose();
});

/**
 * Gives null for what isn't on the web, such as a file address; the tests that expect an address
 * therefore assert it with `!`.
 */
function open(url: string) {
  return gateway.open({
    url,
    headers: { referer: "https://page.example/", host: "evil.example", "x-encryption-key": "secret" },
    userAgent: "test",
    storage: "",
  });
}

test("media are asked for as the page would, in parts, and only until the address is revoked", async () => {
  // The film is behind a redirect, so the cookie and the referer must reach the second address as
  // well, or the answer would be 403.
  const address = (await open(`http://127.0.0.1:${port}/moved`))!;
  const part = await fetch(address, { headers: { range: "bytes=4-" } });
  assert.deepEqual([part.status, await part.text()], [206, "456789"]);
  assert.deepEqual([part.headers.get("content-range"), part.headers.get("etag")], ["bytes 4-9/10", '"a"']);
  assert.equal(part.headers.get("set-cookie"), null);
  // The result tells whether the address was still known: true the first time, false once it is
  // gone.
  assert.equal(await gateway.revoke(address), true);
  assert.equal((await fetch(address)).status, 404);
  assert.equal(await gateway.revoke(address), false);
  assert.equal(await open("file:///etc/passwd"), null);
});

test("a page gets no more of another site's cookies through the gateway than by itself", async () => {
  const url = `http://127.0.0.1:${port}/film.mp4`;
  const headers = { referer: "https://page.example/" };
  for (const target of [url, `${local}/live.m3u8`]) {
    const statuses = ["http://127.0.0.1/", "https://page.example/"].map(async (page) => {
      const address = await gateway.open({ url: target, headers, userAgent: "test", storage: "", page });
      return (await fetch(address!, { headers: Object.fromEntries(headersForTarget(url)) })).status;
    });
    assert.deepEqual(await Promise.all(statuses), [200, 403]);
  }
});

test("what another site's page has begun to download comes without the strict cookies of its own", async () => {
  const url = `http://127.0.0.1:${port}/film.mp4`;
  const statuses = ["http://127.0.0.1/", "https://evil.example/"].map(async (page) => {
    // The page where the download began travels among the headers, under a name of the gateway's
    // protocol, instead of as `page`.
    const headers = { referer: "https://page.example/", [BEGUN_FROM]: page };
    const address = await gateway.open({ url, headers, userAgent: "test", storage: "Strict" });
    return (await fetch(address!)).status;
  });
  assert.deepEqual(await Promise.all(statuses), [200, 403]);
});

test("the player's playlists lead through the gateway, those of downloads stay as they are", async () => {
  const address = (await open(`http://127.0.0.1:${port}/live.m3u8`))!;
  assert.match(await (await fetch(address)).text(), /\nfilm\.mp4\n/);
  await gateway.reportRanges(true);
  const player = { headers: { "user-agent": "libmpv", range: "bytes=0-" } };
  const playlist = await (await fetch(address, { headers: { "user-agent": "libmpv" } })).text();
  // The `s` flag lets the pattern run across lines from the key to a line that begins with http. A
  // segment left as "film.mp4" would match nothing, and the test would fail here.
  const [, key, segment] = /URI="([^"]+)".*\n(http[^\n]+)\n/s.exec(playlist)!;
  assert.ok(key!.startsWith(new URL(address).origin));
  assert.equal(await (await fetch(segment!, player)).text(), "0123456789");
  // What is reported is the film's address on its server, not the gateway's, with the start taken
  // from "bytes=0-".
  assert.deepEqual(ranges.at(-1), [`http://127.0.0.1:${port}/film.mp4`, 0]);
});

test("the player doesn't get a playlist that would keep the gateway from all other films", async () => {
  // The base is about 10,000 characters long and the playlist names 500,000 addresses relative to
  // it. Written out in full they would take some 5,000,000,000 characters.
  const address = (await open(`http://127.0.0.1:${port}/deep/${"a/".repeat(5000)}`))!;
  assert.equal((await fetch(address, { headers: { "user-agent": "libmpv" } })).status, 403);
});

const choices: [what: string, wanted: string, expected: string[]][] = [
  ["the one that was chosen, though its signature is another one by now", "/low.m3u8?token=1", ["low.m3u8"]],
  ["all when the chosen one isn't there any more", "/middle.m3u8", ["high.m3u8", "low.m3u8"]],
];
for (const [what, wanted, expected] of choices) {
  test(`of the qualities of a stream the player gets ${what}`, async () => {
    const url = `http://127.0.0.1:${port}/master.m3u8`;
    const headers = { [WANTED_VARIANT]: `http://127.0.0.1:${port}${wanted}` };
    const address = await gateway.open({ url, headers, userAgent: "test", storage: "" });
    const playlist = await (await fetch(address!, { headers: { "user-agent": "libmpv" } })).text();
    // Finds the names inside the gateway's longer addresses too, in the order of the playlist.
    const named = [...playlist.matchAll(/[a-z]+\.m3u8/g)].map(([name]) => name);
    assert.deepEqual(named, ["sound.m3u8", ...expected]);
  });
}

test("the player fills in what a DASH manifest leaves open, and all of it leads through the gateway", async () => {
  const address = (await open(`http://127.0.0.1:${port}/dash`))!;
  const player = { headers: { "user-agent": "libmpv", range: "bytes=0-" } };
  const manifest = await (await fetch(address, player)).text();
  const parts = /<BaseURL>(.*)<\/BaseURL>/.exec(manifest)![1]!;
  assert.ok(parts.startsWith(new URL(address).origin));
  // Does what a player does for number 7: one template is resolved against the manifest's address,
  // the other against its BaseURL. The server answers with the path it was asked for, which shows
  // where each one led.
  const segments = [new URL("near/7.m4s", address), new URL("7.m4s", parts)];
  const answers = await Promise.all(segments.map(async (segment) => (await fetch(segment, player)).text()));
  assert.deepEqual(answers, ["/near/7.m4s", "/parts/7.m4s"]);
});

test("a server that is busy or breaks off gets another chance before its player hears of it", async () => {
  const address = (await open(`http://127.0.0.1:${port}/busy`))!;
  // A single fetch covers all three attempts; the broken connection and the 503 stay hidden from
  // the client.
  assert.equal(await (await fetch(address)).text(), "at last");
});

/** The address of a film in a gateway of its own, whose time `clock` tells. */
async function openAt(clock: FakeClock, url: string, t: TestContext): Promise<string> {
  // No cookies and no headers are needed here, but the clock is: the tests move it by hand instead
  // of waiting for real seconds.
  const gateway = new MediaGateway(http, { cookies: async () => [], rangeAsked: async () => {} }, clock);
  t.after(() => gateway.stop());
  return (await gateway.open({ url, headers: {}, userAgent: "test", storage: "" }))!;
}

test("a player soon hears of a server that says nothing, and waits for one that has given some of the film", async (t) => {
  const clock = new FakeClock();
  const address = await openAt(clock, `${local}/held`, t);
  /** Asks for the film. The server sends `beginning` at once, and the film after so many seconds. */
  const ask = async (seconds: number, beginning = "") => {
    held = Promise.withResolvers();
    const answer = fetch(address, { headers: { "user-agent": "libmpv" } });
    // Time may move only once the server has been asked; before that, the silence to be measured
    // might not have begun.
    const response = await held.promise;
    if (beginning) {
      response.write(beginning);
      // These are real milliseconds, for the beginning to reach the gateway while the fake clock
      // stands still.
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    await clock.advance(seconds * 1000);
    response.end("a film");
    const { status, statusText } = await answer;
    return status === 200 ? "played" : statusText;
  };
  // The order of these calls matters. Silence of 15 seconds ends a request as long as no film has
  // come, and a playlist's first line doesn't count. The request that takes 14 seconds delivers
  // some, so in the next one the timer at 15 seconds merely clears `isComing`, and the player
  // still gets its film after 44.
  assert.equal(await ask(15), SILENT_SERVER);
  assert.equal(await ask(15, "#EXTM3U\n"), SILENT_SERVER, "a playlist is no film");
  assert.equal(await ask(14), "played");
  assert.equal(await ask(44), "played");
});

test("a player soon hears of a server whose name the network loses", async (t) => {
  const clock = new FakeClock();
  const address = await openAt(clock, "http://lost.example/film", t);
  const isAsked = new Promise<void>((resolve) => {
    // The lookup never settles, and its call tells the test that the gateway has got that far, so
    // the clock isn't moved too early.
    t.mock.method(http, "lookUp", () => new Promise(() => resolve()));
  });
  const answer = fetch(address, { headers: { "user-agent": "libmpv" } });
  await isAsked;
  await clock.advance(15_000);
  assert.equal((await answer).statusText, SILENT_SERVER);
});

test("a player hears at once when the machine has slept and nothing more of the film will come", async (t) => {
  held = Promise.withResolvers();
  const answer = fetch((await open(`${local}/held`))!, { headers: { "user-agent": "libmpv" } });
  (await held.promise).write("half a film");
  const film = (await answer).text();
  // The wall clock now runs 300 seconds ahead of the monotonic one, as it does after a sleep. The
  // body is already being read, so the player notices by its breaking off.
  t.mock.method(Date, "now", () => performance.timeOrigin + performance.now() + 300_000);
  await assert.rejects(film);
});

/** How a download that names `target` hears that there is no answer; null when there is one. */
async function failureFor(address: string, target: string): Promise<string | null> {
  const response = await fetch(address, { headers: Object.fromEntries(headersForTarget(target)) });
  await response.bytes();
  return gatewayFailureOf([...response.headers]);
}

const local = `http://127.0.0.1:${port}`;
const films = "https://media.nimbrel.example/media";
const failures: [what: string, source: string, target: string, expected: string | null][] = [
  ["a redirect into this network", "http://media.example/to-local", "http://media.example/to-local", "private"],
  ["what a public playlist names in this network", "http://media.example/live.m3u8", `${local}/key`, "private"],
  ["what a public playlist names in the cloud", "http://media.example/live.m3u8", `${films}/b`, "private"],
  ["what the cloud's own playlist names there", `${films}/a`, `${films}/b`, null],
  ["what a local playlist names there", `${local}/live.m3u8`, `${local}/key`, null],
  ["what a media server at home names there", "http://nas.home/live.m3u8", `${local}/key`, null],
  ["a redirect that leads to itself", `${local}/circle`, `${local}/circle`, "redirects"],
  ["a redirect to another kind of address", `${local}/to-file`, `${local}/to-file`, "notWeb"],
  ["what isn't on the web", `${local}/live.m3u8`, "file:///etc/passwd", "notWeb"],
];
for (const [what, source, target, expected] of failures) {
  test(`a download hears what becomes of ${what}`, async () => {
    assert.equal(await failureFor((await open(source))!, target), expected);
  });
}

test("a download hears where redirects have led: its playlist's addresses count from there", async () => {
  const address = (await open(`${local}/moved`))!;
  const headers = Object.fromEntries(headersForTarget(`${local}/moved`));
  const response = await fetch(address, { headers });
  // A playlist's relative addresses have to be resolved against this address, not against the one
  // that was asked for.
  assert.equal(reachedUrlOf([...response.headers]), `${local}/film.mp4`);
  assert.equal(await response.text(), "0123456789");
});

test("only the server that a download came from gets the key to it", async () => {
  const address = (await open(`${local}/echo`))!;
  const ask = async (target: string) =>
    (await fetch(address, { headers: Object.fromEntries(headersForTarget(target)) })).text();
  assert.equal(await ask(`${local}/echo`), "secret");
  assert.equal(await ask(`http://localhost:${port}/echo`), "undefined");
});

test("only a page's own server hears of a film on which page it is, as in browsers", async () => {
  const headers = { referer: `${local}/watch?invitation=7` };
  const address = (await gateway.open({ url: `${local}/referer`, headers, userAgent: "test", storage: "" }))!;
  const ask = async (target: string) =>
    (await fetch(address, { headers: Object.fromEntries(headersForTarget(target)) })).text();
  assert.equal(await ask(`${local}/referer`), headers.referer);
  // Another origin learns the site alone; the path and the invitation in the query are cut off.
  assert.equal(await ask(`http://localhost:${port}/referer`), `${local}/`);
});

test("a player waits while a server can't be reached that was there, and a download hears of it", async () => {
  // Without kept connections, `close` below can finish and free the port.
  const late = createServer((_, response) => response.setHeader("connection", "close").end("late"));
  await new Promise<void>((resolve) => late.listen(0, "127.0.0.1", resolve));
  const latePort = (late.address() as AddressInfo).port;
  const address = (await open(`http://127.0.0.1:${latePort}/a`))!;
  // This success is what later makes the gateway wait: `another`, opened for the same address
  // after the server has gone, gets its 502 instead.
  await (await fetch(address)).text();
  await new Promise((resolve) => late.close(resolve));
  const another = (await open(`http://127.0.0.1:${latePort}/a`))!;
  assert.equal((await fetch(another)).status, 502);
  assert.equal(await failureFor(address, `http://127.0.0.1:${latePort}/a`), "unreachable");
  // Not awaited, since the server comes back on the same port only while this request is waiting.
  const waiting = fetch(address);
  await new Promise<void>((resolve) => late.listen(latePort, "127.0.0.1", resolve));
  assert.equal(await (await waiting).text(), "late");
  late.closeAllConnections();
  late.close();
});
