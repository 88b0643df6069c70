/*
 * Runs the engine against a small site and checks what the app learns of its pages: calls over the
 * host bridge, reports of requests and texts, addresses for the player, and protected media. The
 * tests share one engine and one app, started in `before`, and open tabs of their own. The media
 * test opens another app on the same engine, because it has to close it.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { ResourceReport } from "../../../src/platform/engine/engine-messages.ts";
import { servePages, type TestApp, TestEngine } from "../test-engine.node.ts";
import { BODIES, REPORTS } from "./resource-reports.node.ts";

/** The beginning of a film whose pictures are encrypted: what a player needs to know of its one track. */
const protectedFilm = Buffer.from(
  "GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQRChYECGFOAZwH/////////FUmpZo8q17GDD0JATYCBYVdBgWEWVK5rz67N14EBc8WBAYOBAYaFVl9WUDhtgLBiQK1QMYEAUDKBAVAzgQFQNZ5H4YEFR+KQBwcHBwcHBwcHBwcHBwcHB0fnhEfogQHgh7CCAUC6gfA=",
  "base64",
);

/**
 * The playlist is fetched inside a frame, so that its report can differ from that of the main
 * document. "/watch" hands its film to the player through a `MediaSource`, so the player never
 * sees the film's own address.
 */
const site = await servePages({
  "/": "<title>Start</title><script>hostNotes?.save({ id: 1 }, 'two')</script><iframe src=/frame></iframe>",
  "/frame": `<script>
    const headers = { "x-long": "a".repeat(9000), "x-note": "1" };
    fetch("/list.m3u8", { headers }).then((r) => r.text());
  </script>`,
  "/list.m3u8": (_, response) => {
    response.writeHead(200, { "content-type": "application/vnd.apple.mpegurl", "content-length": 7 }).end("#EXTM3U");
  },
  "/film": ({ headers }, response) => {
    // Sends back the cookie, the referrer and whether the browser calls itself mobile, so that a
    // test can read from the answer what the engine sent.
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify([headers.cookie ?? "", headers.referer ?? "", /Mobile/.test(headers["user-agent"]!)]));
  },
  "/watch": `<video></video><script>onload = async () => {
    const video = document.querySelector("video");
    const source = new MediaSource();
    video.src = URL.createObjectURL(source);
    await new Promise((resolve) => { source.onsourceopen = resolve });
    const part = await (await fetch("/protected.webm")).arrayBuffer();
    source.addSourceBuffer('video/webm; codecs="vp8"').appendBuffer(part);
  }</script>`,
  "/protected.webm": (_, response) => response.writeHead(200, { "content-type": "video/webm" }).end(protectedFilm),
  "/asks": "<title>no</title><script>typeof hostNotes === 'undefined' || (document.title = 'yes')</script>",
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

test("only pages of the listed origins reach the app, with the origin that the browser knows", async () => {
  const tab = await app.openTab();
  assert.equal(await tab.api.setHostBridge("hostNotes", [site.origin]), true);
  await tab.load(`${site.origin}/`);
  await tab.until(() => tab.events.some(([name]) => name === "onHostBridgeCall"));
  const call = tab.events.find(([name]) => name === "onHostBridgeCall");
  assert.deepEqual(call, ["onHostBridgeCall", "hostNotes", "save", site.origin, '[{"id":1},"two"]']);

  // The bridge has just worked in this tab, so a title that stays "no" comes from the unlisted
  // origin and not from a bridge that wasn't ready.
  await tab.load(`${site.otherOrigin}/asks`);
  assert.equal(tab.state.title, "no");
  await tab.load(`${site.origin}/asks`);
  await tab.until(() => tab.state.title === "yes");
  const incognito = await app.openTab(null, true);
  assert.equal(await incognito.api.setHostBridge("hostNotes", [site.origin]), false);
});

test("requests and text bodies are reported, frames included, until the mask is off", async () => {
  const tab = await app.openTab();
  await tab.api.setRequestReportMask(REPORTS | BODIES);
  await tab.load(`${site.origin}/`);
  const reports: ResourceReport[] = [];
  while (!reports.some(({ url }) => url.endsWith(".m3u8"))) reports.push((await app.next("onResourceReport"))[1]);
  assert.deepEqual([reports[0]!.url, reports[0]!.isMainFrame, reports[0]!.statusCode], [`${site.origin}/`, true, 200]);
  const playlist = reports.at(-1)!;
  // The length is the one in the server's header, and `isTopFrame` is false because the request
  // came from the frame. The next check shows that the header of 9000 letters was left out while
  // the short one stayed.
  assert.deepEqual(
    [playlist.mimeType, playlist.contentLength, playlist.isTopFrame, playlist.requestHeaders.get("x-note")],
    ["application/vnd.apple.mpegurl", 7, false, "1"],
  );
  assert.equal(playlist.requestHeaders.has("x-long"), false);
  // A body is sent after its request has finished, apart from the report; the request's id is what
  // ties the two together.
  let body = (await app.next("onSniffBody"))[1];
  while (body.requestId !== playlist.requestId) body = (await app.next("onSniffBody"))[1];
  assert.deepEqual([body.text, body.truncated], ["#EXTM3U", false]);

  await tab.api.setRequestReportMask(0);
  await tab.load(`${site.origin}/asks`);
  // "/asks" is a document, and documents are reported whatever their type, so it is missing here
  // because of the mask and not because of the filter for other types.
  assert.ok(!app.seen("onResourceReport").some(([, report]) => report.url.endsWith("/asks")));
});

test("the player gets a page's media as the page would, until the app's run ends", async () => {
  const run = engine.openApp();
  const tab = await run.openTab();
  await tab.load(`${site.origin}/asks`);
  // Gives the ordinary storage a cookie, by which the two media addresses can be told apart below.
  await tab.run("document.cookie = 'id=7'");
  await run.api.setMediaRangeReports(true);
  const film = `${site.origin}/film`;
  const ofTab = (await run.api.createMediaUrl(tab.id, film, null))!;
  const ofIncognito = (await run.api.createMediaUrlForPartition("incognito", film, new Map([["Referer", "x"]])))!;
  const player = { headers: { "user-agent": "libmpv", range: "bytes=5-" } };
  // The tab's cookie goes along, and the player's own name is replaced by a mobile browser's. The
  // incognito address gives no cookie, but the referrer it was made with.
  assert.deepEqual(await (await fetch(ofTab, player)).json(), ["id=7", "", true]);
  assert.deepEqual(await run.next("onMediaRangeRequested"), [film, 5]);
  assert.deepEqual(await (await fetch(ofIncognito)).json(), ["", "x", true]);
  assert.equal(await run.api.revokeMediaUrl(ofIncognito), true);
  await run.close();
  // The first address ends with the app's run, the second had been revoked before.
  assert.deepEqual([(await fetch(ofTab)).status, (await fetch(ofIncognito)).status], [404, 404]);
});

test("copy-protected media are told as soon as they are played", async () => {
  const tab = await app.openTab();
  // Nobody plays films in a tab that can't be seen.
  await app.api.showTab(tab.id);
  await tab.api.setRequestReportMask(REPORTS);
  await tab.load(`${site.origin}/watch`);
  const told: boolean[] = [];
  while (!told.includes(true)) {
    const [, report] = await app.next("onResourceReport");
    if (report.url.endsWith(".webm")) told.push(report.protectedMedia);
  }
  // The film is first reported when its answer arrives, before the player has read its tracks.
  // Once these turn out to be encrypted, there is no http address to go by, so the media
  // remembered for the page are reported again, now as protected.
  assert.deepEqual(told, [false, true]);
});
