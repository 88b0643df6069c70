import assert from "node:assert/strict";
import { test } from "node:test";
import { readPicture } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageSurface } from "./page-surface.node.ts";
import { Screencast } from "./screencast.node.ts";

test("a picture that comes after a newer one isn't shown, and Chromium goes on all the same", async () => {
  const shown: string[] = [];
  const posted: unknown[] = [];
  let take: (frame: object) => void = () => {};
  const session = {
    on(event: string, listener: typeof take) {
      if (event === "Page.screencastFrame") take = listener;
      return () => {};
    },
    post: (method: string, params?: { sessionId: number }) => void posted.push(params?.sessionId ?? method),
    send: async () => {},
  };
  const surface = {
    target: { session },
    isEmpty: false,
    lastPicture: null,
    scale: 1,
    watchedAt: 0,
    setViewport: async () => {},
    pictureCame() {},
  };
  const screencast = new Screencast({
    isBehind: false,
    send: (message) => void shown.push(String.fromCharCode(...(readPicture(message)?.bytes ?? []))),
    listen: () => () => {},
  });
  screencast.setView({ width: 400, height: 800, pixelRatio: 1, visible: true });
  screencast.show(surface as unknown as PageSurface);
  await new Promise((resolve) => setTimeout(resolve, 10));

  const now = Number(process.hrtime.bigint()) / 1e9;
  const frames: [text: string, takenAt?: number][] = [["one", now], ["three", now + 2], ["two", now + 1], ["untimed"]];
  for (const [index, [text, monotonicTimestamp]] of frames.entries()) {
    const metadata = { deviceWidth: 400, deviceHeight: 800, monotonicTimestamp };
    take({ data: Buffer.from(text).toString("base64"), metadata, sessionId: index });
  }
  screencast.show(null);
  assert.deepEqual(shown, ["one", "three", "untimed"]);
  assert.deepEqual(posted.filter(Number.isInteger), [0, 1, 2, 3]);
});
