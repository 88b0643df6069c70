import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/** The memory of which pages and workers have told. */
const memories: string[] = [];
const site = await servePages({
  // Its title is the language in which it was asked for.
  "/": ({ headers }, response) => {
    response.writeHead(200, { "content-type": "text/html", "cache-control": "no-store" });
    response.end(`<title>${headers["accept-language"]}</title>`);
  },
  "/to": ({ url }, response) => void response.writeHead(302, { location: decodeURIComponent(url!.slice(4)) }).end(),
  "/around": ({ headers }, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end(`<script>onmessage = ({ data }) => { document.title = data }</script>
      <iframe src="//127.0.0.1:${headers.host!.split(":")[1]}/frame"></iframe>`);
  },
  "/frame": `<script>
    const look = () => (new Date(0).getHours() === 9 ? parent.postMessage("in Tokyo", "*") : setTimeout(look));
    look();
  </script>`,
  "/farewell": `<title>Farewell</title><script>
    const script = "fetch('" + origin + "/told?' + navigator.deviceMemory, { method: 'POST', keepalive: true })";
    addEventListener("pagehide", () => navigator.sendBeacon("/told?" + navigator.deviceMemory));
    function leave(url) {
      new Worker(URL.createObjectURL(new Blob([script])));
      location = url;
    }
  </script>`,
  "/told": ({ url }, response) => {
    memories.push(url!.split("?")[1]!);
    response.writeHead(204, { "access-control-allow-origin": "*" }).end();
    app.announce();
  },
  "/curious": (_, response) => {
    response
      .writeHead(200, { "content-type": "text/html", "accept-ch": "Sec-CH-Device-Memory" })
      .end("<title>Curious</title>");
  },
  "/memory": ({ headers }, response) => void response.end(headers["sec-ch-device-memory"] ?? "none"),
  "/file": (_, response) => {
    response.writeHead(200, { "content-type": "text/html", "content-disposition": "attachment" }).end("text");
  },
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

test("what starts while a page is left, or closed with the app, sees the identity or nothing", async () => {
  const tab = await openShownTab(`${site.origin}/farewell`);
  for (let round = 0; round < 10; round++) {
    const next = round % 2 === 0 ? site.otherOrigin : site.origin;
    const before = tab.states.length;
    await tab.run(`leave("${next}/farewell"); 0`);
    const isThere = ({ url, loading }: TestTab["state"]) => url.startsWith(next) && !loading;
    await tab.until(() => tab.states.slice(before).some(isThere));
  }
  const count = memories.length;
  await app.close();
  while (memories.length === count) await app.changed();
  assert.deepEqual([...new Set(memories)], ["2"]);
  await openApp();
});

test("who asks for the memory hears of the identity's, also after a download; others hear nothing", async () => {
  const ask = `fetch("/memory").then((answer) => answer.text())`;
  const tab = await openShownTab(`${site.origin}/curious`);
  assert.equal(await tab.outcome(ask), "2");
  await tab.run(`location = "/file"; 0`);
  await app.next("onDownloadRequested");
  assert.equal(await tab.outcome(ask), "2");
  await tab.load(`${site.otherOrigin}/`);
  assert.equal(await tab.outcome(ask), "none");
});

const ways: [way: string, go: (tab: TestTab, url: string) => Promise<unknown>][] = [
  ["an address", (tab, url) => tab.api.loadUrl(url)],
  ["a link", (tab, url) => tab.run(`location = "${url}"; 0`)],
  ["a redirect", (tab, url) => tab.run(`location = "/to?${encodeURIComponent(url)}"; 0`)],
];
test("a site is asked for in the languages that it reads, whatever leads to it", async () => {
  await app.api.setAllowedSites(["127.0.0.1"], false);
  const sites = [
    [`${site.origin}/`, "de-DE,de;q=0.9"],
    [`${site.otherOrigin}/`, "ja-JP,en;q=0.9"],
  ] as const;
  const tab = await openShownTab(sites[1][0]);
  for (const [way, go] of ways) {
    for (const [url, languages] of sites) {
      await go(tab, url);
      await tab.until(({ state }) => state.url === url && !state.loading && state.title !== "");
      assert.equal(tab.state.title, languages, `${way} to ${url}`);
    }
  }
  await app.api.setAllowedSites([], false);
});

test("a site that may see the real device has its zone, while another tab holds a frame of it", async () => {
  await app.api.setAllowedSites(["127.0.0.1"], false);
  const tab = await openShownTab(`${site.origin}/`);
  const around = await openShownTab(`${site.otherOrigin}/around`);
  await around.until(({ state }) => state.title === "in Tokyo");
  assert.equal(await tab.run("new Date(0).getHours()"), new Date(0).getHours());
  await app.api.setAllowedSites([], false);
});

test("who may use the camera learns no address of the local network from a fixed identity", async () => {
  const find = async () => (await openShownTab(`${site.otherOrigin}/call`)).outcome("addresses()");
  const real = await find();
  await app.storages.use("0a".repeat(32));
  assert.deepEqual([real !== 0, await find()], [true, 0]);
});
