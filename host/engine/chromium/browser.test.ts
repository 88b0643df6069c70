import assert from "node:assert/strict";
import { test } from "node:test";
import { servePages, TestEngine } from "../test-engine.node.ts";

test("closed pages stay closed, also when the next one opens at once", async () => {
  const engine = await TestEngine.start();
  const asked: string[] = [];
  const pages = await servePages({
    "/page": `<script>setInterval(() => fetch("/alive" + location.search), 50)</script>`,
    "/alive": (request, response) => {
      asked.push(request.url!);
      response.end();
    },
  });
  try {
    const app = engine.openApp();
    for (const name of ["one", "two", "three"]) await (await app.openTab()).load(`${pages.origin}/page?${name}`);
    // Within this time Chromium saves which pages are open.
    await new Promise((resolve) => setTimeout(resolve, 3000));
    // This tab takes the spare page, so the next one comes from Chromium.
    await (await app.openTab()).load(`${pages.origin}/page?begun`);
    await app.close();
    const next = await engine.openApp().openTab();
    await next.load(`${pages.origin}/page?next`);
    asked.length = 0;
    // Pages that nobody sees ask once a second, any other one that is open as well.
    while (asked.filter((url) => url === "/alive?next").length < 3)
      await new Promise((resolve) => setTimeout(resolve, 50));
    assert.deepEqual([...new Set(asked)], ["/alive?next"]);
  } finally {
    pages.close();
    await engine.stop();
  }
});
