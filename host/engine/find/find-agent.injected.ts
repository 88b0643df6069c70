/** What one document answers to a search. */
export interface DocumentMatches {
  readonly count: number;
  /** The match from which the search goes on: the last active one, or the first after its place; -1 without one. */
  readonly next: number;
  /** Which of its parent's windows this document's is; -1 for the page itself. */
  readonly place: number;
}

/**
 * Counts a text in one document. Chromium's own search marks it, so this one must find the same: text as a person reads
 * it, across bold and linked words, whatever the case and the accents, but not from one paragraph into the next.
 */
export function startFindAgent() {
  const BORDER = "\0";
  const LATIN = [..."abcdefghijklmnopqrstuvwxyz", "ae", "oe", "ss"];

  /** All visible text. `starts` says where each node that has some begins in it. */
  let content: { text: string; nodes: (Text | Element)[]; starts: number[] } | null = null;
  let isOld = false;
  /** Where each match begins. */
  let matches: number[] = [];
  /** Where the active match begins, in its node and in all text: the page may have changed by the next search. */
  let active: { node: Text | Element; letter: number; start: number } | null = null;

  const changes = new MutationObserver(() => {
    isOld = true;
    changes.disconnect();
  });

  const { compare } = new Intl.Collator("en", { usage: "search", sensitivity: "base" });
  const plainLetters = new Map<string, string>();
  /** The letter for which Chromium takes this one, too. */
  function plainLetter(letter: string): string {
    let found = plainLetters.get(letter);
    if (found === undefined) {
      const bare = letter.normalize("NFD").replace(/[\u0300-\u036f]/g, "");
      found = [...LATIN, bare].find((other) => compare(letter, other) === 0) ?? letter;
      plainLetters.set(letter, found);
    }
    return found;
  }
  const plain = (text: string) =>
    text
      .normalize("NFKC")
      .replace(/[\u00ad\u200b]/g, "")
      .replace(/[‘’]/g, "'")
      .replace(/[“”]/g, '"')
      .replace(/[\u00c0-\u052f\u1e00-\u1fff]/g, plainLetter);

  function read() {
    if (content && !isOld) return content;
    const nodes: (Text | Element)[] = [];
    const starts: number[] = [];
    const pieces: string[] = [];
    let length = 0;
    const add = (piece: string, node?: Text | Element) => {
      if (node && /\S/.test(piece)) {
        nodes.push(node);
        starts.push(length);
      }
      pieces.push(piece);
      length += piece.length;
    };
    const visit = (node: Node) => {
      if (node instanceof Text) {
        add(plain(node.data), node);
      } else if (node instanceof Element) {
        if (/^(script|style|noscript|template|title|canvas|video|audio|object|i?frame)$/i.test(node.localName)) return;
        const { display, visibility } = getComputedStyle(node);
        if (display === "none" || (node as HTMLElement).inert) return;
        const field = textOfField(node);
        const isInline = /^(inline|contents|ruby.*)$/.test(display) && node.localName !== "br" && field === null;
        if (!isInline) add(BORDER);
        if (field === null) visitChildren(node.shadowRoot ?? node, visibility !== "visible");
        else if (visibility === "visible") add(plain(field), node);
        if (!isInline) add(BORDER);
      }
    };
    const visitChildren = (parent: Node, isHidden: boolean) => {
      const children = parent instanceof HTMLSlotElement ? parent.assignedNodes() : parent.childNodes;
      for (const child of children.length > 0 ? children : parent.childNodes) {
        // Something inside may be visible again.
        if (!(isHidden && child instanceof Text)) visit(child);
      }
    };
    if (document.body) visit(document.body);
    changes.observe(document, { childList: true, subtree: true, characterData: true });
    isOld = false;
    content = { text: pieces.join(""), nodes, starts };
    return content;
  }

  /** What can be read in a field; null for everything else. */
  function textOfField(element: Element): string | null {
    if (element instanceof HTMLSelectElement) return element.size > 1 || element.multiple ? null : "";
    if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return null;
    const isText = !/^(password|checkbox|radio|range|color|file|image|hidden)$/.test(element.type);
    return isText ? element.value || element.placeholder : "";
  }

  function boundsOf(node: Text | Element, letter: number): DOMRect {
    if (node instanceof Element) return node.getBoundingClientRect();
    const range = new Range();
    // Letters may have become more or fewer.
    range.setStart(node, Math.min(letter, node.length - 1));
    range.setEnd(node, Math.min(letter + 1, node.length));
    return range.getBoundingClientRect();
  }

  /** Brings a place into view in everything that scrolls around it. */
  function reveal(start: Element, boundsOf: () => DOMRect): void {
    for (let box: Element | null = start; box; box = parentOf(box)) {
      const isPage = box === document.scrollingElement;
      if (!isPage && (box.scrollHeight <= box.clientHeight || getComputedStyle(box).overflowY === "visible")) {
        if (box.scrollWidth <= box.clientWidth || getComputedStyle(box).overflowX === "visible") continue;
      }
      const view = isPage ? new DOMRect(0, 0, innerWidth, innerHeight) : box.getBoundingClientRect();
      const bounds = boundsOf();
      const isAbove = bounds.top < view.top || bounds.bottom > view.bottom;
      const isBeside = bounds.left < view.left || bounds.right > view.right;
      box.scrollBy({
        top: isAbove ? bounds.top + bounds.height / 2 - view.top - view.height / 2 : 0,
        left: isBeside ? bounds.left + bounds.width / 2 - view.left - view.width / 2 : 0,
        behavior: "instant",
      });
    }
  }
  const parentOf = (element: Element) => element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;

  function firstInView(nodes: readonly (Text | Element)[]): number {
    // Texts are in reading order, which is nearly always the order from top to bottom.
    let low = 0;
    let high = nodes.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (boundsOf(nodes[middle]!, Number.POSITIVE_INFINITY).bottom < 0) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** A caret inside of an editor would give it the focus. */
  function setCaret(node: Text | Element, letter: number): void {
    const editor = (node instanceof Element ? node : node.parentElement)?.closest("[contenteditable]");
    const caret = new Range();
    if (editor) caret.setStartBefore(editor);
    else caret.setStart(node, node instanceof Text ? Math.min(letter, node.length) : 0);
    getSelection()?.removeAllRanges();
    getSelection()?.addRange(caret);
  }

  return {
    /**
     * Has Chromium begin where the active match is or was, and else with what is in view: it starts at the caret, and
     * without one in the frame with the focus.
     */
    begin(): void {
      const { nodes, starts } = read();
      const place = active?.start ?? starts[firstInView(nodes)] ?? 0;
      const at = Math.max(
        starts.findLastIndex((start) => start <= place),
        0,
      );
      const node = nodes[at];
      (document.activeElement as HTMLElement | null)?.blur();
      active = node ? { node, letter: Math.max(place - starts[at]!, 0), start: place } : null;
      if (active) setCaret(active.node, active.letter);
    },
    /** Whether the page still has the text of the active match: when it has drawn that anew, Chromium loses its place. */
    hasActive: () => active?.node.isConnected === true,
    search(query: string): DocumentMatches {
      const { text, nodes, starts } = read();
      const words = plain(query).replace(/[.*+?^${}()|[\]\\/]/g, "\\$&");
      const found = words ? text.matchAll(new RegExp(words.replace(/\s+/g, "\\s+"), "giu")) : [];
      matches = Array.from(found, ({ index }) => index);
      const at = active ? nodes.indexOf(active.node) : -1;
      const anchor = at < 0 ? 0 : starts[at]! + active!.letter;
      return {
        count: matches.length,
        next: matches.findIndex((start) => start >= anchor),
        place: window === top ? -1 : Array.from({ length: parent.length }, (_, index) => parent[index]).indexOf(window),
      };
    },
    /** Chromium has made this match the active one, but doesn't always show it; -1 when the active one is elsewhere. */
    show(index: number): void {
      active = null;
      const start = matches[index];
      if (start === undefined || !content) return;
      const at = content.starts.findLastIndex((other) => other <= start);
      const node = content.nodes[at];
      if (!node) return;
      const letter = start - content.starts[at]!;
      active = { node, letter, start };
      reveal(node instanceof Element ? node : node.parentElement!, () => boundsOf(node, letter));
    },
    clear(): void {
      changes.disconnect();
      content = null;
      matches = [];
      active = null;
    },
  };
}
