import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { servePages, type TestApp, TestEngine } from "../test-engine.node.ts";

const probe = `
  const canvas = typeof OffscreenCanvas === "undefined" ? null : new OffscreenCanvas(40, 40);
  const context = canvas.getContext("2d");
  for (let i = 0; i < 40; i++) { context.fillStyle = "rgb(" + i * 6 + ",100," + (250 - i * 6) + ")"; context.fillRect(i, 0, 1, 40); }
  const read = () => context.getImageData(0, 0, 40, 40).data.join();
  const report = {
    picture: read(), again: read(),
    zone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    languages: navigator.languages.join(), cores: navigator.hardwareConcurrency, memory: navigator.deviceMemory,
    native: String(Object.getOwnPropertyDescriptor(Object.getPrototypeOf(navigator), "hardwareConcurrency").get),
  };`;
const site = await servePages({
  "/": `<title>Start</title><script>${probe}
    report.screen = [screen.width, screen.height, screen.colorDepth, devicePixelRatio].join();
    report.layout = innerWidth;
    const worker = new Worker("/worker.js");
    worker.onmessage = (event) => { report.worker = event.data; document.title = "ready"; };
  </script>`,
  // It watches whatever is called or looked up, and tries all that it has seen on its own.
  "/spy": `<title>Spy</title><script>
    const { get } = Object.getOwnPropertyDescriptor(Navigator.prototype, "hardwareConcurrency");
    const seen = [];
    const watch = (owner, name) => {
      const native = owner[name];
      owner[name] = function (...args) { seen.push(this, ...args); return native.apply(this, args); };
    };
    for (const { prototype } of [Map, WeakMap]) for (const name of ["get", "has", "set"]) watch(prototype, name);
    watch(Reflect, "apply");
    for (const trap of ["get", "getOwnPropertyDescriptor"])
      Object.prototype[trap] = (target, name) => { seen.push(target); return target[name]; };
    String(get); get.name; navigator.hardwareConcurrency;
    delete Object.prototype.get;
    delete Object.prototype.getOwnPropertyDescriptor;
    const attempt = (call) => { try { return call(); } catch { return null; } };
    found = seen.flatMap((one) => [attempt(() => one.call(navigator)), attempt(() => one.get(get).call(navigator))]);
  </script>`,
  "/worker.js": (_, response) => {
    response.writeHead(200, { "content-type": "text/javascript" }).end(`${probe} postMessage(report)`);
  },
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

const document = JSON.stringify({
  id: "fp-1",
  timezone: "Asia/Shanghai",
  languages: ["zh-CN", "en"],
  fingerprint: {
    canvas: { noiseEnabled: true, noiseSeed: 7 },
    screen: { width: 412, height: 915, colorDepth: 24, devicePixelRatio: 2.625 },
    hardware: { concurrency: 3, deviceMemoryGb: 2 },
    uach: { platform: "Android", platformVersion: "15" },
  },
});

interface Report extends Record<string, unknown> {
  readonly picture: string;
  readonly again: string;
  readonly worker: Report;
}

test("pages and their workers see another device, in tabs from before and after, until it is taken back", async () => {
  const tab = await app.openTab();
  const look = async (): Promise<Report> => {
    await tab.load(`${site.origin}/`);
    await tab.until(() => tab.state.title === "ready");
    return (await tab.run("report")) as Report;
  };
  const real = await look();
  assert.equal(real.languages, "de-DE,de", "those of the app's person");

  await app.api.setIdentity(document);
  const open = await tab.run("[navigator.hardwareConcurrency, screen.height]");
  assert.deepEqual(open, [3, 915]);
  const shown = await look();
  for (const { zone, languages, cores, memory, native } of [shown, shown.worker]) {
    assert.deepEqual([zone, languages, cores, memory], ["Asia/Shanghai", "zh-CN,en", 3, 2]);
    assert.match(String(native), /\[native code\]/);
  }
  assert.equal(shown.screen, "412,915,24,2.625");
  assert.equal(shown.layout, real.layout);
  assert.notEqual(shown.picture, real.picture);
  assert.deepEqual([shown.again, shown.worker.picture], [shown.picture, shown.picture]);
  const hints = await tab.run("navigator.userAgentData?.platform ?? 'insecure'");
  assert.ok(hints === "Android" || hints === "insecure");

  await tab.load(`${site.origin}/spy`);
  assert.ok(!((await tab.run("found")) as unknown[]).includes(real.cores), "nobody sees through it");

  await app.api.setIdentity(null);
  assert.equal(await tab.run("navigator.hardwareConcurrency"), real.cores);
  const { worker, ...restored } = await look();
  assert.deepEqual({ ...restored, worker }, real);
});

test("reads are reported with the site that made them, but none of incognito tabs", async () => {
  assert.equal(await app.api.isHostTrusted(), true);
  assert.equal(await app.api.watchFingerprints(), true);
  const hidden = await app.openTab(null, true);
  await hidden.load(`${site.otherOrigin}/`);
  const tab = await app.openTab();
  await tab.load(`${site.origin}/`);
  const surfaces = new Set<string>();
  while (!surfaces.has("canvas_readback") || !surfaces.has("timezone")) {
    const [batch] = await app.next("onFingerprintBatch");
    for (const { surface, top_origin } of JSON.parse(batch)) {
      assert.equal(top_origin, site.origin);
      surfaces.add(surface);
    }
  }
});
