import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { encodeViewMessage } from "../../../src/platform/engine/view/view-messages.ts";
import { servePages, type TestApp, TestEngine } from "../test-engine.node.ts";
import { siteOf } from "./site-of.injected.ts";

const probe = `
  const canvas = typeof OffscreenCanvas === "undefined" ? null : new OffscreenCanvas(40, 40);
  const context = canvas.getContext("2d");
  context.fillText("letters", 1, 20);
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
  context.fillText("letters", 1, 20);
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
  // It draws letters and makes sound, and looks whether what it has made itself comes back.
  "/studio": `<title>Studio</title><script>
    function paint(draw) {
      const context = new OffscreenCanvas(256, 64).getContext("2d");
      draw(context);
      return context.getImageData(0, 0, 256, 64).data.join();
    }
    async function play(connect) {
      const context = new OfflineAudioContext(1, 4096, 44100);
      connect(context).connect(context.destination);
      return (await context.startRendering()).getChannelData(0);
    }
    function start(node) {
      node.start();
      return node;
    }
    async function make() {
      const heights = new ImageData(256, 64);
      for (let i = 0; i < heights.data.length; i++) heights.data[i] = i % 4 === 3 ? 255 : (i * 31) >> 4;
      const recording = Float32Array.from({ length: 4096 }, (_, i) => (i * 16 - 32768) / 32768);
      const played = await play((context) => {
        const buffer = context.createBuffer(1, 4096, 44100);
        buffer.copyToChannel(recording, 0);
        return start(new AudioBufferSourceNode(context, { buffer }));
      });
      const ring = (context) => start(new OscillatorNode(context, { type: "square" }));
      const tone = await play(ring);
      const loud = await play((context) => ring(context).connect(new GainNode(context, { gain: 2 ** 30 })));
      const constant = await play((context) => start(new ConstantSourceNode(context, { offset: 0.15 })));
      return {
        text: paint((context) => context.fillText("Black letters on a clear ground", 5, 30)),
        tone: tone.join(),
        loud: loud.join(),
        isPictureExact: paint((context) => context.putImageData(heights, 0, 0)) === heights.data.join(),
        isRecordingExact: played.join() === recording.join(),
        constant: constant[100],
      };
    }
  </script>`,
  "/screen": `<meta name="viewport" content="width=device-width"><title>Screen</title><body><script>
    const look = () => [screen.width, screen.height, devicePixelRatio].join();
    if (parent !== window) parent.postMessage(look(), "*");
    else {
      seen = [look()];
      const put = (what) => { if (seen.push(what) === 3) document.title = "ready"; };
      onmessage = ({ data }) => put(data);
      const box = document.body.appendChild(document.createElement("canvas"));
      box.style = "width: 80px";
      new ResizeObserver(([entry]) => put(entry.devicePixelContentBoxSize[0].inlineSize / devicePixelRatio)).observe(box);
      document.body.appendChild(document.createElement("iframe")).src = "//localhost:" + location.port + "/screen";
    }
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
    const context = document.createElement("canvas").getContext("2d");
    const broken = { toString() { throw new TypeError("the page's own"); } };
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
      failure(() => context.fillText(Symbol(), 1, 2)),
      failure(() => context.fillText(broken, 1, 2)).split("\\n", 2),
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
    audio: { noiseEnabled: true, noiseSeed: 7 },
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

test("letters and made sound differ from site to site, and what a page has made itself comes back exactly", async () => {
  await app.api.setIdentity(null);
  const tab = await app.openTab();
  const seen = { text: new Set(), tone: new Set(), loud: new Set() };
  const look = async (origin: string) => {
    await tab.load(`${origin}/studio`);
    const { text, tone, loud, ...rest } = (await tab.outcome("make()")) as Record<"text" | "tone" | "loud", string>;
    assert.deepEqual(rest, { isPictureExact: true, isRecordingExact: true, constant: Math.fround(0.15) });
    seen.text.add(text);
    seen.tone.add(tone);
    seen.loud.add(loud);
    return tone.split(",").map(Number);
  };
  const real = await look(site.origin);
  await app.api.setIdentity(document);
  for (const origin of [site.origin, site.otherOrigin, site.origin]) {
    const tone = await look(origin);
    assert.ok(
      tone.every((sample, at) => Math.abs(sample) <= Math.abs(real[at]!)),
      "nothing gets louder",
    );
  }
  assert.deepEqual([seen.text.size, seen.tone.size, seen.loud.size], [3, 3, 3]);
});

const views: [what: string, width: number, height: number, screen: string][] = [
  ["a narrow phone", 360, 640, "360,915,2.625"],
  ["a phone on its side", 640, 360, "640,412,2.625"],
  ["a screen with parts of pixels", 411, 731, "411,915,2.625"],
  ["a larger phone", 430, 900, "430,900,2.5"],
];
for (const [what, width, height, screen] of views) {
  test(`${what} has a screen on which pages fit, and their frames agree`, async () => {
    await app.api.setIdentity(document);
    const tab = await app.openTab();
    await app.api.showTab(tab.id);
    app.frames.send(encodeViewMessage({ type: "view", width, height, pixelRatio: 2.5, visible: true }));
    await tab.load(`${site.origin}/screen`);
    await tab.until(() => tab.state.title === "ready");
    const seen = (await tab.run("seen")) as unknown[];
    assert.deepEqual(new Set(seen), new Set([screen, 80]));
  });
}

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
