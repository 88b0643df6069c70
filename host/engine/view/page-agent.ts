/*
 * Reports to the host, as JSON text, what a document's focus, pickers, menus, cursor and clipboard
 * are doing, and hands back functions through which the host acts on it. Listeners on the window
 * often put their work off by one timer turn, so that it sees the outcome of an event: where the
 * focus went, or whether the page prevented the default. Reports and requests meet in shared
 * variables. A picker that was told stays in `picked` until `aimAt`, `choose`, `setValue` or
 * `dismiss` uses it up, and the last touch waits in `touch` for `hold`.
 */
import type { DatePicker, PageField, PageMenu, PickerOption } from "../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "./agent-news.ts";

/** What the host can ask of a document. */
export interface PageAgent {
  /** A finger rests where it last came down; false when the page wants to keep the touch for itself. */
  hold(): boolean;
  /** Tells what the focused field holds, changed or not. */
  tellField(): void;
  /** Widens the selection in the focused field: what is typed next takes its place. */
  widen(before: number, after: number): void;
  /**
   * Brings the list to the neighbour of this option, so that one step down chooses it: the page then hears of
   * it from Chromium itself, but not of the key. False when there is nothing to change.
   */
  aimAt(option: number): boolean;
  /** Chooses exactly these options of a list that takes several. */
  choose(options: number[]): void;
  /**
   * Works on the input whose picker was told last, and only once, as the picker ends with it. An
   * equal value changes nothing and sends the page no events.
   */
  setValue(value: string): void;
  /** The picker was closed without a choice. */
  dismiss(): void;
  /** Whether the keyboard is nowhere in this document. */
  isUnfocused(): boolean;
  /** Lets the next paste tell what the clipboard holds instead of pasting it; false when it would go elsewhere. */
  expectPaste(): boolean;
  /**
   * Takes back `expectPaste`. If no paste came, the person's own next one would otherwise be kept
   * from the page.
   */
  endPaste(): void;
  /**
   * An empty `html` is left out, so the clipboard then gets plain text alone.
   */
  copy(text: string, html: string): void;
}

/**
 * Watches a document from a world of its own, which the page's scripts can neither see nor touch. The function is
 * sent to Chromium as text: it can use nothing from outside of it.
 */
export function startPageAgent(tellHost: (news: string) => void): PageAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  /** Runs after the page's own listeners and what Chromium does about the event. */
  const after = (work: () => void) => void setTimeout(work, 0);
  // At the window, the target of an event inside a shadow tree is only the host element, while the
  // path begins with the real one. The path is empty once the event has been dispatched, so this
  // has to be called in the listener and not within `after`.
  const originOf = (event: Event) => event.composedPath()[0] as Element;

  // ---- Keys that the person didn't press --------------------------------------------------------------------

  let hidesNextKey = false;
  // Being the first keydown listener that the agent adds to the window, it also stops the agent's
  // own later ones: a hidden key neither looks for a picker nor counts as Tab.
  addEventListener(
    "keydown",
    (event) => {
      // Editing commands come with a key that has no name.
      if (event.key === "" || hidesNextKey) event.stopImmediatePropagation();
      // One key only: left set, it would hide what the person types next.
      hidesNextKey = false;
    },
    true,
  );

  // ---- The focused field -------------------------------------------------------------------------------------

  const TYPED = new Set(["text", "search", "url", "tel", "email", "password", "number", ""]);
  /** More context than an input method looks at. */
  const CONTEXT = 400;
  // The JSON of no field at all, so a document that starts without a focused field has nothing to
  // tell.
  let toldField = "null";
  let fieldIsDue = false;

  // The document names only the outermost shadow host as active, so this goes down through nested
  // open shadow trees. In a closed one it ends at the host.
  function focusedElement(): Element | null {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  }

  // Read-only and disabled fields don't count, nor do inputs such as checkboxes, so none of them
  // is described to the host as a field.
  function isTextField(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
    if (element instanceof HTMLTextAreaElement) return !element.readOnly && !element.disabled;
    return element instanceof HTMLInputElement && TYPED.has(element.type) && !element.readOnly && !element.disabled;
  }

  function editableRoot(element: Element | null): HTMLElement | null {
    if (document.designMode === "on") return document.body;
    if (!(element instanceof HTMLElement) || !element.isContentEditable) return null;
    let root = element;
    // The outermost editable element is the one that takes the focus; those within it are merely
    // editable by inheritance or by their own attribute.
    while (root.parentElement?.isContentEditable) root = root.parentElement;
    return root;
  }

  /** The paragraph around the caret of an editable element: its texts, and where the selection lies in them. */
  function paragraphAtCaret(root: HTMLElement) {
    // A shadow tree may have a selection of its own, which the document's doesn't show in full.
    // Where its root has no such method, the window's is used.
    const selection = (root.getRootNode() as Document).getSelection?.() ?? getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
    if (!range || !root.contains(range.startContainer)) return null;
    let block: Node = range.commonAncestorContainer;
    // Climbs from the selection's common container to the first element that isn't inline, but
    // never beyond the root. From a text in a bold part of a paragraph it goes to the bold element
    // and then to the paragraph.
    while (block !== root && (!(block instanceof Element) || getComputedStyle(block).display.startsWith("inline"))) {
      block = block.parentNode!;
    }
    const texts: Text[] = [];
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    // A block without inner blocks can still be huge, so only its first 200 texts are taken.
    // Offsets count within these.
    while (texts.length < 200 && walker.nextNode()) texts.push(walker.currentNode as Text);
    // Turns a place in the document into an offset in the joined texts by adding up the lengths of
    // those before it. The 4 is the bit for "follows". If a paragraph's two child elements hold
    // "ab" and "cd", the place before its second child passes "ab", finds that "cd" follows, and
    // gives 2.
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

  function labelOf(element: Element): string {
    // Only a missing name leads on to the next source: an empty aria-label is taken as it is and
    // hides the label element, the placeholder and the title.
    const named = element.getAttribute("aria-label") ?? (element as HTMLInputElement).labels?.[0]?.textContent;
    return (named ?? element.getAttribute("placeholder") ?? element.getAttribute("title") ?? "").trim().slice(0, 200);
  }

  function describeField(): PageField | null {
    const element = focusedElement();
    const isText = isTextField(element);
    const root = isText ? null : editableRoot(element);
    if (!element || (!isText && !root)) return null;
    const type = element instanceof HTMLInputElement ? element.type : "";
    // Stays like this for inputs that have no selection to read, such as those for numbers and
    // e-mail addresses, whose `selectionStart` is null. The field is then told with an empty text,
    // whatever it holds.
    let content = { text: "", start: 0, end: 0 };
    if (root) content = paragraphAtCaret(root) ?? content;
    else if (isText && element.selectionStart !== null) {
      content = { text: element.value, start: element.selectionStart, end: element.selectionEnd! };
    }
    // The text is cut around the selection, and the offsets move with it. With the caret at 1000
    // of 1500 characters, the cut is at 600, characters 600 to 1400 are told, and the caret is at
    // 400 in them.
    const cut = Math.max(content.start - CONTEXT, 0);
    const byType: Record<string, string> = {
      number: "decimal",
      tel: "tel",
      email: "email",
      url: "url",
      search: "search",
    };
    // What the page states in its attributes goes first; the type of the input only fills the
    // gaps.
    return {
      kind: type === "password" ? "password" : element instanceof HTMLInputElement ? "line" : "lines",
      inputMode: (element as HTMLElement).inputMode || (byType[type] ?? "text"),
      enterKeyHint: (element as HTMLElement).enterKeyHint || (element instanceof HTMLInputElement ? "go" : "enter"),
      autocapitalize: (element as HTMLElement).autocapitalize || (type === "email" || type === "url" ? "none" : ""),
      autocorrect: (element as HTMLElement).autocorrect !== false && (element as HTMLElement).spellcheck,
      label: labelOf(element),
      text: content.text.slice(cut, content.end + CONTEXT),
      start: content.start - cut,
      end: content.end - cut,
    };
  }

  function tellField(): void {
    const field = describeField();
    // Remembered even when the host asked for it, so that `followField` compares with what the
    // host really knows.
    toldField = JSON.stringify(field);
    tell({ type: "field", field });
  }

  // One keystroke may cause several of the events listened to below. They share one timer, and the
  // field is told only if its description differs from the last one.
  function followField(): void {
    if (fieldIsDue) return;
    fieldIsDue = true;
    after(() => {
      fieldIsDue = false;
      if (JSON.stringify(describeField()) !== toldField) tellField();
    });
  }

  // The parameter `after` is a number of characters and hides the function of the same name in
  // here. In editable elements the widening stays within the paragraph at the caret.
  function widen(before: number, after: number): void {
    const element = focusedElement();
    if (isTextField(element)) {
      if (element.selectionStart === null) return;
      const start = Math.max(element.selectionStart - before, 0);
      // An end beyond the text needs no check, as the browser limits it to the length of the
      // value.
      element.setSelectionRange(start, element.selectionEnd! + after);
      return;
    }
    const root = editableRoot(element);
    const paragraph = root && paragraphAtCaret(root);
    if (!paragraph) return;
    // The way back from an offset in the joined texts to a text node. With texts of 2 and 3
    // characters, offset 4 is place 2 in the second, while offset 2 is still the end of the first.
    // Beyond the last text it gives null, and the selection then stays as it was.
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

  for (const type of ["focusin", "focusout", "selectionchange", "input", "pageshow"]) {
    addEventListener(type, followField, true);
  }

  // ---- Pickers -----------------------------------------------------------------------------------------------

  const DATES = new Set(["date", "datetime-local", "month", "week", "time"]);
  // The element whose picker the host was told of last. The host's answers carry no element and
  // are applied to this one.
  let picked: HTMLSelectElement | HTMLInputElement | null = null;
  let pickerWatch: ReturnType<typeof setInterval> | undefined;

  /** Chromium opens its own pickers, which nobody sees: that they are open tells that one is wanted. */
  function lookForPicker(): void {
    // The focused element goes first because it is also found inside shadow trees, which
    // `querySelector` doesn't enter.
    const found = [focusedElement(), document.querySelector(":is(select, input):open")];
    const element = found.find((candidate) => candidate?.matches(":is(select, input):open"));
    // This runs after every click and key, so a picker that was already told must not be told
    // again.
    if (element && element !== picked) ask(element as HTMLSelectElement | HTMLInputElement, true);
  }

  // `native` says that Chromium has its own picker open for the element; otherwise the agent asks
  // on its own account. Elements of other kinds leave the current picker as it is.
  function ask(element: HTMLSelectElement | HTMLInputElement, native: boolean): void {
    if (element instanceof HTMLSelectElement) {
      // Such a list is a part of the page, and so of its picture.
      if (native && getComputedStyle(element).appearance === "base-select") return;
      const options = optionsOf(element);
      tell({ type: "options", label: labelOf(element), multiple: element.multiple, native, options });
    } else if (element.type === "color") {
      const suggestions = [...(element.list?.options ?? [])].map((option) => option.value).slice(0, 40);
      tell({ type: "color", native, label: labelOf(element), value: element.value, suggestions });
    } else if (DATES.has(element.type)) {
      const { type, value, min, max, required } = element;
      const kind = type as DatePicker["kind"];
      // Zero stands for any step. A missing or unreadable step becomes 60 for times, which count
      // it in seconds, and 1 for the other kinds: "900" gives 900, while an empty one on a time
      // field gives 60.
      const step =
        element.step === "any" ? 0 : Number(element.step) || (kind === "time" || kind === "datetime-local" ? 60 : 1);
      tell({ type: "date", native, picker: { kind, label: labelOf(element), value, min, max, step, required } });
    } else return;
    picked = element;
    clearInterval(pickerWatch);
    // An element that is removed from the document sends no event of its own, so this looks five
    // times a second. Only lists that Chromium opened must also still be open; for the others it
    // is enough to be in the document.
    pickerWatch = setInterval(() => {
      const isOpen =
        element.isConnected && (!native || !(element instanceof HTMLSelectElement) || element.matches(":open"));
      if (!isOpen && picked === element) endPicker(true);
    }, 200);
  }

  // Only an end that came from the page is told: where the host itself answered, it knows already.
  function endPicker(byPage: boolean): void {
    clearInterval(pickerWatch);
    picked = null;
    if (byPage) tell({ type: "closed" });
  }

  /** The options as they are listed, each group with its headline before them. */
  function listOf(select: HTMLSelectElement): (HTMLOptionElement | HTMLOptGroupElement)[] {
    // The query gives document order, which puts each group before its options. `optionsOf`,
    // `aimAt` and `choose` all count by this list, so a change here moves the meaning of the
    // indexes that the host sends back.
    const list = [...select.querySelectorAll<HTMLOptionElement | HTMLOptGroupElement>("option, optgroup")];
    return list.filter((item) => item instanceof HTMLOptGroupElement || getComputedStyle(item).display !== "none");
  }

  function isDisabled(item: HTMLOptionElement | HTMLOptGroupElement): boolean {
    // An option in a disabled group can't be chosen, though its own `disabled` is false.
    return item.disabled || (item.parentElement instanceof HTMLOptGroupElement && item.parentElement.disabled);
  }

  function optionsOf(select: HTMLSelectElement): PickerOption[] {
    return listOf(select)
      .slice(0, 10_000)
      .map((item) => ({
        text: (item instanceof HTMLOptionElement ? item.label || item.text : item.label).slice(0, 1000),
        isGroup: item instanceof HTMLOptGroupElement,
        inGroup: item.parentElement instanceof HTMLOptGroupElement,
        disabled: isDisabled(item),
        selected: item instanceof HTMLOptionElement && item.selected,
      }));
  }

  function aimAt(index: number): boolean {
    // Kept first, as `endPicker` clears `picked`.
    const select = picked;
    endPicker(false);
    if (!(select instanceof HTMLSelectElement)) return false;
    const list = listOf(select);
    // The arrow key passes over disabled options, so the neighbour has to be sought among the
    // others. In a list of A (disabled), B and C, aiming at C selects B, from where one step down
    // leads to C.
    const reachable = list.filter((item) => item instanceof HTMLOptionElement && !isDisabled(item));
    const wanted = reachable.indexOf(list[index]!);
    if (wanted < 0 || reachable[wanted] === select.selectedOptions[0]) return false;
    select.focus();
    // The first option that can be reached has no neighbour before it, so nothing is selected and
    // the step down arrives at it.
    select.selectedIndex = wanted === 0 ? -1 : (reachable[wanted - 1] as HTMLOptionElement).index;
    hidesNextKey = true;
    return true;
  }

  // Values set by a script cause no events, so the page would not notice the choice. As with the
  // browser's own, only "input" leaves a shadow tree.
  function tellPage(element: HTMLElement): void {
    element.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    element.dispatchEvent(new Event("change", { bubbles: true }));
  }

  function choose(chosen: number[]): void {
    const select = picked;
    endPicker(false);
    if (!(select instanceof HTMLSelectElement)) return;
    const before = JSON.stringify(optionsOf(select));
    for (const [index, item] of listOf(select).entries()) {
      // Disabled options keep their state, even if it is selected.
      if (item instanceof HTMLOptionElement && !isDisabled(item)) item.selected = chosen.includes(index);
    }
    if (JSON.stringify(optionsOf(select)) !== before) tellPage(select);
  }

  function setValue(value: string): void {
    const input = picked;
    endPicker(false);
    if (!(input instanceof HTMLInputElement) || input.value === value) return;
    input.value = value;
    tellPage(input);
  }

  function dismiss(): void {
    endPicker(false);
  }

  /** Fields that a finger opens as a whole, while a mouse reaches their parts. */
  function isOpenedByTouch(element: Element): element is HTMLInputElement {
    return element instanceof HTMLInputElement && DATES.has(element.type) && !element.disabled && !element.readOnly;
  }

  addEventListener(
    "mousedown",
    (event) => {
      // Chromium opens its picker only after the listeners have run. This timer is also set before
      // the one below, which can thus see in `picked` that the field was told already.
      after(lookForPicker);
      const isTouch = (event as UIEvent & { sourceCapabilities?: { firesTouchEvents: boolean } }).sourceCapabilities
        ?.firesTouchEvents;
      const field = originOf(event);
      if (!isTouch || !event.isTrusted || !isOpenedByTouch(field)) return;
      // Only after the page's listeners is it certain whether the page prevented the press.
      after(() => {
        if (!event.defaultPrevented && field !== picked) ask(field, field.matches(":open"));
      });
    },
    true,
  );
  // The rows of a list that takes several options are too small for a finger.
  addEventListener(
    "touchend",
    (event) => {
      const list = touch.target?.closest("select");
      const { clientX, clientY } = event.changedTouches[0]!;
      // A tap ends with no finger left and less than 10 pixels from its start: 6 across and 7 down
      // still is one (9.2), 6 and 8 is not (10).
      const isTap = event.touches.length === 0 && Math.hypot(clientX - touch.x, clientY - touch.y) < 10;
      if (!isTap || !list?.multiple || list.disabled || !event.cancelable || event.defaultPrevented) return;
      // Without the mouse events that would follow the tap, Chromium doesn't select the row under
      // the finger. The listener must not be passive for this.
      event.preventDefault();
      list.focus();
      ask(list, false);
    },
    { passive: false },
  );
  addEventListener(
    "click",
    () =>
      after(() => {
        lookForPicker();
        // A tap on the field that has the focus already opens the keyboard again.
        tellField();
      }),
    true,
  );
  addEventListener("keydown", () => after(lookForPicker), true);

  // ---- What stops a form -------------------------------------------------------------------------------------

  addEventListener(
    "invalid",
    (event) =>
      after(() => {
        // By now the event's path is empty, so it is the target that counts here.
        const field = originOf(event) ?? event.target;
        // Every invalid field gets its own event, but only the one that has the focus afterwards
        // is told, so a form with several mistakes gives one message.
        if (event.defaultPrevented || focusedElement() !== field) return;
        tell({ type: "complaint", text: (field as HTMLInputElement).validationMessage.slice(0, 500) });
      }),
    true,
  );

  // ---- Menus -------------------------------------------------------------------------------------------------

  let touch = { target: null as Element | null, x: 0, y: 0 };
  let menuFromTouch = false;

  function menuOf(origin: Element | null, isTouch: boolean): PageMenu {
    const path: Element[] = [];
    for (let element = origin; element; ) {
      path.push(element);
      // At the top of a shadow tree the path goes on with its host, so a link around a component
      // is found from within it.
      element = element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;
    }
    const link = path.find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
    // Only an image that was hit itself counts, not one that merely surrounds or lies under the
    // target. `currentSrc` is what was actually picked among several sources.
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
      touch: isTouch,
    };
  }

  function hold(): boolean {
    const { target, x, y } = touch;
    // The element may have been removed since the touch. There is nothing to show then, and the
    // page has no claim to the touch either.
    if (!target?.isConnected) return true;
    menuFromTouch = true;
    // The page gets the event that a long press would bring, and dispatching returns only after
    // its listeners have run: false means that one of them prevented it. The flag around it keeps
    // the agent's own listener from telling a second menu.
    const isFree = target.dispatchEvent(
      new PointerEvent("contextmenu", {
        ...{ bubbles: true, cancelable: true, composed: true, view: window },
        ...{ clientX: x, clientY: y, pointerType: "touch", isPrimary: true },
      }),
    );
    menuFromTouch = false;
    if (!isFree) return false;
    // Has to come before `menuOf`, which reads the selection. Links and pictures are meant as a
    // whole, so no word is selected in them.
    if (!target.closest("a[href], area[href], img")) selectWordAt(x, y);
    const menu = menuOf(target, true);
    if (menu.link || menu.picture || menu.selection || menu.editable) tell({ type: "menu", menu });
    return true;
  }

  function selectWordAt(x: number, y: number): void {
    const caret = document.caretPositionFromPoint(x, y);
    if (!caret) return;
    const { offsetNode, offset } = caret;
    if (isTextField(offsetNode as Element)) {
      const field = offsetNode as HTMLInputElement;
      field.focus();
      const [start, end] = wordAt(field.value, offset);
      if (field.selectionStart !== null) field.setSelectionRange(start, end);
    } else if (offsetNode instanceof Text) {
      if (getComputedStyle(offsetNode.parentElement!).userSelect === "none") return;
      const range = new Range();
      const [start, end] = wordAt(offsetNode.data, offset);
      range.setStart(offsetNode, start);
      range.setEnd(offsetNode, end);
      // The caret position is that of the nearest text, which may be far from the finger. The word
      // counts only if the touch is within 12 pixels beside it or 8 above or below.
      const isHit = [...range.getClientRects()].some(
        (box) => x >= box.left - 12 && x <= box.right + 12 && y >= box.top - 8 && y <= box.bottom + 8,
      );
      if (!isHit || range.toString().trim() === "") return;
      // Focused before the selection is set, as focusing may place the caret elsewhere.
      editableRoot(offsetNode.parentElement)?.focus();
      getSelection()?.setBaseAndExtent(offsetNode, start, offsetNode, end);
    }
  }

  // Segments at most 100 characters on either side, so that long texts cost no more than short
  // ones. In "hello world", offset 8 gives 6 to 11, and so does offset 11 behind the last letter,
  // which is moved back to 10. An empty text gives an empty range.
  function wordAt(text: string, offset: number): [start: number, end: number] {
    const from = Math.max(offset - 100, 0);
    const near = text.slice(from, offset + 100);
    const words = [...new Intl.Segmenter(undefined, { granularity: "word" }).segment(near)];
    const at = Math.min(offset - from, Math.max(near.length - 1, 0));
    const word = words.find(({ index, segment }) => index <= at && at < index + segment.length);
    return word ? [from + word.index, from + word.index + word.segment.length] : [offset, offset];
  }

  addEventListener(
    "touchstart",
    (event) => {
      const { clientX: x, clientY: y } = event.changedTouches[0]!;
      // Kept for `hold` and for the end of the touch, which both need to know where it began.
      touch = { target: originOf(event), x, y };
      tell({ type: "touched" });
    },
    { capture: true, passive: true },
  );
  addEventListener("mousedown", () => tell({ type: "touched" }), true);
  addEventListener(
    "contextmenu",
    (event) => {
      if (menuFromTouch || !event.isTrusted) return;
      const origin = originOf(event);
      after(() => {
        if (!event.defaultPrevented) tell({ type: "menu", menu: menuOf(origin, false) });
      });
    },
    true,
  );

  // ---- The mouse ---------------------------------------------------------------------------------------------

  let toldCursor = "";
  let cursorIsDue = false;

  // Finds the shape that Chromium would show, as "auto" doesn't say it. Of "url(a.png), pointer"
  // the last part is taken: "pointer".
  function cursorAt(element: Element, x: number, y: number): string {
    // A page's own picture would be loaded by whoever shows it: the shape that it names besides will do.
    const named = getComputedStyle(element).cursor.split(",").at(-1)!.trim();
    if (named !== "auto") return named;
    if (isTextField(element) || editableRoot(element)) return "text";
    if (getComputedStyle(element).userSelect === "none") return "default";
    const node = document.caretPositionFromPoint(x, y)?.offsetNode;
    if (!(node instanceof Text) || node.parentElement !== element) return "default";
    const range = new Range();
    range.selectNodeContents(node);
    // The nearest text may also be found from the empty space beside a line, where the cursor is
    // no text cursor. So the point must lie in one of the boxes of its lines.
    const isOver = [...range.getClientRects()].some(
      (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
    );
    return isOver ? "text" : "default";
  }

  addEventListener(
    "mousemove",
    (event) => {
      // Moves that arrive before the timer has run are dropped, so a fast mouse doesn't cause a
      // style lookup for each of them.
      if (cursorIsDue) return;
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

  // ---- The clipboard -----------------------------------------------------------------------------------------

  let outgoing: { text: string; html: string } | null = null;
  let pasteIsExpected = false;

  /** Hides an event that the person didn't cause from the page. */
  function swallow(event: Event): void {
    event.stopImmediatePropagation();
    event.preventDefault();
  }

  function expectPaste(): boolean {
    // The focus in a frame belongs to another document, whose own agent would have to expect the
    // paste.
    if (!document.hasFocus() || document.activeElement instanceof HTMLIFrameElement) return false;
    pasteIsExpected = true;
    return true;
  }

  function endPaste(): void {
    pasteIsExpected = false;
  }

  // `execCommand` runs the copy listener below before it returns. `outgoing` is therefore set just
  // for this call, and by it the listener tells the host's copy from the person's.
  function copy(text: string, html: string): void {
    outgoing = { text, html };
    document.execCommand("copy");
    outgoing = null;
  }

  const hideFromPage = (event: Event) => {
    if (outgoing || pasteIsExpected) event.stopImmediatePropagation();
  };
  for (const type of ["beforecopy", "beforepaste"]) addEventListener(type, hideFromPage, true);
  addEventListener(
    "paste",
    (event) => {
      if (!pasteIsExpected) return;
      // Used up by one paste; the next one goes to the page again.
      pasteIsExpected = false;
      swallow(event);
      const data = event.clipboardData!;
      tell({ type: "clipboard", text: data.getData("text/plain"), html: data.getData("text/html") });
    },
    true,
  );
  for (const type of ["copy", "cut"] as const) {
    addEventListener(
      type,
      (event) => {
        // Told later because the clipboard is filled only when the event is over.
        if (!outgoing) return after(() => tell({ type: "copied" }));
        swallow(event);
        event.clipboardData!.setData("text/plain", outgoing.text);
        if (outgoing.html) event.clipboardData!.setData("text/html", outgoing.html);
      },
      true,
    );
  }
  // Pages can copy without an event of their own, in secure documents only.
  navigator.clipboard?.addEventListener("clipboardchange", () => tell({ type: "copied" }));

  // ---- The Tab key -------------------------------------------------------------------------------------------

  function isUnfocused(): boolean {
    // A focused frame is the active element of its parent document, so the keyboard counts as
    // being here as long as it is in a frame.
    return !document.activeElement || document.activeElement === document.body;
  }

  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Tab" || event.ctrlKey || event.altKey) return;
      // Chromium moves the focus after the listeners. If it then rests on nothing in this
      // document, Tab has gone past the last element, or with Shift past the first, and the host
      // can carry on from there.
      after(() => {
        if (!event.defaultPrevented && isUnfocused()) tell({ type: "leave", backwards: event.shiftKey });
      });
    },
    true,
  );

  const begin = () => tell({ type: "begin", top: window === top });
  // The page cache brings the document back as it was, this agent included.
  addEventListener("pageshow", (event) => event.persisted && begin());
  // Comes last, so that the listeners are all in place when the host hears of the document.
  begin();
  return { hold, tellField, widen, aimAt, choose, setValue, dismiss, isUnfocused, expectPaste, endPaste, copy };
}
