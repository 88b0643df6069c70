import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { servePages, type TestApp, TestEngine } from "../test-engine.node.ts";
import { siteOf } from "./site-of.ts";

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
const look = `function look() {
  const { platform, hardwareConcurrency, deviceMemory, languages } = navigator;
  const context = new OffscreenCanvas(40, 40).getContext("2d");
  for (let i = 0; i < 40; i++) { context.fillStyle = "rgb(" + i * 6 + ",100,90)"; context.fillRect(i, 0, 1, 40); }
  const picture = context.getImageData(0, 0, 40, 40).data.reduce((sum, value) => (sum * 31 + value) | 0);
  const { locale, timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return [platform, hardwareConcurrency, deviceMemory, languages, locale, timeZone, picture].join();
}`;
const scriptFile = (text: string) => (_: unknown, response: ServerResponse) => {
  response.writeHead(200, { "content-type": "text/javascript" }).end(text);
};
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
  "/worker.js": scriptFile(`${probe} postMessage(report)`),
  // It paints, and reads its pictures in every way.
  "/paint": `<title>Paint</title><script>
    const context = Object.assign(document.createElement("canvas"), { width: 400, height: 100 }).getContext("2d");
    const read = (...area) => new Uint32Array(context.getImageData(...area).data.buffer).join();
    async function paint() {
      context.fillStyle = "rgb(90,140,200)";
      context.fillRect(0, 0, 400, 100);
      const colors = new Set(read(0, 0, 400, 100).split(",")).size;
      let found = 0;
      for (let i = 0; i < 500; i++) {
        const [x, y, color] = [(i % 50) * 8, Math.floor(i / 50) * 10, [i % 256, 100 + (i >> 8), (i * 7) % 256]];
        context.fillStyle = "rgb(" + color + ")";
        context.fillRect(x, y, 8, 10);
        if (context.getImageData(x + 4, y + 5, 1, 1).data.slice(0, 3).join() === color.join()) found++;
      }
      for (let i = 0; i < 400; i++) {
        context.fillStyle = "hsl(" + i + " 60% 50%)";
        context.fillRect(i, 0, 1, 100);
      }
      const picture = read(0, 0, 400, 100);
      const pixels = Array.from({ length: 400 }, (_, x) => read(x, 50, 1, 1)).join();
      const image = new Image();
      const loaded = new Promise((resolve) => { image.onload = resolve; });
      image.src = context.canvas.toDataURL();
      await loaded;
      context.drawImage(image, 0, 0);
      const agree = [pixels === read(0, 50, 400, 1), read(0, 0, 400, 100) === picture];
      return { colors, found, agree, picture };
    }
    paint().then((result) => { painted = result; document.title = "ready"; });
  </script>`,
  // Every place where a site's scripts can run tells what it sees.
  "/everywhere": `<title>Everywhere</title><body><script>${look}
    const seen = { page: look() };
    const put = ({ data }) => {
      if (!Array.isArray(data)) return;
      seen[data[0]] = data[1];
      if (Object.keys(seen).length === 8) document.title = "ready";
    };
    addEventListener("message", put);
    new Worker("/look.js?worker").onmessage = put;
    new SharedWorker("/look.js?shared").port.onmessage = put;
    navigator.serviceWorker.onmessage = put;
    navigator.serviceWorker.register("/look.js?service");
    navigator.serviceWorker.ready.then(({ active }) => active.postMessage(0));
    const open = (changes) => document.body.appendChild(Object.assign(document.createElement("iframe"), changes));
    const answer = (name) => "<script>" + look + ";top.postMessage(['" + name + "', look()], '*')<\\/script>";
    const empty = open({}).contentWindow;
    seen.empty = empty.eval("(" + look + ")()");
    open({ src: "/frame?same" });
    open({ src: "//localhost:" + location.port + "/frame?other" });
    open({ sandbox: "allow-scripts", srcdoc: answer("sandboxed") });
  </script>`,
  "/frame": `<script>${look}; top.postMessage([location.search.slice(1), look()], "*")</script>`,
  "/look.js": scriptFile(`${look}
    const seen = [location.search.slice(1), look()];
    onconnect = ({ ports }) => ports[0].postMessage(seen);
    onmessage = ({ source }) => source.postMessage(seen);
    if (seen[0] === "worker") postMessage(seen);`),
  // It looks for signs that somebody stands before the browser's functions.
  "/guard": `<title>Guard</title><body><script>
    const { get } = Object.getOwnPropertyDescriptor(Navigator.prototype, "hardwareConcurrency");
    const failure = (call) => {
      try { return String(call()); } catch ({ stack }) { return stack.replaceAll(/ \\(?http.*/g, " page"); }
    };
    const frame = document.body.appendChild(document.createElement("iframe")).contentWindow;
    Error.stackTraceLimit = 2;
    signs = [
      frame.Function.prototype.toString.call(get),
      failure(() => Object.setPrototypeOf(get, Object.create(get))),
      failure(() => Reflect.setPrototypeOf(get, Object.create(get))),
      failure(() => get.call({})),
      failure(() => Function.prototype.toString.call({})),
      failure(() => Object.create(get).toString()),
      failure(() => new get()),
      failure(() => class extends get {}),
    ];
  </script>`,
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

const addresses: [address: string, site: string | null][] = [
  ["https://WWW.Example.com.:8443/a@b", "example.com"],
  ["http://me:secret@example.com", "example.com"],
  ["http://[::1]:80", "::1"],
  ["about:blank", ""],
  ["null", ""],
  ["chrome-extension://abc", null],
  ["http://notes.nimbrel.localhost/notes/", null],
];
for (const [address, expected] of addresses) {
  test(`whose site is ${address}`, () => assert.equal(siteOf(address), expected));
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

test("painting, picking and saving pictures works, and no two sites read the same one", async () => {
  await app.api.setIdentity(document);
  const tab = await app.openTab();
  const pictures = new Set();
  for (const origin of [site.origin, site.otherOrigin, site.origin]) {
    await tab.load(`${origin}/paint`);
    await tab.until(() => tab.state.title === "ready");
    const { picture, ...rest } = (await tab.run("painted")) as Report;
    assert.deepEqual(rest, { colors: 1, found: 500, agree: [true, true] });
    pictures.add(picture);
  }
  assert.equal(pictures.size, 2);
});

test("all frames and workers of a tab see one device: the real one where that is allowed", async () => {
  await app.api.setIdentity(null);
  const tab = await app.openTab();
  const look = async () => {
    await tab.load(`${site.origin}/everywhere`);
    await tab.until(() => tab.state.title === "ready");
    const seen = Object.entries((await tab.run("seen")) as Report);
    // The service worker lives on from visit to visit.
    return new Set(seen.filter(([name]) => name !== "service").map(([, device]) => device));
  };
  const real = await look();
  assert.equal(real.size, 1);
  await app.api.setIdentity(document);
  const shown = await look();
  assert.match([...shown].join(" and "), /^Linux armv81,3,2,zh-CN,en,zh-CN,Asia\/Shanghai,-?\d+$/);

  await app.api.setAllowedSites(["127.0.0.1"], true);
  assert.deepEqual(await look(), shown, "that was for incognito tabs");
  const hidden = await app.openTab(null, true);
  await hidden.load(`${site.origin}/frame`);
  assert.equal(await hidden.run("look()"), [...real][0]);
  await app.api.setAllowedSites(["127.0.0.1"], false);
  assert.equal(await tab.run("look()"), [...real][0], "at once");
  assert.deepEqual(await look(), real);
  await app.api.setAllowedSites([], false);
});

test("sites find no sign of somebody before the browser's functions", async () => {
  const tab = await app.openTab();
  const look = async () => {
    await tab.load(`${site.origin}/guard`);
    return tab.run("signs");
  };
  await app.api.setIdentity(document);
  const shown = await look();
  await app.api.setIdentity(null);
  const bare = await app.openTab();
  await bare.load(`${site.origin}/guard`);
  assert.deepEqual(shown, await bare.run("signs"));
});

test("reads are reported with the site that made them, and those of incognito tabs as such", async () => {
  assert.equal(await app.api.isHostTrusted(), true);
  assert.equal(await app.api.watchFingerprints(), true);
  const hidden = await app.openTab(null, true);
  await hidden.load(`${site.otherOrigin}/`);
  const tab = await app.openTab();
  const untilRead = async (wanted: string, incognito?: true) => {
    for (;;) {
      const [batch] = await app.next("onFingerprintBatch");
      const reads = JSON.parse(batch) as { surface: string; top_origin: string; incognito?: true }[];
      for (const read of reads) assert.equal(read.top_origin, read.incognito ? site.otherOrigin : site.origin);
      if (reads.some((read) => read.surface === wanted && read.incognito === incognito)) return;
    }
  };
  await untilRead("canvas_readback", true);
  await tab.load(`${site.origin}/`);
  await untilRead("canvas_readback");
  const worker = `setTimeout(() => navigator.deviceMemory, 10)`;
  await tab.run(`new Worker(URL.createObjectURL(new Blob([${JSON.stringify(worker)}]))); 0`);
  await untilRead("device_memory");
});
