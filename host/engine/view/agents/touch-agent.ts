import type { PageMenu, PageSelection } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.ts";

declare const dom: DomAgent;

/** Tells what is under a resting finger or a right click, and lets fingers select text. */
export interface TouchAgent {
  /**
   * A finger rests where it last came down; false when the page wants to keep the touch for itself. The finger's
   * place in the view, and the size that one of the page's pixels has there, tell where the document lies.
   */
  hold(x: number, y: number, pixel: number): boolean;
  /** Moves one end of the selection to this place in the view; the other end stays where it was at the begin. */
  extend(edge: "start" | "end", begins: boolean, x: number, y: number): void;
  endSelection(): void;
}

export function startTouchAgent(tellHost: (news: string) => void): TouchAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, originOf, isFromTouch, isTextField, editableRoot } = dom;
  /** Long enough that nothing flickers while the page moves under its selection. */
  const SETTLE_MS = 200;
  let touch = { target: null as Element | null, x: 0, y: 0 };
  let isAsking = false;
  let ignoresTap = false;
  /** The last key asks for a menu. */
  let wantsMenu = false;

  function menuOf(origin: Element): PageMenu {
    const path: Element[] = [];
    for (let element: Element | null = origin; element; ) {
      path.push(element);
      element = element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;
    }
    const link = path.find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
    const picture = path[0] instanceof HTMLImageElement ? path[0].currentSrc || path[0].src : "";
    const field = path.find(isTextField);
    const selection = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : (getSelection()?.toString() ?? "");
    return {
      kind: "menu",
      link: link?.href.slice(0, 100_000) ?? "",
      linkText: (link?.textContent ?? "").trim().slice(0, 1000),
      picture: picture.slice(0, 100_000),
      selection: selection.slice(0, 1000),
      editable: Boolean(field) || editableRoot(origin) !== null,
    };
  }

  function hold(x: number, y: number, pixel: number): boolean {
    const { target } = touch;
    if (!target?.isConnected) return true;
    isAsking = true;
    const isFree = target.dispatchEvent(
      new PointerEvent("contextmenu", {
        bubbles: true,
        cancelable: true,
        composed: true,
        view: window,
        clientX: touch.x,
        clientY: touch.y,
        pointerType: "touch",
        isPrimary: true,
      }),
    );
    isAsking = false;
    // The finger has rested too long for a tap.
    ignoresTap = true;
    if (!isFree) return false;
    held = { x: x - touch.x * pixel, y: y - touch.y * pixel, pixel };
    shrink = visualViewport!.scale / pixel;
    if (!target.closest("a[href], area[href], img")) return selectWordAt(touch.x, touch.y);
    tell({ type: "menu", menu: menuOf(target) });
    return true;
  }

  // ---- Selecting with fingers --------------------------------------------------------------------------------

  /** Where the corner of a frame's document lies in the view, and how large one of its pixels is there. */
  let held = { x: 0, y: 0, pixel: 1 };
  /** How much smaller than it is the view shows the page. */
  let shrink = 1;
  /** What a finger has selected: text of the page, or text in a field, whose ends can't be seen from here. */
  let selected: "page" | "field" | null = null;
  let isShown = false;
  let settling: ReturnType<typeof setTimeout> | undefined;
  /** The end of the selection that stays while the other one is moved. */
  let fixed: [Node, number] | null = null;

  function corner(): typeof held {
    if (window !== top) return held;
    const { offsetLeft, offsetTop, scale } = visualViewport!;
    const pixel = scale / shrink;
    return { x: -offsetLeft * pixel, y: -offsetTop * pixel, pixel };
  }

  /** False when there is nothing to select. */
  function selectWordAt(x: number, y: number): boolean {
    const caret = document.caretPositionFromPoint(x, y);
    const node = caret?.offsetNode;
    if (!caret || !node) return false;
    if (isTextField(node as Element)) {
      const field = node as HTMLInputElement;
      field.focus();
      if (field.selectionStart !== null) field.setSelectionRange(...wordAt(field.value, caret.offset));
      selected = "field";
    } else if (node instanceof Text && isSelectable(node.parentElement!)) {
      const range = new Range();
      const [start, end] = wordAt(node.data, caret.offset);
      range.setStart(node, start);
      range.setEnd(node, end);
      const isHit = [...range.getClientRects()].some(
        (box) => x >= box.left - 12 && x <= box.right + 12 && y >= box.top - 8 && y <= box.bottom + 8,
      );
      if (!isHit || range.toString().trim() === "") return false;
      editableRoot(node.parentElement)?.focus();
      getSelection()!.setBaseAndExtent(node, start, node, end);
      selected = "page";
    } else {
      const root = editableRoot(node instanceof Element ? node : node.parentElement);
      if (!root) return false;
      root.focus();
      selected = "field";
    }
    show();
    return true;
  }

  function isSelectable(element: Element): boolean {
    return getComputedStyle(element).userSelect !== "none" && !element.closest("button");
  }

  function wordAt(text: string, offset: number): [start: number, end: number] {
    const from = Math.max(offset - 100, 0);
    const near = text.slice(from, offset + 100);
    const words = [...new Intl.Segmenter(undefined, { granularity: "word" }).segment(near)];
    const at = Math.min(offset - from, Math.max(near.length - 1, 0));
    const word = words.find(({ index, segment }) => index <= at && at < index + segment.length);
    return word ? [from + word.index, from + word.index + word.segment.length] : [offset, offset];
  }

  function describe(): PageSelection | null {
    const { x, y, pixel } = corner();
    const toView = (left: number, top: number) => ({ x: x + left * pixel, y: y + top * pixel });
    const field = dom.focusedElement();
    if (selected === "field" && field) {
      const hasText = isTextField(field)
        ? field.selectionStart !== field.selectionEnd
        : getSelection()?.isCollapsed === false;
      return { start: null, end: null, place: toView(touch.x, touch.y), hasText, editable: true };
    }
    const selection = getSelection();
    if (selected !== "page" || !selection || selection.isCollapsed) return null;
    const boxes = [...selection.getRangeAt(0).getClientRects()].filter(({ width }) => width > 0);
    if (boxes.length === 0) return null;
    const first = boxes[0]!;
    const last = boxes.at(-1)!;
    return {
      start: { ...toView(first.left, first.bottom), height: first.height * pixel },
      end: { ...toView(last.right, last.bottom), height: last.height * pixel },
      place: toView(first.left, first.top),
      hasText: true,
      editable: editableRoot(selection.anchorNode!.parentElement) !== null,
    };
  }

  function show(): void {
    const selection = describe();
    if (!selection) selected = null;
    if (!selection && !isShown) return;
    isShown = selection !== null;
    tell({ type: "selection", selection });
  }

  function hide(): void {
    if (isShown) tell({ type: "selection", selection: null });
    isShown = false;
  }

  /** What moves is hidden until it rests. */
  function settle(): void {
    if (!selected) return;
    hide();
    clearTimeout(settling);
    settling = setTimeout(() => {
      settling = undefined;
      show();
    }, SETTLE_MS);
  }

  function forget(): void {
    selected = null;
    clearTimeout(settling);
    settling = undefined;
    hide();
  }

  function extend(edge: "start" | "end", begins: boolean, x: number, y: number): void {
    const selection = getSelection();
    if (!selection?.rangeCount) return;
    const range = selection.getRangeAt(0);
    if (begins || !fixed) {
      fixed = edge === "start" ? [range.endContainer, range.endOffset] : [range.startContainer, range.startOffset];
    }
    const { x: left, y: top, pixel } = corner();
    const caret = document.caretPositionFromPoint((x - left) / pixel, (y - top) / pixel);
    if (!(caret?.offsetNode instanceof Text) || !isSelectable(caret.offsetNode.parentElement!)) return;
    if (caret.offsetNode === fixed[0] && caret.offset === fixed[1]) return;
    selection.setBaseAndExtent(...fixed, caret.offsetNode, caret.offset);
  }

  function endSelection(): void {
    const field = dom.focusedElement();
    if (selected === "field" && isTextField(field)) field.setSelectionRange(field.selectionEnd, field.selectionEnd);
    else getSelection()?.removeAllRanges();
    forget();
  }

  // First of all, so that nothing else takes a finger that has rested for a tap.
  for (const type of ["mousedown", "mouseup", "click"]) {
    addEventListener(
      type,
      (event) => {
        if (!ignoresTap || !isFromTouch(event)) return;
        event.stopImmediatePropagation();
        event.preventDefault();
      },
      true,
    );
  }
  addEventListener("selectionchange", () => selected && !settling && after(show), true);
  for (const type of ["scroll", "resize"]) addEventListener(type, settle, { capture: true, passive: true });
  for (const type of ["mousedown", "keydown"]) addEventListener(type, forget, true);

  /** Keeps a page out of Chromium's cache: with two fingers in there, later pages of the tab would get no touches. */
  const leaveForGood = () => {};
  addEventListener(
    "touchstart",
    (event) => {
      if (!event.isTrusted) return;
      if (event.touches.length > 1) addEventListener("unload", leaveForGood);
      const { clientX: x, clientY: y } = event.changedTouches[0]!;
      touch = { target: originOf(event), x, y };
      ignoresTap = false;
      tell({ type: "touched" });
      settle();
    },
    { capture: true, passive: true },
  );
  addEventListener("mousedown", (event) => event.isTrusted && tell({ type: "touched" }), true);
  addEventListener(
    "keydown",
    ({ key, shiftKey }) => {
      wantsMenu = key === "ContextMenu" || (key === "F10" && shiftKey);
    },
    true,
  );
  addEventListener(
    "contextmenu",
    (event) => {
      if (isAsking || !event.isTrusted) return;
      // After a touch Chromium also asks for one, without a button, when everything is selected by keys.
      const isWanted = event.button >= 0 || wantsMenu;
      wantsMenu = false;
      if (!isWanted) return;
      const origin = originOf(event);
      after(() => {
        if (!event.defaultPrevented) tell({ type: "menu", menu: menuOf(origin) });
      });
    },
    true,
  );

  return { hold, extend, endSelection };
}
