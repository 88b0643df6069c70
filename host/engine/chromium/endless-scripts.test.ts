import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { CdpSession } from "./cdp-connection.node.ts";
import { isHung } from "./endless-scripts.node.ts";

/** A page behind a Chromium that passes on one message after the other, and is slow with each. */
function behindBusyChromium(hangs: boolean): CdpSession {
  let line: Promise<unknown> = Promise.resolve();
  const pass = () => {
    line = line.then(() => sleep(50));
    return line;
  };
  const send = async (method: string) => {
    await pass();
    if (method === "Runtime.evaluate" && hangs) await new Promise(() => {});
    if (method !== "Browser.getVersion") await pass();
  };
  return { send } as unknown as CdpSession;
}

test("a page that hangs is told from one that Chromium is slow to ask", async () => {
  const answers = [true, false].map((hangs) => isHung(behindBusyChromium(hangs), 10));
  assert.deepEqual(await Promise.all(answers), [true, false]);
});
