import assert from "node:assert/strict";
import type { IncomingMessage, ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

const site = await servePages({
  "/": tellLanguage,
  "/@127.0.0.1": tellLanguage,
  "/around": ({ headers }, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end(`<script>onmessage = () => { document.title = "Frame" }</script>
      <iframe src="//127.0.0.1:${headers.host!.split(":")[1]}/frame"></iframe>`);
  },
  "/frame": `<script>setTimeout(() => parent.postMessage(0, "*"), 100)</script>`,
  "/nothing": (_, response) => void response.writeHead(204).end(),
  "/leaver": `<body style="height: 500px" onclick="leave()"><script>
    seen = new Set();
    setInterval(() => seen.add([new Date(0).getHours(), new Intl.DateTimeFormat().resolvedOptions().locale].join()), 1);
    setInterval(() => fetch("/told?" + [...seen].join(";")), 20);
  </script>`,
  "/call": `<title>Call</title><script>
    async function addresses() {
      await navigator.mediaDevices.getUserMedia({ video: true });
      const call = new RTCPeerConnection();
      call.createDataChannel("");
      const found = [];
      const isOver = new Promise((resolve) => {
        call.onicecandidate = ({ candidate }) => (candidate ? found.push(candidate.address) : resolve());
      });
      await call.setLocalDescription();
      await isOver;
      return found.filter(Boolean).length;
    }
  </script>`,
});

/** A page whose title is the language in which it was asked for. */
function tellLanguage({ headers }: IncomingMessage, response: ServerResponse): void {
  response.writeHead(200, { "content-type": "text/html", "cache-control": "no-store" });
  response.end(`<title>${headers["accept-language"]}</title>`);
}

const identity = {
  id: "fp-1",
  timezone: "Asia/Tokyo",
  languages: ["ja-JP", "en"],
  fingerprint: { hardware: { concurrency: 3, deviceMemoryGb: 2 } },
};
let engine: TestEngine;
let app: TestApp;

async function openApp(): Promise<void> {
  app = engine.openApp({ onPermissionRequest: () => true });
  await app.api.setIdentity(JSON.stringify(identity));
}

async function openShownTab(url: string): Promise<TestTab> {
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(url);
  return tab;
}

before(async () => {
  engine = await TestEngine.start();
  await openApp();
});

after(async () => {
  await app.close();
  await engine.stop();
  site.close();
});

test("a site is asked for in the languages that it reads", async () => {
  await app.api.setAllowedSites(["127.0.0.1"], false);
  const tab = await openShownTab(`${site.otherOrigin}/`);
  assert.equal(tab.state.title, "ja-JP,en;q=0.9");
  await tab.load(`${site.origin}/`);
  assert.equal(tab.state.title, "de-DE,de;q=0.9");
  await tab.load(`${site.otherOrigin}/`);
  assert.equal(tab.state.title, "ja-JP,en;q=0.9");
  await tab.load(`${site.otherOrigin}\\@127.0.0.1`);
  assert.equal(tab.state.title, "ja-JP,en;q=0.9", "that is another site, which a link passes off as this one");
  await tab.load("http://127.0.0.1:99999/");
  assert.equal(await tab.run("navigator.language"), "ja-JP", "that is no address, and the page stays");
  await app.api.setAllowedSites([], false);
});

test("a site that may see the real device has its zone, while another tab holds a frame of it", async () => {
  await app.api.setAllowedSites(["127.0.0.1"], false);
  const tab = await openShownTab(`${site.origin}/`);
  const around = await openShownTab(`${site.otherOrigin}/around`);
  await around.until(({ state }) => state.title === "Frame");
  assert.equal(await tab.run("new Date(0).getHours()"), new Date(0).getHours());
  await app.api.setAllowedSites([], false);
});

const departures: [how: string, leave: string][] = [
  ["beginning to leave for a site that may see it", `location = "${site.origin}/nothing"`],
  [
    "emptying a window in which such a site was",
    `const shown = open("${site.origin}/");
      setTimeout(() => { shown.location = "about:blank" }, 300);
      setTimeout(() => seen.clear(), 600);`,
  ],
];
for (const [how, leave] of departures) {
  test(`a page doesn't come to the real device by ${how}`, async () => {
    await app.api.setAllowedSites(["127.0.0.1"], false);
    // Other tabs of its site would hold the zone for it.
    const tab = await openShownTab(`${site.otherOrigin.replace("localhost", "alone.localhost")}/leaver`);
    await tab.run(`leave = () => { ${leave} }`);
    const wasAsked = site.requests.length;
    app.tap(100, 100);
    const asked = () => site.requests.slice(wasAsked);
    const told = () => asked().filter((request) => request.startsWith("/told"));
    while (told().length < 60) await new Promise((resolve) => setTimeout(resolve, 20));
    assert.ok(asked().some((request) => /^\/(nothing)?$/.test(request)));
    assert.equal(told().at(-1), "/told?9,ja-JP");
    await app.api.closeTab(tab.id);
    await app.api.setAllowedSites([], false);
  });
}

test("who may use the camera learns no address of the local network from a fixed identity", async () => {
  const find = async () => (await openShownTab(`${site.otherOrigin}/call`)).outcome("addresses()");
  const real = await find();
  await app.storages.use("0a".repeat(32));
  assert.deepEqual([real !== 0, await find()], [true, 0]);
});

test("what Chromium says by itself of the time fits to what sites are told, from the next start on", async () => {
  for (const document of [JSON.stringify({ ...identity, id: "auto" }), null]) {
    await app.api.setIdentity(document);
    await app.close();
    await engine.restart();
    app = engine.openApp();
    await app.api.setIdentity(document);
    const tab = await openShownTab(`${site.origin}/`);
    assert.ok(await tab.run("Math.abs(new Date(document.lastModified) - Date.now()) < 60_000"), String(document));
  }
});
