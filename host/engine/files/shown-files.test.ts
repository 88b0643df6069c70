/*
 * Checks how local files reach a tab, first over plain HTTP and then in a running engine. The
 * first test opens a table of files through one ShownFiles instance and asks its local server for
 * each address, before and after closing it. It also tries paths that must not open. The second
 * shows a file in a tab, then tries to get at it from another tab and to lead its document
 * elsewhere.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { servePages, TestEngine } from "../test-engine.node.ts";
import { ShownFiles } from "./shown-files.node.ts";

const png = Buffer.from("89504e470d0a1a0a00", "hex");
const page = "<html><script>document.title = 'ran'</script>";

/**
 * A null type means that `open` refuses the file. Content can overrule the name: PNG bytes in "a
 * lie.txt" are still image/png, while HTML named photo.jpg is refused. The name counts too, as the
 * same HTML passes as page.txt but not as page.html. The two texts in other encodings come without
 * a charset.
 */
const cases: [name: string, content: string | Buffer, type: string | null][] = [
  ["photo.png", png, "image/png"],
  ["a lie.txt", png, "image/png"],
  ["drawing.svg", "<svg xmlns='http://www.w3.org/2000/svg'/>", "image/svg+xml"],
  ["paper.pdf", "%PDF-1.7", "application/pdf"],
  ["README", "Liebe Grüße", "text/plain; charset=utf-8"],
  ["gbk.txt", Buffer.from("c4e3bac30a", "hex"), "text/plain"],
  ["utf16.txt", Buffer.from("fffe604f7d59", "hex"), "text/plain"],
  ["cars.txt", "BMW", "text/plain; charset=utf-8"],
  ["page.txt", page, "text/plain; charset=utf-8"],
  ["page.html", page, null],
  ["photo.jpg", page, null],
  ["comments.jpg", "<!---->".repeat(150), null],
  ["program.txt", "\x7fELF\0\0", null],
  ["long.txt", Buffer.alloc(11 * 1024 * 1024, "x"), null],
];

/** Asks the server for an address as the client of a proxy does, or for a path. */
function ask(files: ShownFiles, target: string, host = "127.0.0.1") {
  return new Promise<{ status: number; type: string | undefined }>((resolve, reject) => {
    const { port } = new URL(files.proxy);
    // The connection goes to the local port whatever `target` and `host` say, so a full URL
    // travels as the request path, as it would to a proxy.
    request({ host: "127.0.0.1", port, path: target, headers: { host } }, (response) => {
      // Only status and type matter, but an unread body would keep the response from ending.
      response.resume();
      resolve({ status: response.statusCode!, type: response.headers["content-type"] });
    })
      .on("error", reject)
      .end();
  });
}

test("a file is shown as what it is, or not at all", async () => {
  const root = await mkdtemp(path.join(tmpdir(), "shown-files-"));
  const folder = path.join(root, "downloads");
  await mkdir(folder);
  const files = await ShownFiles.start(folder);
  for (const [name, content, type] of cases) {
    const file = path.join(folder, name);
    await writeFile(file, content);
    const shown = await files.open(file);
    // A fragment is never sent to a server. The empty string stands in for a refused file and
    // isn't requested.
    const url = shown?.url.replace(/#.*/, "") ?? "";
    assert.equal(shown && (await ask(files, url)).type, type, name);
    if (!shown) continue;
    // What a page elsewhere can send.
    assert.equal((await ask(files, "/", new URL(url).host)).status, 204);
    shown.close();
    assert.equal((await ask(files, url)).status, 204);
  }
  await writeFile(path.join(root, "secret.txt"), "secret");
  await symlink(path.join(root, "secret.txt"), path.join(folder, "link.txt"));
  // The link leads out of the folder, "../secret.txt" is joined to a path beside it, and the empty
  // name yields the folder itself.
  for (const name of ["link.txt", "../secret.txt", "missing.txt", ""]) {
    assert.equal(await files.open(path.join(folder, name)), null, name);
  }
  files.stop();
  await rm(root, { recursive: true });
});

test("a tab shows a file that no other page can reach, and that reaches nothing itself", async () => {
  const site = await servePages({});
  const engine = await TestEngine.start();
  const app = engine.openApp();
  await mkdir(engine.downloads, { recursive: true });
  const file = path.join(engine.downloads, "gbk.txt");
  await writeFile(file, Buffer.from("b4b2c7b0c3f7d4c2b9e2", "hex"));
  const text = "document.body?.innerText";

  const tab = await app.openTab(null, true);
  await app.api.showTab(tab.id);
  assert.equal(await tab.api.showFile(file), true);
  await tab.until(() => tab.events.length > 0);
  assert.equal(await tab.run(text), "床前明月光");
  const other = await app.openTab(null, true);
  await other.load(tab.state.url);
  assert.notEqual(await other.run(text), "床前明月光");

  for (const link of ["/other", `${site.origin}/`, "https://127.0.0.1/"]) {
    await tab.run(`void (location.href = "${link}")`);
    assert.equal(await tab.run(text), "床前明月光");
    assert.deepEqual(app.seen("onNewTabRequested"), []);
  }
  // A link that the person has tapped is for another tab, but not where the document goes by itself.
  app.tap(30, 30);
  const refresh = `<meta http-equiv="refresh" content="0; ${site.origin}/refresh">`;
  await tab.run(`void document.head.insertAdjacentHTML("beforeend", ${JSON.stringify(refresh)})`);
  // Gives the refresh time to act first. Had it used up the tap, its address would be the one
  // reported below.
  await setTimeout(100);
  await tab.run(`void (location.href = "${site.origin}/")`);
  assert.deepEqual(await app.next("onNewTabRequested"), [tab.id, `${site.origin}/`]);
  assert.deepEqual(site.requests, []);
  await app.close();
  await engine.stop();
  site.close();
});
