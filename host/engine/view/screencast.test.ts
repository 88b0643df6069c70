/*
 * Exercises Screencast without Chromium, on a fake page surface and session that showPage builds.
 * Frames go in through the listener that the screencast registers, and what comes out is recorded
 * in two arrays: the texts of sent pictures and the commands to the session. The last test needs
 * neither and looks only at which pages keep their last picture.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readPicture } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageSurface } from "./page-surface.node.ts";
import { Screencast } from "./screencast.node.ts";

/** Shows a page whose pictures come from `take`; `shown` has their texts, and `commands` what Chromium is told. */
async function showPage() {
  const shown: string[] = [];
  const commands: unknown[] = [];
  const view = { width: 400, height: 800, pixelRatio: 1, visible: true };
  // The width that counts as the right one: 0 until setViewport is called, later also changed by
  // widen. pictureCame compares each picture with it.
  let wanted = 0;
  let listener: (frame: object) => void = () => {};
  const session = {
    on(event: string, listen: typeof listener) {
      if (event === "Page.screencastFrame") listener = listen;
      return () => {};
    },
    // An acknowledged frame is recorded by its number, any other command by its name. With ?? the
    // number 0 counts, too.
    post: (method: string, params?: { sessionId: number }) => void commands.push(params?.sessionId ?? method),
    send: async (method: string) => void commands.push(method),
  };
  const surface = {
    target: { session },
    isEmpty: false,
    lastPicture: null,
    watchedAt: 0,
    size: {
      scale: 1,
      setViewport: async ({ width }: typeof view) => {
        wanted = width;
      },
      pictureCame: (width: number) => width === wanted,
      onNewLayout: () => {},
    },
  };
  const screencast = new Screencast({
    isBehind: false,
    send: (message) => void shown.push(String.fromCharCode(...(readPicture(message)?.bytes ?? []))),
    listen: () => () => {},
  });
  screencast.setView(view);
  screencast.show(surface as unknown as PageSurface);
  await new Promise((resolve) => setTimeout(resolve, 10));
  const take = (text: string, monotonicTimestamp?: number, sessionId = 0) => {
    // The size stays 400 by 800 whatever the view has become, so after a resize this delivers a
    // picture in the old size.
    const metadata = { deviceWidth: 400, deviceHeight: 800, monotonicTimestamp };
    listener({ data: Buffer.from(text).toString("base64"), metadata, sessionId });
  };
  /** Lays the page out for a large screen. */
  const widen = () => {
    wanted = 980;
    surface.size.onNewLayout();
  };
  return { screencast, view, shown, commands, take, widen };
}

test("a picture that comes after a newer one isn't shown, and Chromium goes on all the same", async () => {
  const { screencast, shown, commands, take } = await showPage();
  const now = Number(process.hrtime.bigint()) / 1e9;
  // "three" is taken a second after "two" but arrives before it, so "two" is dropped. A frame
  // without a time can't be compared and is shown.
  const frames: [text: string, takenAt?: number][] = [["one", now], ["three", now + 2], ["two", now + 1], ["untimed"]];
  for (const [index, [text, takenAt]] of frames.entries()) take(text, takenAt, index);
  screencast.show(null);
  assert.deepEqual(shown, ["one", "three", "untimed"]);
  // The dropped frame, number 2, is acknowledged as well: Chromium holds back further frames while
  // earlier ones are unacknowledged.
  assert.deepEqual(commands.filter(Number.isInteger), [0, 1, 2, 3]);
});

const resizes: [by: string, resize: (page: Awaited<ReturnType<typeof showPage>>) => void][] = [
  ["a larger view", ({ screencast, view }) => screencast.setView({ ...view, width: 500 })],
  ["its layout for desktops", ({ widen }) => widen()],
];
for (const [by, resize] of resizes) {
  test(`a page at rest that ${by} has resized is asked for a picture when only one in the old size has come`, async (t) => {
    const page = await showPage();
    t.after(() => page.screencast.show(null));
    page.take("before");
    // Forgets the start from showPage, so that the loop below ends only with a new one.
    page.commands.length = 0;
    resize(page);
    page.take("too late");
    while (!page.commands.includes("Page.startScreencast")) await new Promise((resolve) => setTimeout(resolve, 10));
  });
}

test("pages that were left long ago don't fill the memory with their last pictures", () => {
  const screencast = new Screencast({ isBehind: false, send() {}, listen: () => () => {} });
  const pages = [20, 20, 1, 1].map((megabytes) => ({
    target: { session: {} },
    lastPicture: new Uint8Array(megabytes * 1024 * 1024),
  }));
  // The null at the end makes the last page one that was left, too. Of 42 MiB, the 20 of the page
  // left first go and 22 stay.
  for (const page of [...pages, null]) screencast.show(page as unknown as PageSurface);
  assert.deepEqual(
    pages.map(({ lastPicture }) => lastPicture !== null),
    [false, true, true, true],
  );
});
