import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { CdpConnection } from "./cdp-connection.node.ts";

test("what is too long to be read holds up nobody, and what comes after it is heard", async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const connection = new CdpConnection(input, output);
  const page = connection.session("AB");
  const piece = Buffer.alloc(1 << 20, "x");
  const say = async (beginning: string, end: string) => {
    // Messages may come in pieces of any size.
    for (const letter of beginning) output.write(letter);
    for (let count = 0; count < 101; count++) if (!output.write(piece)) await wait(0);
    output.write(`${end}\0`);
  };
  const answer = page.send("Runtime.evaluate", { expression: "long" });
  await say('{"id":1,"result":{"result":{"value":"', '"}},"sessionId":"AB"}');
  await assert.rejects(answer, { kind: "refused" });

  await say('{"method":"Runtime.bindingCalled","params":{"payload":"', '"},"sessionId":"AB"}');
  const upload = '{"requestId":"interception-job-1234.0"';
  await say(`{"method":"Fetch.requestPaused","params":${upload},"request":{"postData":"`, '"}}}');
  const loaded = new Promise((resolve) => page.on("Page.loadEventFired", resolve));
  output.write('{"method":"Page.loadEventFired","params":{"timestamp":1},"sessionId":"AB"}\0');
  assert.deepEqual(await loaded, { timestamp: 1 });
  assert.match(`${input.read()}${input.read()}`, RegExp(`"Fetch.continueRequest","params":${upload}}`));
});

test("a frame that goes with its page leaves nobody waiting, nor do the frames in it", async () => {
  const output = new PassThrough();
  const connection = new CdpConnection(new PassThrough(), output);
  const [, , inner] = ["page", "frame", "inner"].map((id) => connection.session(id));
  const say = (method: string, sessionId: string, outer?: string) =>
    output.write(`${JSON.stringify({ method, params: { sessionId }, sessionId: outer })}\0`);
  say("Target.attachedToTarget", "page");
  say("Target.attachedToTarget", "frame", "page");
  say("Target.attachedToTarget", "inner", "frame");
  const answer = inner!.send("Runtime.evaluate", { expression: "1" });
  say("Target.detachedFromTarget", "page");
  await assert.rejects(answer, { kind: "closed" });
});

test("a setting on its way to a page that crashes holds for the next process", async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const page = new CdpConnection(input, output).session("AB");
  const isReloaded = new Promise((resolve) => page.on("Inspector.targetReloadedAfterCrash", resolve));
  page.post("Emulation.setScriptExecutionDisabled", { value: false });
  assert.match(String(input.read()), /setScript/);
  for (const event of ["targetCrashed", "targetReloadedAfterCrash"]) {
    output.write(`{"method":"Inspector.${event}","sessionId":"AB"}\0`);
    await wait(0);
  }
  await isReloaded;
  assert.match(String(input.read()), /setScript/);
});
