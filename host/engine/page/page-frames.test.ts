/*
 * Starts a browser with one agent that throws as it begins and one that tells at once, and checks
 * that the second is still heard. Errors gather in one list whose order counts, so the question is
 * asked only after the sound agent has told.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { errorText, setErrorSink } from "../../../src/toolkit/error-reporter.ts";
import { Browser } from "../chromium/browser.node.ts";
import { type PageFrame, PageFrames } from "./page-frames.node.ts";

test("an agent that can't begin silences no other one; that is reported, and so is a question that fails", async () => {
  const errors: string[] = [];
  const sink = setErrorSink((error) => errors.push(errorText(error).split("\n")[0]!));
  const profile = await mkdtemp(path.join(tmpdir(), "page-frames-"));
  // Carries the frames and the frame out of the callback; only the first word of the sound agent
  // settles it.
  const told = Promise.withResolvers<[PageFrames, PageFrame]>();
  const browser = await Browser.start(
    "",
    { profile },
    {
      page(target) {
        const frames = new PageFrames(target);
        frames.addAgent(
          "broken",
          () => Reflect.get(globalThis, "missing").value,
          () => {},
        );
        frames.addAgent(
          "sound",
          (tell) => tell(""),
          (_, frame) => told.resolve([frames, frame]),
        );
      },
      ownerOf: () => null,
    },
  );
  try {
    await browser.openPage(false);
    const [frames, frame] = await told.promise;
    // The page has no global `broken`, so the expression throws there, and the question yields
    // null instead of rejecting.
    assert.equal(await frames.ask(frame, `broken.answer("a secret")`), null);
    assert.deepEqual(errors, [
      "broken: TypeError: Cannot read properties of undefined (reading 'value')",
      "ReferenceError: broken is not defined",
    ]);
  } finally {
    setErrorSink(sink);
    await browser.stop();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});
