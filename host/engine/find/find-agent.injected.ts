/** What one document answers to a search. */
export interface DocumentMatches {
  readonly count: number;
  /** The match from which the search goes on: at the last active one or in view; -1 when there is none after it. */
  readonly next: number;
  /** Which of its parent's windows this document's is; -1 for the page itself. */
  readonly place: number;
  /** For each of its own frames, by their place, how many matches come before it. */
  readonly frames: readonly (readonly [place: number, before: number])[];
}

/**
 * Finds text in one document, as a person reads it: across bold and linked words, whatever the case, the accents and
 * the line breaks, but not from one paragraph into the next.
 */
export function startFindAgent() {
  /** Highlights beyond that many cost more than they help; all matches are counted. */
  const MOST_HIGHLIGHTS = 5000;
  const BORDER = "\0";

  /** All visible text. `starts` says where each text node begins in it. */
  let content: { text: string; nodes: Text[]; starts: number[]; frames: [element: Element, at: number][] } | null =
    null;
  let matches: [start: number, end: number][] = [];
  let active = -1;
  /** Where the active match was, for the next query. */
  let anchor = -1;

  const changes = new MutationObserver(() => {
    content = null;
    changes.disconnect();
  });
  const styles = new CSSStyleSheet();
  styles.replaceSync(`
    ::highlight(found-text) { background-color: #ffe168; color: #000 }
    ::highlight(found-text-active) { background-color: #ff9632; color: #000 }
  `);

  /** Letters without their accents, each in its old place. */
  const plain = (text: string) =>
    text.replace(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize("NFD")[0]!);

  function read() {
    const nodes: Text[] = [];
    const starts: number[] = [];
    const frames: [Element, number][] = [];
    const pieces: string[] = [];
    let length = 0;
    const add = (piece: string) => {
      pieces.push(piece);
      length += piece.length;
    };
    const visit = (node: Node) => {
      if (node instanceof Text) {
        nodes.push(node);
        starts.push(length);
        add(node.data);
      } else if (node instanceof Element) {
        if (/^(script|style|noscript|template|select|textarea|title)$/i.test(node.localName)) return;
        const { display, visibility } = getComputedStyle(node);
        if (display === "none") return;
        const isInline = /^(inline|contents|ruby)/.test(display) && node.localName !== "br";
        if (!isInline) add(BORDER);
        if (/^i?frame$/.test(node.localName)) frames.push([node, length]);
        else visitChildren(node.shadowRoot ?? node, visibility !== "visible");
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
    return { text: plain(pieces.join("")), nodes, starts, frames };
  }

  function rangeOf([start, end]: [number, number]): Range {
    const { nodes, starts } = content!;
    /** The last node that begins at or before a place. */
    const nodeAt = (place: number) => {
      let low = 0;
      let high = starts.length - 1;
      while (low < high) {
        const middle = (low + high + 1) >> 1;
        if (starts[middle]! <= place) low = middle;
        else high = middle - 1;
      }
      return low;
    };
    const range = new Range();
    const first = nodeAt(start);
    const last = nodeAt(end - 1);
    range.setStart(nodes[first]!, start - starts[first]!);
    range.setEnd(nodes[last]!, end - starts[last]!);
    return range;
  }

  function paint(): void {
    if (!document.adoptedStyleSheets.includes(styles)) document.adoptedStyleSheets.push(styles);
    const from = Math.max(0, active - MOST_HIGHLIGHTS / 2);
    const painted = matches.slice(from, from + MOST_HIGHLIGHTS).filter((_, index) => from + index !== active);
    CSS.highlights.set("found-text", new Highlight(...painted.map(rangeOf)));
    CSS.highlights.set("found-text-active", new Highlight(...matches.slice(active, active + 1).map(rangeOf)));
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

  /** The first match at the anchor or after it; without an anchor the first one that is in view or below. */
  function nextMatch(): number {
    if (anchor >= 0) return matches.findIndex(([start]) => start >= anchor);
    // Matches are in reading order, which is nearly always the order from top to bottom.
    let low = 0;
    let high = matches.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rangeOf(matches[middle]!).getBoundingClientRect().bottom < 0) low = middle + 1;
      else high = middle;
    }
    return low < matches.length ? low : -1;
  }

  return {
    search(query: string): DocumentMatches {
      content ??= read();
      const words = plain(query).replace(/[.*+?^${}()|[\]\\/]/g, "\\$&");
      const { text, frames } = content;
      const found = text.matchAll(new RegExp(words.replace(/\s+/g, "\\s+"), "giu"));
      matches = Array.from(found, ({ index, 0: match }) => [index, index + match.length]);
      active = -1;
      const windows = Array.from({ length: window.length }, (_, index) => window[index]);
      return {
        count: matches.length,
        next: nextMatch(),
        place: window === top ? -1 : Array.from({ length: parent.length }, (_, index) => parent[index]).indexOf(window),
        frames: frames.map(([element, at]) => [
          windows.indexOf((element as HTMLIFrameElement).contentWindow!),
          matches.filter(([start]) => start < at).length,
        ]),
      };
    },
    /** Marks all matches, this one more than the others; -1 when the active one is elsewhere. */
    show(index: number): void {
      active = index;
      anchor = matches[index]?.[0] ?? -1;
      paint();
      if (index < 0) return;
      const range = rangeOf(matches[index]!);
      reveal(range.startContainer.parentElement!, () => range.getBoundingClientRect());
    },
    showFrame(place: number): void {
      const element = content?.frames.find(
        ([frame]) => (frame as HTMLIFrameElement).contentWindow === window[place],
      )?.[0];
      if (element) reveal(element, () => element.getBoundingClientRect());
    },
    clear(): void {
      changes.disconnect();
      content = null;
      matches = [];
      active = anchor = -1;
      CSS.highlights.delete("found-text");
      CSS.highlights.delete("found-text-active");
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== styles);
    },
  };
}
