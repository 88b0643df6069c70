/*
 * Puts a shell script in the browser's place, which writes its arguments to a file and then runs
 * the real browser without a screen. Once a local server has been asked for the page, the file
 * must not contain its path.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { chmod, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { AppWindow } from "./app-window.node.ts";

test("the window opens the app, and its command line, which others can read, doesn't tell the way in", async (t) => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-window-"));
  const program = path.join(folder, "chromium");
  const real = process.env.NIMBREL_CHROMIUM || "chromium";
  // `exec` keeps the process and its open pipes, through which the window steers the browser.
  await writeFile(program, `#!/bin/sh\necho "$@" > '${folder}/arguments'\nexec '${real}' --headless "$@"\n`);
  await chmod(program, 0o700);
  process.env.NIMBREL_CHROMIUM = program;

  const server = createServer((_, response) => response.writeHead(204).end()).listen(0, "127.0.0.1");
  await once(server, "listening");
  const closed = Promise.withResolvers<void>();
  const window = new AppWindow(folder, closed.resolve);
  t.after(async () => {
    // `closed` settles a second after the browser has ended with code 0, so the folder outlives
    // it.
    window.close();
    await closed.promise;
    server.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 20 });
  });
  const asked = new Promise<void>((resolve) => {
    // `--app` names only `/`, so a request for that doesn't count.
    server.on("request", ({ url }) => url === "/secret/" && resolve());
  });
  window.open(`http://127.0.0.1:${(server.address() as AddressInfo).port}/secret/`);
  await asked;
  assert.doesNotMatch(await readFile(path.join(folder, "arguments"), "utf8"), /secret/);
});
