import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { servePages, type TestApp, TestEngine, type TestTab } from "../test-engine.node.ts";

/** What the other site has heard of the page, by the kind of request. */
const heard = new Map<string, string | undefined>();
const site = await servePages({
  // It asks for more about the device than others do.
  "/reset": (_, response) => {
    const headers = { "content-type": "text/html", "accept-ch": "Sec-CH-Device-Memory, Sec-CH-DPR" };
    response.writeHead(200, headers).end("<title>Reset</title><body>");
  },
  "/on": ({ url }, response) => {
    const location = decodeURIComponent(url!.split("?")[1]!);
    response.writeHead(307, { location, "access-control-allow-origin": "*" }).end();
  },
  "/hear": ({ url, headers }, response) => {
    heard.set(url!.split("?")[1]!, headers.referer);
    response.writeHead(200, { "content-type": "text/html", "access-control-allow-origin": "*" }).end();
    app.announce();
  },
});
let engine: TestEngine;
let app: TestApp;
let tab: TestTab;

before(async () => {
  engine = await TestEngine.start();
  app = engine.openApp();
  const fingerprint = { screen: { width: 412, height: 915, colorDepth: 24, devicePixelRatio: 2.625 } };
  await app.api.setIdentity(JSON.stringify({ id: "auto", fingerprint }));
  tab = await app.openTab();
  await app.api.showTab(tab.id);
});

after(async () => {
  await app.close();
  await engine.stop();
  site.close();
});

const requests: [kind: string, send: (url: string) => string][] = [
  ["picture", (url) => `new Image().src = "${url}"`],
  ["script", (url) => `document.head.append(Object.assign(document.createElement("script"), { src: "${url}" }))`],
  ["frame", (url) => `document.body.append(Object.assign(document.createElement("iframe"), { src: "${url}" }))`],
  ["call", (url) => `fetch("${url}")`],
  ["report", (url) => `navigator.sendBeacon("${url}")`],
  ["link", (url) => `location = "${url}"`],
];
for (const [kind, send] of requests) {
  test(`another site doesn't hear which page it is that has sent a ${kind}, straight or by a redirect`, async () => {
    for (const way of ["straight", "redirected"]) {
      const target = `${site.otherOrigin}/hear?${kind}-${way}`;
      const page = `${site.origin}/reset?token=${kind}-${way}`;
      await tab.api.loadUrl(page);
      await tab.until(({ state }) => state.url === page && state.title === "Reset" && !state.loading);
      await tab.run(`${send(way === "straight" ? target : `/on?${encodeURIComponent(target)}`)}; 0`);
      while (!heard.has(`${kind}-${way}`)) await app.changed();
      assert.equal(heard.get(`${kind}-${way}`), `${site.origin}/`, way);
    }
  });
}
