import type { EditCommand, PageSelection } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

type Measured = Pick<Range, "getClientRects">;
/** Too new for TypeScript, and for an older Chromium: text in a field can be measured. */
export type MeasuredField = (HTMLInputElement | HTMLTextAreaElement) & {
  createValueRange?(start: number, end: number): Measured;
};

/** Where the corner of a document lies in the view, and how large one of its pixels is there. */
interface Corner {
  readonly x: number;
  readonly y: number;
  readonly pixel: number;
}

/** Lets fingers select text, and tells where in the view the selection is. */
export interface SelectionAgent {
  /** A finger rests on the document, which lies there. */
  lieAt(corner: Corner): void;
  /**
   * Selects the word under the finger. Where text can be written and there is no word, the caret goes there: what is
   * pasted must not replace a word that only stands nearby. False when there is nothing to do.
   */
  selectAt(target: Element, x: number, y: number): boolean;
  /** The place in the text that a finger on the element means. */
  caretAt(target: Element, x: number, y: number): CaretPosition | null;
  /** Moves one end of the selection to this place in the view; the other end stays where it was at the begin. */
  extend(edge: "start" | "end", begins: boolean, x: number, y: number): void;
  /** This command of the person's was carried out on the selection. */
  edited(command: EditCommand): void;
}

export function startSelectionAgent(tellHost: (news: string) => void): SelectionAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, holdsText, isTextField, editableRoot } = dom;
  /** How long the page must rest before the selection is shown again: shorter rests would make it flicker. */
  const SETTLE_MS = 200;
  /** How far above and below a line a finger still means it where text can be written. */
  const BETWEEN_LINES = 4;
  /** Where the document lay when a finger last rested on it. */
  let held: Corner = { x: 0, y: 0, pixel: 1 };
  /** How much smaller the view shows the page than it is. */
  let shrink = 1;
  /** What a finger has selected: text of the page, or text in a field, whose ends can't be seen from here. */
  let selected: "page" | "field" | null = null;
  let isShown = false;
  let settling: ReturnType<typeof setTimeout> | undefined;
  /** The end of the selection that stays while the other one is moved. */
  let fixed: [Node, number] | null = null;
  /** Where a finger last came down. */
  let touch = { x: 0, y: 0 };

  function lieAt(corner: Corner): void {
    held = corner;
    shrink = visualViewport!.scale / corner.pixel;
  }

  function corner(): Corner {
    if (window !== top) return held;
    const { offsetLeft, offsetTop, scale } = visualViewport!;
    const pixel = scale / shrink;
    return { x: -offsetLeft * pixel, y: -offsetTop * pixel, pixel };
  }

  function selectAt(target: Element, x: number, y: number): boolean {
    const caret = caretAt(target, x, y);
    if (!caret) return false;
    const { offsetNode: node, offset } = caret;
    // A text may lie in a shadow root itself.
    const element = node instanceof Element ? node : (node.parentElement ?? (node.getRootNode() as ShadowRoot).host);
    if (holdsText(element)) {
      element.focus();
      selectInField(element, offset, x, y);
      selected = "field";
    } else {
      const root = editableRoot(element);
      const isUnderFinger = (start: number, end: number) => {
        const range = new Range();
        range.setStart(node, start);
        range.setEnd(node, end);
        return root ? isIn(range, x, y, 0, BETWEEN_LINES) : isIn(range, x, y, 12, 8);
      };
      const isText = node instanceof Text && isSelectable(element);
      const word = isText ? wordAt(node.data, offset, isUnderFinger) : null;
      if (!word && !root) return false;
      root?.focus();
      const [start, end] = word ?? [offset, offset];
      getSelection()!.setBaseAndExtent(node, start, node, end);
      selected = word ? "page" : "field";
    }
    show();
    return true;
  }

  function caretAt(target: Element, x: number, y: number): CaretPosition | null {
    const shadowRoots: ShadowRoot[] = [];
    for (
      let root = target.shadowRoot ?? target.getRootNode();
      root instanceof ShadowRoot;
      root = root.host.getRootNode()
    ) {
      shadowRoots.push(root);
    }
    const { top, height } = target.getBoundingClientRect();
    // Above and below its only line Chromium takes the beginning and the end of a field.
    const line = target instanceof HTMLInputElement ? top + height / 2 : y;
    return document.caretPositionFromPoint(x, line, { shadowRoots });
  }

  function selectInField(field: MeasuredField, caret: number, x: number, y: number): void {
    if (field.selectionStart === null) {
      // Fields for numbers and email addresses tell nothing of their text, but the caret can be moved in them.
      if (field.readOnly) {
        field.select();
        return;
      }
      const selection = getSelection()!;
      selection.modify("move", "backward", "lineboundary");
      for (let step = 0; step < caret; step++) selection.modify("move", "forward", "character");
      return;
    }
    const { value, type } = field;
    const besideY = field instanceof HTMLInputElement ? field.offsetHeight : BETWEEN_LINES;
    const isUnderFinger = (start: number, end: number) => {
      const range = field.createValueRange?.(start, end);
      return range !== undefined && isIn(range, x, y, 0, besideY);
    };
    let word = wordAt(value, caret, isUnderFinger);
    // Nobody writes here: who holds a finger on a sign or beside the text wants to copy.
    if (field.readOnly) word ??= nearestWord(value, caret);
    // Nobody sees the words of a password.
    if (type === "password") word = isUnderFinger(0, value.length) ? [0, value.length] : null;
    const [start, end] = word ?? [caret, caret];
    field.setSelectionRange(start, end);
  }

  function isIn(range: Measured, x: number, y: number, besideX: number, besideY: number): boolean {
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) =>
        x >= left - besideX && x <= right + besideX && y >= top - besideY && y <= bottom + besideY,
    );
  }

  function isSelectable(element: Element): boolean {
    return getComputedStyle(element).userSelect !== "none" && !element.closest("button");
  }

  /** The word that the caret is in or beside, if it also is under the finger. */
  function wordAt(
    text: string,
    caret: number,
    isUnderFinger: (start: number, end: number) => boolean,
  ): [start: number, end: number] | null {
    const isHeld = ([start, end]: [number, number]) => start <= caret && caret <= end && isUnderFinger(start, end);
    return wordsNear(text, caret).findLast(isHeld) ?? null;
  }

  function nearestWord(text: string, caret: number): [start: number, end: number] | null {
    const distance = ([start, end]: [number, number]) => Math.max(start - caret, caret - end);
    return wordsNear(text, caret).sort((a, b) => distance(a) - distance(b))[0] ?? null;
  }

  function wordsNear(text: string, caret: number): [start: number, end: number][] {
    const from = Math.max(caret - 100, 0);
    const near = text.slice(from, caret + 100);
    return [...new Intl.Segmenter(undefined, { granularity: "word" }).segment(near)]
      .filter(({ segment }) => !/^[\s\p{P}]*$/u.test(segment))
      .map(({ index, segment }) => [from + index, from + index + segment.length]);
  }

  function describe(): PageSelection | null {
    const { x, y, pixel } = corner();
    const toView = (left: number, top: number) => ({ x: x + left * pixel, y: y + top * pixel });
    const field = dom.focusedElement();
    if (selected === "field" && field) {
      // Passwords can't be copied.
      const hasText = holdsText(field)
        ? field.type !== "password" && String(getSelection()) !== ""
        : getSelection()?.isCollapsed === false;
      const editable = isTextField(field) || editableRoot(field) !== null;
      if (!hasText && !editable) return null;
      return { start: null, end: null, place: toView(touch.x, touch.y), hasText, editable };
    }
    const selection = getSelection();
    if (selected !== "page" || !selection || selection.isCollapsed) return null;
    const boxes = [...selection.getRangeAt(0).getClientRects()].filter(({ width }) => width > 0);
    if (boxes.length === 0) return null;
    const first = boxes[0]!;
    const last = boxes.at(-1)!;
    /** What a frame doesn't show would be drawn over the page around it. */
    const edgeAt = (x: number, line: DOMRect) => {
      const isHidden = window !== top && (x < 0 || x > innerWidth || line.bottom < 0 || line.top > innerHeight);
      return isHidden ? null : { ...toView(x, line.bottom), height: line.height * pixel };
    };
    const within = (place: number, length: number) => (window === top ? place : Math.min(Math.max(place, 0), length));
    return {
      start: edgeAt(first.left, first),
      end: edgeAt(last.right, last),
      place: toView(within(first.left, innerWidth), within(first.top, innerHeight)),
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

  /** Hides what lies over the selection while the page moves. */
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

  function edited(command: EditCommand): void {
    if (command === "selectAll") return;
    // Whoever has copied is done with the selection, but may go on writing behind it.
    if (command === "copy" && describe()?.editable) getSelection()!.modify("move", "forward", "character");
    else if (command === "copy") getSelection()?.removeAllRanges();
    forget();
  }

  addEventListener("selectionchange", () => selected && !settling && after(show), true);
  for (const type of ["scroll", "resize"]) addEventListener(type, settle, { capture: true, passive: true });
  for (const type of ["mousedown", "keydown", "input"]) addEventListener(type, forget, true);
  addEventListener(
    "touchstart",
    (event) => {
      if (!event.isTrusted) return;
      const { clientX: x, clientY: y } = event.changedTouches[0]!;
      touch = { x, y };
      settle();
    },
    { capture: true, passive: true },
  );

  return { lieAt, selectAt, caretAt, extend, edited };
}
