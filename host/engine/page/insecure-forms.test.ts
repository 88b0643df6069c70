import assert from "node:assert/strict";
import { createHash, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { selfSignedCertificate } from "../../../src/platform/certificate.node.ts";
import { servePages, TestEngine } from "../test-engine.node.ts";

test("a secure page's form goes out unencrypted only if the person says so, in new windows too, and else stays as typed", async (t) => {
  const orders: string[] = [];
  const plain = await servePages({
    "/order": async (request, response) => {
      orders.push(await text(request));
      response.writeHead(200, { "content-type": "text/html" }).end("<title>Ordered</title>");
    },
  });
  t.after(() => plain.close());
  const order = `${plain.origin.replace("127.0.0.1", "shop.example")}/order`;
  const certificate = selfSignedCertificate(["127.0.0.1"]);
  const shop = createServer(certificate, (_, response) => {
    response.writeHead(200, { "content-type": "text/html" }).end(`<title>Shop</title>
      <meta name="viewport" content="width=device-width">
      <form method="post" action="${order}"><input name="article">
        <button name="submit" value="buy" style="position: fixed; inset: 100px 0 0; width: 100%">`);
  });
  shop.listen(0, "127.0.0.1");
  t.after(() => shop.close());
  await once(shop, "listening");
  const key = new X509Certificate(certificate.cert).publicKey.export({ type: "spki", format: "der" });
  const trust = `--ignore-certificate-errors-spki-list=${createHash("sha256").update(key).digest("base64")}`;
  const engine = await TestEngine.start(trust, "--host-resolver-rules=MAP shop.example 127.0.0.1");
  t.after(() => engine.stop());

  const origin = `https://127.0.0.1:${(shop.address() as AddressInfo).port}`;
  const asked = Promise.withResolvers<unknown[]>();
  let isAllowed = false;
  const app = engine.openApp({
    onInsecureForm: async (...question) => {
      asked.resolve(question);
      return isAllowed;
    },
  });
  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(`${origin}/`);
  await tab.run("document.forms[0].article.value = 'tea & milk'");
  app.tap(100, 300);
  assert.deepEqual(await asked.promise, [tab.id, order]);
  await tab.until(({ state }) => state.title === "Shop" && !state.loading);
  assert.deepEqual([await tab.run("document.forms[0].article.value"), orders.length], ["tea & milk", 0]);

  isAllowed = true;
  await tab.run("document.forms[0].target = '_blank'");
  app.tap(100, 300);
  const [, url] = await app.next("onNewTabRequested");
  const window = await app.openTab(url);
  await app.api.showTab(window.id);
  await window.until(({ state }) => state.title === "Ordered");
  await app.api.showTab(tab.id);
  await tab.run("document.forms[0].target = ''");
  app.tap(100, 300);
  await tab.until(({ state }) => state.title === "Ordered");
  assert.deepEqual(orders, Array(2).fill("article=tea+%26+milk&submit=buy"));
  await app.close();
});
