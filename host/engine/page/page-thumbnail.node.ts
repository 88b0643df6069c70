import { setTimeout as sleep } from "node:timers/promises";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import { CdpError } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";

/**
 * A small picture of a page, whether or not it can be seen.
 *
 * It has a session of its own: the view may be sending pictures of the same page. The small picture comes as one of
 * a screencast, since a scaled screenshot would change the page's size for a moment; the screenshot beside it only
 * makes Chromium draw a page that nobody looks at.
 */
export function captureThumbnail(target: PageTarget, bound: number): Promise<Uint8Array | null> {
  const picture = Promise.withResolvers<Uint8Array | null>();
  const drawn = Promise.all([target.drawn, draw(target, bound, picture)]);
  target.drawn = drawn.then(() => {});
  return picture.promise;
}

/** The app gives up after two seconds, and a page that is slow now may have a picture the next time. */
const LIMIT_MS = 5000;
const RETRY_MS = 50;

async function draw(target: PageTarget, bound: number, picture: PromiseWithResolvers<Uint8Array | null>) {
  const session = await target.openSession().catch(() => null);
  if (!session) return picture.resolve(null);
  session.on("Page.screencastFrame", ({ data }) => picture.resolve(new Uint8Array(Buffer.from(data, "base64"))));
  session.onEnd(() => picture.resolve(null));
  session.post("Page.enable");
  const begin = async (): Promise<unknown> => {
    try {
      await session.send("Page.startScreencast", { format: "jpeg", quality: 75, maxWidth: bound, maxHeight: bound });
      return await session.send("Page.captureScreenshot", { format: "jpeg", quality: 1 });
    } catch (error) {
      // A page can't be drawn for a moment while it moves to another process.
      return error instanceof CdpError && error.kind === "refused" ? sleep(RETRY_MS).then(begin) : null;
    }
  };
  // A page that has crashed never draws itself.
  await within(systemClock, LIMIT_MS, Promise.all([begin(), picture.promise]), () => {});
  await target.closeSession(session);
}
