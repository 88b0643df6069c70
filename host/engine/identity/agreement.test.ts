import assert from "node:assert/strict";
import type { IncomingMessage, ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { nearestRegion, type RegionSpec } from "../../../src/platform/engine/regions.ts";
import { servePages, type TestApp, TestEngine } from "../test-engine.node.ts";

interface Device {
  readonly zone: string;
  readonly hour: number;
  readonly languages: string;
  readonly system: string;
  readonly cores: number;
  readonly memory: number;
  /** Workers have no screen. */
  readonly ratio?: number;
}

/** What pages and their servers are told, by who tells it and when. */
const told = new Map<string, Device>();
/** What the server has heard when it was asked for the page. */
let heardFirst: Partial<Device> = {};
let news = Promise.withResolvers<void>();

const read = `() => {
  const { languages, userAgentData, hardwareConcurrency: cores, deviceMemory: memory } = navigator;
  const { timeZone: zone } = Intl.DateTimeFormat().resolvedOptions();
  const device = { zone, hour: new Date(0).getHours(), languages: languages.join(), cores, memory };
  return JSON.stringify({ ...device, system: userAgentData.platform, ratio: globalThis.devicePixelRatio });
}`;
const page = (name: string) => `<title>${name}</title><script>
  const tell = (when) => navigator.sendBeacon("/told?${name} " + when, (${read})());
  tell("at once");
  addEventListener("load", () => tell("later"));
  new Worker("/worker.js?${name}");
</script>`;
const send = (response: ServerResponse, type: string, text: string) =>
  response.writeHead(200, { "content-type": type }).end(text);

const site = await servePages({
  "/": (request, response) => {
    heardFirst = heardBy(request);
    const port = request.headers.host!.split(":")[1];
    send(response, "text/html", `${page("page")}<iframe src="//localhost:${port}/frame"></iframe>`);
  },
  "/links": `<title>Links</title><a href="/" target="_blank" style="position: fixed; inset: 0">open</a>`,
  "/frame": (_, response) => send(response, "text/html", page("frame")),
  "/worker.js": ({ url }, response) => {
    const report = `fetch("/told?${url!.split("?")[1]} worker", { method: "POST", body: (${read})() })`;
    send(response, "text/javascript", report);
  },
  "/told": async (request, response) => {
    const who = decodeURIComponent(request.url!.split("?")[1]!);
    const device = JSON.parse((await request.toArray()).join("")) as Device;
    told.set(who, device);
    told.set(`the server of: ${who}`, { ...device, ...heardBy(request) });
    response.end();
    news.resolve();
  },
});

/** What a server can know of the device, as far as it was told. */
function heardBy({ headers }: IncomingMessage): Partial<Device> {
  const system = headers["sec-ch-ua-platform"];
  const heard = {
    languages: headers["accept-language"]?.replace(/;q=[\d.]+/g, ""),
    system: system === undefined ? undefined : JSON.parse(String(system)),
  };
  return Object.fromEntries(Object.entries(heard).filter(([, value]) => value !== undefined));
}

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

/** The one device that page, frame, workers and servers are told of. */
async function toldDevice(): Promise<Device> {
  while (told.size < 12) {
    news = Promise.withResolvers();
    await news.promise;
  }
  const devices = new Map<string, string[]>();
  const page = told.get("page at once")!;
  told.set("the server, first", { ...page, ...heardFirst });
  for (const [who, { ratio = page.ratio, ...device }] of told) {
    const text = JSON.stringify({ ...device, ratio });
    devices.set(text, [...(devices.get(text) ?? []), who]);
  }
  assert.equal(devices.size, 1, JSON.stringify([...devices], null, 1));
  return page;
}

const fingerprint = {
  screen: { width: 412, height: 915, colorDepth: 24, devicePixelRatio: 2.625 },
  hardware: { concurrency: 3, deviceMemoryGb: 2 },
  uach: { platform: "Android", platformVersion: "15" },
};
const tokyo: RegionSpec = { tz: "Asia/Tokyo", languages: ["ja-JP", "en"] };
const here: RegionSpec = { tz: Intl.DateTimeFormat().resolvedOptions().timeZone, languages: ["de-DE", "de"] };
const inTokyo = { timezone: tokyo.tz, languages: tokyo.languages };
const identities: [what: string, document: object | null, isFixed: boolean, allowed: string[], region: RegionSpec][] = [
  ["standard protection", { id: "auto" }, false, [], here],
  ["strict protection", { id: "auto", ...inTokyo }, false, [], nearestRegion("de")!],
  ["a fixed identity", { id: "fp-1", ...inTokyo }, true, [], tokyo],
  [
    "a site that may see the real device, with strict protection",
    { id: "auto", ...inTokyo },
    false,
    ["127.0.0.1"],
    here,
  ],
  ["a site that may see the real device, with a fixed identity", { id: "fp-1", ...inTokyo }, true, ["127.0.0.1"], here],
  ["no protection, with the cookies of a fixed identity", null, true, [], here],
];
for (const [what, document, isFixed, allowed, region] of identities) {
  test(`page, frame, workers and servers are told of one device: ${what}`, async () => {
    told.clear();
    await app.storages.use(isFixed ? "0a".repeat(32) : "", isFixed ? tokyo : null);
    await app.api.setAllowedSites(allowed, false);
    await app.api.setIdentity(document && JSON.stringify({ ...document, fingerprint }));
    const tab = await app.openTab();
    await app.api.showTab(tab.id);
    await tab.load(`${site.origin}/`);
    const { zone, languages, memory } = await toldDevice();
    assert.deepEqual([zone, languages], [region.tz, region.languages.join()]);
    assert.equal(memory === 2, document !== null && allowed.length === 0);
    await app.api.closeTab(tab.id);
  });
}

test("what a site in desktop mode opens in a new tab is told of one device, and its workers live", async () => {
  await app.storages.use("");
  await app.api.setAllowedSites([], false);
  await app.api.setIdentity(JSON.stringify({ id: "auto", fingerprint }));
  const desktop = await app.openTab();
  await app.api.showTab(desktop.id);
  await desktop.api.setDesktopMode(true);
  await desktop.load(`${site.origin}/links`);
  told.clear();
  app.tap(50, 50);
  const [, url] = await app.next("onNewTabRequested");
  const opened = await app.openTab(url);
  assert.equal((await toldDevice()).system, "Android");
  const worker = `new Worker(URL.createObjectURL(new Blob(["setTimeout(() => postMessage('lives'), 300)"])))`;
  const life = `new Promise((resolve) => { ${worker}.onmessage = ({ data }) => resolve(data) })`;
  assert.equal(await opened.outcome(life), "lives");
});
