/*
 * Drives a host through three ways in which its connection with a page ends: another page takes
 * over, the host process stops, or the page itself closes. The first two tests read the outcome
 * from what the pages show. The last one plants a message that leaves during the page's closing
 * and looks for its effect in the host's data folder.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Files } from "../src/platform/files.ts";
import { MessageLink } from "../src/platform/message-link.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import { expect, test, untilIdle } from "./app.ts";

test("a newer page takes over, the older one says so and can take it back", async ({ app, host, context }) => {
  const newer = await context.newPage();
  await newer.goto(host.address);
  await expect(app.getByText("Nimbrel is open in another window")).toBeVisible();

  await app.getByRole("button", { name: "Use it here" }).click();
  await expect(newer.getByText("Nimbrel is open in another window")).toBeVisible();
  await expect(app.getByText("Nimbrel is open in another window")).toBeHidden();
});

test("a host that has gone is told as the app speaks, and the page doesn't get lost in trying again", async ({
  app,
  host,
}) => {
  await host.stop();
  host.changeSettings({ ui_language: "zh-Hans" });
  await host.startAgain();
  await app.goto(host.address);
  // The page has to be up, in the changed language, before the kill, so that it's a running page
  // that loses its host.
  await app.getByRole("button", { name: "菜单" }).waitFor();
  await host.stop("SIGKILL");
  await expect(app.getByText("Nimbrel 已停止运行")).toBeVisible();
  await app.getByRole("button", { name: "重试" }).click();
  await expect(app.getByText("仍然无法连接到 Nimbrel。")).toBeVisible();
});

test("what a closing page still sends is on the disk before the next page begins", async ({ page, host, context }) => {
  // An init script runs before the page's own scripts, so the wrapped `send` is in place when the
  // "/calls" socket first sends, and that socket stays within reach on `window`.
  await page.addInitScript(() => {
    const send = WebSocket.prototype.send;
    WebSocket.prototype.send = function (data) {
      if (this.url.endsWith("/calls")) Object.assign(window, { calls: this });
      send.call(this, data);
    };
  });
  await page.goto(host.address);
  await page.locator("#app > *").first().waitFor();

  const file = path.join(host.dataFolder, "support", "last-words");
  const content = "x".repeat(40_000);
  const frames: Uint8Array[] = [];
  // This link has no socket: its frames land in an array, which yields the bytes of a
  // `writeAtomic` call without sending them.
  const link = new MessageLink((frame) => void frames.push(frame));
  void remoteService<Files>(link, "files").writeAtomic(file, content);
  await page.evaluate((frame) => {
    const { calls } = window as unknown as { calls: WebSocket };
    addEventListener("pagehide", () => calls.send(new Uint8Array(frame)));
  }, Array.from(frames[0]!));
  await untilIdle(page);
  const hasClosed = page.waitForEvent("close");
  await page.close({ runBeforeUnload: true });
  await hasClosed;

  const next = await context.newPage();
  await next.goto(host.address);
  await next.locator("#app > *").first().waitFor();
  expect(await readFile(file, "utf8")).toBe(content);
});
