import type { ViewBox } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";

/**
 * Where something in a frame is seen in the view; null when it isn't. Each frame around it hides what lies outside of its own
 * box: those further in may be as large as their page likes.
 */
export async function placeInView(box: ViewBox, frame: PageFrame, page: TabPage): Promise<ViewBox | null> {
  const place = frame.parentId === null ? box : await placeInPage(box, frame, page);
  const pixel = 1 / page.surface.size.inputScale;
  return place && { x: place.x * pixel, y: place.y * pixel, width: place.width * pixel, height: place.height * pixel };
}

async function placeInPage(box: ViewBox, frame: PageFrame, { frames }: TabPage): Promise<ViewBox | null> {
  const parentOf = ({ parentId }: PageFrame) => (parentId === null ? null : frames.get(parentId));
  let place: ViewBox | null = box;
  /** Chromium counts from the outermost frame in the same process. */
  let isCountedFromInner = true;
  try {
    for (let inner = frame; inner.parentId !== null; ) {
      const outer = parentOf(inner);
      if (!outer) return null;
      const owner = await outer.session.send("DOM.getFrameOwner", { frameId: inner.id });
      const { model } = await outer.session.send("DOM.getBoxModel", owner);
      const [x, y, right, , , bottom] = model.content as [number, number, number, number, number, number];
      if (isCountedFromInner) place = { ...place, x: place.x + x, y: place.y + y };
      place = overlap(place, { x, y, width: right - x, height: bottom - y });
      if (!place) return null;
      isCountedFromInner = parentOf(outer)?.session !== outer.session;
      inner = outer;
    }
  } catch {
    // The frame has just gone.
    return null;
  }
  const seen = frames.top && (await frames.ask(frames.top, "[visualViewport.offsetLeft, visualViewport.offsetTop]"));
  const [left = 0, top = 0] = (seen ?? []) as number[];
  return { ...place, x: place.x - left, y: place.y - top };
}

function overlap(one: ViewBox, other: ViewBox): ViewBox | null {
  const x = Math.max(one.x, other.x);
  const y = Math.max(one.y, other.y);
  const width = Math.min(one.x + one.width, other.x + other.width) - x;
  const height = Math.min(one.y + one.height, other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
