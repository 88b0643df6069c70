import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

/** Tells which shape the mouse has on the page, and the title of what is under it. */
export function startMouseAgent(tellHost: (news: string) => void): void {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, originOf, holdsText, editableRoot } = dom;
  let toldCursor = "";
  let cursorIsDue = false;

  function cursorAt(element: Element, x: number, y: number): string {
    // A page may name a picture of its own, which the app would have to load. The last name is always one of the usual
    // shapes.
    const named = getComputedStyle(element).cursor.split(",").at(-1)!.trim();
    if (named !== "auto") return named;
    if ((holdsText(element) && !element.disabled) || editableRoot(element)) return "text";
    if (getComputedStyle(element).userSelect === "none") return "default";
    const node = document.caretPositionFromPoint(x, y)?.offsetNode;
    if (!(node instanceof Text) || node.parentElement !== element) return "default";
    const range = new Range();
    range.selectNodeContents(node);
    const isOver = [...range.getClientRects()].some(
      (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
    );
    return isOver ? "text" : "default";
  }

  addEventListener(
    "mousemove",
    (event) => {
      if (cursorIsDue || !event.isTrusted) return;
      cursorIsDue = true;
      const origin = originOf(event);
      after(() => {
        cursorIsDue = false;
        if (!(origin instanceof Element)) return;
        const cursor = cursorAt(origin, event.clientX, event.clientY);
        const title = (origin.closest("[title]")?.getAttribute("title") ?? "").slice(0, 500);
        if (cursor + title === toldCursor) return;
        toldCursor = cursor + title;
        tell({ type: "cursor", cursor, title });
      });
    },
    { capture: true, passive: true },
  );
}
