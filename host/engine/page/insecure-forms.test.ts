/*
 * Taps the button of a form on an HTTPS page that leads to a plain HTTP server, and checks the
 * question, the tab and what arrived. `orders` collects the bodies that the HTTP server receives.
 * For each way of sending, refusal comes before consent in the same tab, so the second tap also
 * shows that the first left the form usable. At the end, a page that came over HTTP itself uploads
 * a large file.
 */
import assert from "node:assert/strict";
import { createHash, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { selfSignedCertificate } from "../../../src/platform/certificate.node.ts";
import { servePages, TestEngine } from "../test-engine.node.ts";

test("a secure page's form goes out unencrypted only if the person says so, and else the page stays as it was; others send what they like", async (t) => {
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
  const shop = createServer(certificate, ({ url }, response) => {
    // Status 307 keeps the method and the body, so the form is posted again to the HTTP address.
    if (url === "/moved") return void response.writeHead(307, { location: order }).end();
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
  let asked = Promise.withResolvers<unknown[]>();
  let isAllowed = false;
  const app = engine.openApp({
    onInsecureForm: async (...question) => {
      asked.resolve(question);
      return isAllowed;
    },
  });
  const ways: [what: string, change: string][] = [
    ["a form", ""],
    ["one that a server leads on", "action = '/moved'"],
    ["one for a new window", "target = '_blank'"],
  ];
  for (const [what, change] of ways) {
    orders.length = 0;
    const tab = await app.openTab();
    await app.api.showTab(tab.id);
    await tab.load(`${origin}/`);
    await tab.run(
      `onunload = () => {}; form = document.forms[0]; form.${change || "id"}; form.article.value = 'tea & milk'`,
    );
    // The loop assigns the outer `isAllowed`, which `onInsecureForm` reads when it answers.
    for (isAllowed of [false, true]) {
      asked = Promise.withResolvers();
      app.tap(100, 300);
      // The question belongs to the tab that would load the order and waits until that tab is
      // shown, so a new window needs its own tab first.
      const opened = what.endsWith("window") ? await app.openTab((await app.next("onNewTabRequested"))[1]) : tab;
      await app.api.showTab(opened.id);
      assert.deepEqual(await asked.promise, [opened.id, order], what);
      if (isAllowed) await opened.until(({ state }) => state.title === "Ordered");
      else if (opened === tab) await tab.until(({ state }) => !state.loading);
      else assert.deepEqual(await app.next("onTabClosed"), [opened.id, false]);
      if (!isAllowed) assert.deepEqual([await tab.run("form.article.value"), orders], ["tea & milk", []], what);
      await app.api.showTab(tab.id);
    }
    // Two taps leave one order, as the refused one sent nothing. In "tea & milk" the spaces become
    // "+" and "&" becomes "%26".
    assert.deepEqual(orders, ["article=tea+%26+milk&submit=buy"], what);
  }

  const tab = await app.openTab();
  await app.api.showTab(tab.id);
  await tab.load(order);
  app.tap(100, 300);
  await tab.run(`document.body.innerHTML = '<form method="post" enctype="multipart/form-data"><input type="file" name="film">';
    files = new DataTransfer();
    files.items.add(new File([new Uint8Array(60_000_000)], "film"));
    document.querySelector("input").files = files.files;
    document.forms[0].submit()`);
  // Each zero byte is read as one character and the multipart headers add more, so the length
  // exceeds 60,000,000 once the whole file is there.
  await tab.until(() => orders.at(-1)!.length > 60_000_000);
  await app.close();
});
