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
export async function captureThumbnail(target: PageTarget, bound: number): Promise<Uint8Array | null> {
  const session = await target.openSession().catch(() => null);
  if (!session) return null;
  const picture = new Promise<Uint8Array | null>((resolve) => {
    session.on("Page.screencastFrame", ({ data }) => resolve(new Uint8Array(Buffer.from(data, "base64"))));
    session.onEnd(() => resolve(null));
    // A page that has crashed never draws itself.
    setTimeout(() => resolve(null), LIMIT_MS).unref();
  });
  session.post("Page.enable");
  const begin = async () => {
    try {
      await session.send("Page.startScreencast", { format: "jpeg", quality: 75, maxWidth: bound, maxHeight: bound });
      await session.send("Page.captureScreenshot", { format: "jpeg", quality: 1 });
    } catch (error) {
      // A page can't be drawn for a moment while it moves to another process.
      if (error instanceof CdpError && error.kind === "refused") setTimeout(begin, RETRY_MS).unref();
    }
  };
  target.drawn = within(systemClock, LIMIT_MS, begin(), () => {});
  const bytes = await picture;
  session.post("Page.stopScreencast");
  void target.drawn.then(() => target.closeSession(session));
  return bytes;
}

/** The app gives up after two seconds, and a page that is slow now may have a picture the next time. */
const LIMIT_MS = 5000;
const RETRY_MS = 50;
