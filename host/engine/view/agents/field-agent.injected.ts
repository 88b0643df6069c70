import type { PageField } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";
import type { MeasuredField } from "./selection-agent.injected.ts";

declare const dom: DomAgent;

/** Tells which field has the focus and what it holds, so that the app's keyboard can follow. */
export interface FieldAgent {
  /** Tells the focused field, whether or not it has changed. */
  tellField(): void;
  /** Whether nothing in this document has the focus. */
  isUnfocused(): boolean;
  /** Scrolls to the focused field: the app's keyboard may have covered it. */
  reveal(): void;
}

export function startFieldAgent(tellHost: (news: string) => void): FieldAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, focusedElement, isTextField, editableRoot, labelOf } = dom;
  /** More context than an input method looks at. */
  const CONTEXT = 400;
  /** The height of the first line in an empty field, its margin included. */
  const FIRST_LINE = 30;
  /** How often changes are told at most: a page can move the caret thousands of times a second. */
  const FOLLOW_MS = 16;
  let toldField = "null";
  let toldLine = "null";
  let fieldIsDue = false;
  let followedAt = Number.NEGATIVE_INFINITY;

  function selectionIn(root: HTMLElement): Selection | null {
    return (root.getRootNode() as Document).getSelection?.() ?? getSelection();
  }

  /** The paragraph around the caret of an editable element: its texts, and where the selection lies in them. */
  function paragraphAtCaret(root: HTMLElement) {
    // Only the page knows what an element with an `EditContext` holds, and where.
    if ("editContext" in root && root.editContext) return null;
    const selection = selectionIn(root);
    const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
    if (!range || !root.contains(range.startContainer)) return null;
    let block: Node = range.commonAncestorContainer;
    while (block !== root && (!(block instanceof Element) || getComputedStyle(block).display.startsWith("inline"))) {
      block = block.parentNode!;
    }
    const texts: Text[] = [];
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    while (texts.length < 200 && walker.nextNode()) texts.push(walker.currentNode as Text);
    const offsetOf = (node: Node, offset: number) => {
      let length = 0;
      for (const text of texts) {
        if (text === node) return length + offset;
        if (node.childNodes[offset] && node.childNodes[offset]!.compareDocumentPosition(text) & 4) return length;
        if (!node.contains(text) && node.compareDocumentPosition(text) & 4) return length;
        length += text.length;
      }
      return length;
    };
    return {
      selection: selection!,
      texts,
      text: texts.map((text) => text.data).join(""),
      start: offsetOf(range.startContainer, range.startOffset),
      end: offsetOf(range.endContainer, range.endOffset),
    };
  }

  /** The line in which the caret is, as far as that can be measured. */
  function lineAtCaret(): DOMRect | null {
    const element = focusedElement();
    if (isTextField(element)) return lineInField(element);
    const root = editableRoot(element);
    return root && lineInEditor(root);
  }

  function lineInField(field: MeasuredField): DOMRect {
    const { value, selectionEnd } = field;
    const caret = selectionEnd ?? 0;
    let end = caret;
    // A line break has no box of its own.
    while (value[end - 1] === "\n") end--;
    const line = end > 0 && [...(field.createValueRange?.(end - 1, end).getClientRects() ?? [])].at(-1);
    const box = field.getBoundingClientRect();
    if (!line) return beginOf(box, field instanceof HTMLInputElement ? box.height : FIRST_LINE);
    if (end === caret) return new DOMRect(line.right, line.top, 0, line.height);
    const below = (caret - end) * (Number.parseFloat(getComputedStyle(field).lineHeight) || line.height);
    return new DOMRect(box.left, line.top + below, 0, line.height);
  }

  function lineInEditor(root: HTMLElement): DOMRect {
    // Only the page knows where in it the caret is.
    if ("editContext" in root && root.editContext) return root.getBoundingClientRect();
    const selection = selectionIn(root);
    const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
    // An empty line has no text, only the element that breaks it.
    const child = range?.startContainer.childNodes[range.startOffset];
    const element = child instanceof Element ? child : root;
    return range?.getClientRects()[0] ?? beginOf(element.getBoundingClientRect(), FIRST_LINE);
  }

  function beginOf({ left, top, height }: DOMRect, most: number): DOMRect {
    return new DOMRect(left, top, 0, Math.min(height, most));
  }

  function describeField(): PageField | null {
    const element = focusedElement();
    const isText = isTextField(element);
    const root = isText ? null : editableRoot(element);
    if (!element || (!isText && !root)) return null;
    const type = element instanceof HTMLInputElement ? element.type : "";
    let content = { text: "", start: 0, end: 0 };
    if (root) content = paragraphAtCaret(root) ?? content;
    else if (isText && element.selectionStart !== null) {
      content = { text: element.value, start: element.selectionStart, end: element.selectionEnd! };
    }
    const { text, start, end } = content;
    const before = text.slice(Math.max(start - CONTEXT, 0), start);
    // Of a long selection both ends do: the app would have to hold all that a page can select, again and again.
    const isLong = end - start > 2 * CONTEXT;
    const selected = isLong
      ? text.slice(start, start + CONTEXT) + text.slice(end - CONTEXT, end)
      : text.slice(start, end);
    const byType: Record<string, string> = {
      number: "decimal",
      tel: "tel",
      email: "email",
      url: "url",
      search: "search",
    };
    return {
      kind: type === "password" ? "password" : element instanceof HTMLInputElement ? "line" : "lines",
      inputMode: (element as HTMLElement).inputMode || (byType[type] ?? "text"),
      enterKeyHint: (element as HTMLElement).enterKeyHint || (element instanceof HTMLInputElement ? "go" : "enter"),
      autocapitalize: (element as HTMLElement).autocapitalize || (type === "email" || type === "url" ? "none" : ""),
      autocorrect: (element as HTMLElement).autocorrect !== false && (element as HTMLElement).spellcheck,
      label: labelOf(element),
      text: before + selected + text.slice(end, end + CONTEXT),
      start: before.length,
      end: before.length + selected.length,
    };
  }

  function tellField(): void {
    const field = describeField();
    toldField = JSON.stringify(field);
    tell({ type: "field", field });
  }

  function followField(): void {
    if (fieldIsDue) return;
    fieldIsDue = true;
    // Unlike a timer, no page can clear this together with its own.
    AbortSignal.timeout(Math.max(followedAt + FOLLOW_MS - performance.now(), 0)).onabort = () => {
      fieldIsDue = false;
      followedAt = performance.now();
      if (JSON.stringify(describeField()) !== toldField) tellField();
      tellLine();
    };
  }

  function tellLine(): void {
    const box = lineAtCaret();
    if (!box) return;
    const { offsetLeft, offsetTop } = visualViewport!;
    const line = { x: box.x - offsetLeft, y: box.y - offsetTop, width: Math.max(box.width, 1), height: box.height };
    const news = JSON.stringify(line);
    // A frame doesn't know when it is moved itself.
    if (news !== toldLine || window !== top) tell({ type: "caret", line });
    toldLine = news;
  }

  function widen(before: number, after: number): void {
    const element = focusedElement();
    if (isTextField(element)) {
      if (element.selectionStart === null) return;
      const start = Math.max(element.selectionStart - before, 0);
      element.setSelectionRange(start, element.selectionEnd! + after);
      return;
    }
    const root = editableRoot(element);
    const paragraph = root && paragraphAtCaret(root);
    if (!paragraph) return;
    const placeOf = (offset: number): [Text, number] | null => {
      for (const text of paragraph.texts) {
        if (offset <= text.length) return [text, offset];
        offset -= text.length;
      }
      return null;
    };
    const start = placeOf(Math.max(paragraph.start - before, 0));
    const end = placeOf(paragraph.end + after);
    if (start && end) paragraph.selection.setBaseAndExtent(...start, ...end);
  }

  dom.onNamelessKey((keyCode) => {
    // Those of editing commands have small codes, or none.
    if (keyCode > 0x7fff) widen((keyCode >> 15) - 0x4000, (keyCode & 0x7fff) - 0x4000);
  });
  for (const type of ["focusin", "focusout", "selectionchange", "input", "pageshow", "scroll"]) {
    addEventListener(type, followField, true);
  }
  visualViewport!.addEventListener("scroll", followField);
  // A tap on the field that has the focus already opens the keyboard again.
  addEventListener("click", (event) => event.isTrusted && after(tellField), true);

  function isUnfocused(): boolean {
    return !document.activeElement || document.activeElement === document.body;
  }

  function reveal(): void {
    const element = focusedElement();
    if (isTextField(element) || editableRoot(element)) element!.scrollIntoView({ block: "nearest" });
  }

  addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted || event.key !== "Tab" || event.ctrlKey || event.altKey) return;
      after(() => {
        if (!event.defaultPrevented && isUnfocused()) tell({ type: "leave", backwards: event.shiftKey });
      });
    },
    true,
  );

  return { tellField, isUnfocused, reveal };
}
