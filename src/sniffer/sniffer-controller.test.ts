/*
 * Tests the sniffer with real stores in a test folder, but with a fake engine and a fake clock, so
 * that each test decides when events come and time passes. `openSniffer` wires everything together
 * and returns helpers: `show` brings a document and its films into a tab, `load` reports a single
 * request, and `found` reads the resulting list. The tests then compare that list, the calls that
 * the engine has noted or the files on the disk. The playlist test adds a real server and gateway,
 * because there the bytes have to travel.
 */
import assert from "node:assert/strict";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { MediaGateway } from "../../host/engine/media/media-gateway.node.ts";
import { servePages, type TestPage } from "../../host/engine/test-engine.node.ts";
import { ResourceReport, SniffFrame } from "../platform/engine/engine-messages.ts";
import { NodeHttpClient } from "../platform/http.node.ts";
import { openTestPlatform, type TestPlatform } from "../platform/test-platform.node.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { RecentMedia } from "./recent-media.ts";
import { SnifferController } from "./sniffer-controller.ts";
import { SnifferHost } from "./sniffer-host.ts";
import { SnifferSettings } from "./sniffer-settings.ts";

// Failures are wanted here.
setLineSink(() => {});

const site = "https://films.example";
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Passing the platform and clock of an earlier call opens the same files again at a later time,
 * like a restart of the app.
 */
async function openSniffer(t: TestContext, platform: TestPlatform = openTestPlatform(t), clock = new FakeClock()) {
  const engine = new FakeEngine();
  const lifecycle = new AppLifecycle();
  const { files, http } = platform;
  const store = { files, clock, lifecycle };
  const fileOf = (name: string) => path.join(platform.folder, name);
  const settings = await SnifferSettings.open(fileOf("settings.json"), store);
  const recent = await RecentMedia.open(fileOf("recent.json"), store);
  const host = new SnifferHost({ engine: engine.host, settings: { meteredDownloadPrompt: true } });
  const sniffer = new SnifferController({
    engine: engine.host,
    http,
    clock,
    settings,
    recent,
    host,
    reportMask: 3,
  });
  const tabs = new TabManager({ host: engine.host, database: new NotedDatabase(), thumbnails: noPictures, clock });
  // Bound while there are no tabs yet, so each tab of a test is seen from its creation on.
  sniffer.bindTabs(tabs);

  /** Shows a document that loads these films. */
  const show = async (id: bigint, documentId: string, ...films: string[]) => {
    // All documents share the frame "f": `documentId` alone tells them apart.
    const frame = {
      frameId: "f",
      parentFrameId: null,
      documentId,
      url: "",
      isTopFrame: true,
      event: "",
      navigationId: null,
    };
    // The order counts: first the document is announced, then the tab gets its address, and then
    // come the requests that name this document.
    await engine.events.onSniffFrame(id, new SniffFrame(frame));
    await engine.show(id, { url: `${site}/${documentId}`, title: documentId });
    for (const film of films) await load(id, documentId, film);
    // The fake clock stands still otherwise. Whatever waits for up to 300 ms has had its turn when
    // `show` returns.
    await clock.advance(300);
  };
  const load = (id: bigint, documentId: string, film: string, mimeType = "video/mp4") =>
    engine.events.onResourceReport(
      id,
      new ResourceReport({
        url: film.includes(":") ? film : `${site}/${film}`,
        method: "GET",
        statusCode: 200,
        mimeType,
        contentLength: 0,
        requestHeaders: new Map(),
        isMainFrame: false,
        failed: false,
        protectedMedia: false,
        resourceType: "Media",
        requestId: film,
        initiator: null,
        frameId: null,
        documentId,
        isTopFrame: true,
        fromServiceWorker: false,
        totalLength: 10 ** 7,
        navigationId: null,
      }),
    );
  const found = (tab = tabs.current) => sniffer.mediaOf(tab).map(({ item }) => item.url.replace(`${site}/`, ""));
  return { platform, clock, engine, lifecycle, settings, recent, host, sniffer, tabs, show, load, found };
}

test("a tab is listened to before its first page loads, until the browser page goes", async (t) => {
  const { engine, tabs, sniffer, clock } = await openSniffer(t);
  await tabs.newTab({ url: site });
  // The whole list is compared, so the mask has to be set between creating the tab and loading:
  // set later, it could miss the first requests.
  assert.deepEqual(engine.takeCalls(), ["createTab(null, false)", "1.setRequestReportMask(3)", `1.loadUrl(${site})`]);
  sniffer.unbindTabs();
  await clock.advance(0);
  assert.deepEqual(engine.takeCalls(), ["1.setRequestReportMask(0)"]);
});

test("the list belongs to the page that is shown, also after going back", async (t) => {
  const { tabs, show, load, found, engine, clock } = await openSniffer(t);
  const { id } = await tabs.newTab();
  await show(id, "one", "a.mp4");
  await show(id, "two", "b.mp4");
  assert.deepEqual(found(), ["b.mp4"]);
  // No film is reported this time, so "a.mp4" can come only from what was kept for the document
  // "one".
  await show(id, "one");
  assert.deepEqual(found(), ["a.mp4"]);
  // Many sites only change their address, and load what comes next a moment before.
  await clock.advance(5000);
  // The request still names the document "one", and no new frame is announced: just the address
  // changes. The film from over 5000 ms ago has to go, the one loaded right before has to stay.
  await load(id, "one", "next.mp4");
  await engine.show(id, { url: `${site}/next` });
  await clock.advance(300);
  assert.deepEqual(found(), ["next.mp4"]);
});

test("what was found stays listed for seven days, but nothing of incognito tabs and switched off sites", async (t) => {
  const first = await openSniffer(t);
  const { tabs, show, settings, recent, lifecycle, platform, clock } = first;
  const open = async (incognito: boolean) => (await tabs.newTab({ incognito })).id;
  await show(await open(false), "seen", "seen.mp4");
  await show(await open(true), "secret", "secret.mp4");
  // The last argument is for incognito: switching off there must leave ordinary tabs alone, and be
  // forgotten once the incognito tab is closed.
  settings.switchAt(`${site}/secret`, false, true);
  assert.equal(settings.isOnAt(site, false), true);
  await tabs.closeTab(tabs.current!);
  assert.equal(settings.isOnAt(site, true), true);
  settings.switchAt("https://www.films.example/", false, false);
  await show(await open(false), "off", "off.mp4");
  // The files are read next, so what the stores have merely scheduled must be written by now.
  await lifecycle.pause();

  const titles = (media: RecentMedia) => media.media.map(({ item }) => item.title);
  const files = await Promise.all(
    ["settings", "recent"].map((name) => platform.files.readText(`${platform.folder}/${name}.json`)),
  );
  assert.doesNotMatch(files.join(), /secret|off\.mp4/);
  clock.setNow(clock.now() + 6 * DAY_MS);
  const second = await openSniffer(t, platform, clock);
  assert.deepEqual([titles(second.recent), second.settings.isOnAt(site, false)], [["seen"], false]);
  // 6 + 2 days make 8, more than the 7 that are kept. Both instances share the clock and drop the
  // entry as it is read.
  clock.setNow(clock.now() + 2 * DAY_MS);
  assert.deepEqual([titles(second.recent), titles(recent)], [[], []]);
});

test("a playlist that comes as mere bytes is asked for once, as its page would", async (t) => {
  // "hd.m3u8" is relative and the first address redirects: only resolved against the reached
  // address does it give "/b/hd.m3u8" and not "/hd.m3u8".
  const pages: Record<string, TestPage> = {
    "/a.m3u8": (_, response) => response.writeHead(302, { location: "/b/a.m3u8" }).end(),
    "/b/a.m3u8": "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=8,RESOLUTION=1280x720\nhd.m3u8",
    "/b/hd.m3u8": "#EXTM3U\n#EXTINF:60,\n1.ts\n#EXT-X-ENDLIST",
    "/endless.m3u8": (_, response) => {
      response.write("#EXTM3U\n");
      // Each write is 16 × 10,000 = 160,000 bytes, so the 33rd passes the 5 MiB that
      // `readPlaylist` accepts. The answer never ends by itself.
      const text = "#EXTINF:1,\na.ts\n".repeat(10_000);
      const timer = setInterval(() => response.write(text), 1);
      // Without this the timer would go on after the reader has hung up, and keep the process
      // alive.
      response.on("close", () => clearInterval(timer));
    },
  };
  const server = await servePages(pages);
  const http = new NodeHttpClient();
  const gateway = new MediaGateway(http, { cookies: async () => [], rangeAsked: async () => {} });
  // The gateway stops before the client that it sends with, and the server goes last.
  t.after(() =>
    gateway
      .stop()
      .then(() => http.close())
      .then(() => server.close()),
  );
  const { engine, tabs, show, load, sniffer, clock } = await openSniffer(t);
  engine.answers.createMediaUrl = (_, url, headers) =>
    gateway.open({ url, headers: Object.fromEntries(headers ?? []), userAgent: "", storage: "" });
  const tab = await tabs.newTab();
  await show(tab.id, "one");
  const until = async (isSo: () => boolean) => {
    // Real sockets don't follow the fake clock: `setImmediate` lets the network work, then 300 ms
    // of fake time let waiting timers run.
    for (; !isSo(); await clock.advance(300)) await new Promise(setImmediate);
  };
  for (const name of ["a", "endless"])
    await load(tab.id, "one", `${server.origin}/${name}.m3u8`, "application/octet-stream");
  await until(() => sniffer.mediaOf(tab).length === 2);
  await sniffer.inspect(tab);
  const film = () => sniffer.mediaOf(tab).find(({ item }) => item.qualities[0]!.lines === 720)?.item;
  // The 60 seconds stand in "hd.m3u8" alone, so this holds only once the playlist of the quality
  // has been read too.
  await until(() => film()?.seconds === 60);
  // Sorted, as the two playlists may be fetched in either order. A second request for the same
  // address would make the list longer and fail.
  assert.deepEqual(server.requests.toSorted(), ["/a.m3u8", "/b/a.m3u8", "/b/hd.m3u8", "/endless.m3u8"]);
});

test("the engine takes files that the downloads don't, or says so", async (t) => {
  const { engine, tabs, show, sniffer, host } = await openSniffer(t);
  const tab = await tabs.newTab();
  await show(tab.id, "one", "a.mp4");
  const { item } = sniffer.mediaOf(tab)[0]!;
  const medium = { item, quality: item.qualities[0]!, tab };
  // Empties the notes of opening and showing, since the pattern below wants `startDownload` as the
  // first call.
  engine.takeCalls();
  await host.downloadLocally(medium);
  // The file is named after the title "one", not after "a.mp4" in the address.
  assert.match(
    engine.takeCalls().join(),
    /^startDownload\(DownloadRequest\(url: https:\/\/films.example\/a.mp4,.*one.mp4/,
  );
  // An engine that answers false throws nothing itself, so the host has to turn that into an
  // error.
  engine.answers.startDownload = () => false;
  await assert.rejects(host.downloadLocally(medium), /system downloader rejected/);
});
