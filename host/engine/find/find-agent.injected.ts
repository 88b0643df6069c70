/** What one document answers to a search. */
export interface DocumentMatches {
  readonly count: number;
  /** The match from which the search goes on: the active one, or the first after its place; -1 without one. */
  readonly next: number;
  /** The text of the active match is still as it was: else Chromium has lost its place. */
  readonly isAtActive: boolean;
  /** Which of its parent's windows this document's is; -1 for the page itself. */
  readonly place: number;
}

/**
 * Counts a text in one document. Chromium's own search marks it, so this one must find the same: text as a person reads
 * it, across bold and linked words, whatever the case and the accents, but not from one paragraph into the next.
 */
export function startFindAgent() {
  const BORDER = "\0";
  /** Stands for what nobody sees, so that each letter keeps its place in its node. */
  const NOTHING = "\x01";
  const WITHOUT_TEXT = /^(br|img|canvas|video|audio|object|i?frame|meter|progress)$/i;
  const LATIN = [..."abcdefghijklmnopqrstuvwxyz", "ae", "oe", "ss"];

  /** All visible text. `starts` says where each node that has some begins in it. */
  let content: { text: string; nodes: (Text | Element)[]; starts: number[] } | null = null;
  let isOld = false;
  /** Where each match begins. */
  let matches: number[] = [];
  /** Where the active match begins, in its node and in all text: the page may have changed by the next search. */
  let active: { node: Text | Element; data: string; letter: number; start: number } | null = null;

  const changes = new MutationObserver(() => {
    isOld = true;
    changes.disconnect();
  });

  const { compare } = new Intl.Collator("en", { usage: "search", sensitivity: "base" });
  const plainLetters = new Map<string, string>();
  /** The letter for which Chromium takes this one, too. Vowel points, soft hyphens and the like are nothing to it. */
  function plainLetter(letter: string): string {
    const known = plainLetters.get(letter);
    if (known !== undefined) return known;
    const bare = letter.normalize("NFD").replace(/[\u0300-\u036f]/g, "");
    const same = [...LATIN, bare].find((other) => compare(letter, other) === 0) ?? letter;
    const found = compare(letter, "") === 0 ? NOTHING : same;
    plainLetters.set(letter, found);
    return found;
  }
  const plain = (text: string) =>
    text
      .normalize("NFKC")
      .replace(/[‘’]/g, "'")
      .replace(/[“”]/g, '"')
      .replace(/[\u30a1-\u30f6]/g, (katakana) => String.fromCharCode(katakana.charCodeAt(0) - 0x60))
      .replace(/[\u00ad\u00c0-\u06ff\u1e00-\u1fff\u200b-\u200f\u2060-\u2064\ufeff]/g, plainLetter);

  function read() {
    if (content && !isOld) return content;
    const nodes: (Text | Element)[] = [];
    const starts: number[] = [];
    const pieces: string[] = [];
    let length = 0;
    /** Spaces at both ends of a line and behind other ones aren't seen, unless the style keeps them. */
    let isAfterSpace = true;
    /** What stands above or beside words, which go on beneath it. */
    const annotations: Element[] = [];

    const add = (shown: string, node: Text | Element) => {
      const piece = plain(shown);
      nodes.push(node);
      starts.push(length);
      pieces.push(piece);
      length += piece.length;
    };
    const addText = (node: Text, spaces: string) => {
      let shown = node.data;
      if (spaces === "collapse" || spaces === "preserve-breaks") {
        const collapsed = spaces === "collapse" ? /[ \t\n\r\f]+/g : /[ \t]+/g;
        shown = shown.replace(collapsed, (all, at) =>
          (at === 0 && isAfterSpace ? "" : " ").padStart(all.length, NOTHING),
        );
        if (!shown.replaceAll(NOTHING, "")) return;
      }
      add(shown, node);
      isAfterSpace = shown.endsWith(" ");
    };
    const endLine = () => {
      const last = pieces.at(-1);
      if (last?.endsWith(" ")) pieces[pieces.length - 1] = last.slice(0, -1) + NOTHING;
      pieces.push(BORDER);
      length++;
      isAfterSpace = true;
      for (const annotation of annotations.splice(0)) {
        visitChildren(annotation, getComputedStyle(annotation));
        endLine();
      }
    };
    const visit = (element: Element) => {
      const style = getComputedStyle(element);
      const { display } = style;
      if (display === "none" || (element as HTMLElement).inert || element.localName === "title") return;
      if (display === "ruby-text") return void annotations.push(element);
      const field = textOfField(element);
      const hasText = field === null && !WITHOUT_TEXT.test(element.localName);
      const isInline = hasText && /^(inline|contents|ruby)$/.test(display);
      if (!isInline) endLine();
      if (hasText) visitChildren(element, style);
      else if (field && style.visibility === "visible") add(field, element);
      if (!isInline) endLine();
    };
    const visitChildren = (parent: Element, style: CSSStyleDeclaration) => {
      // Chromium opens what a search may open.
      if (style.contentVisibility === "hidden" && parent.getAttribute("hidden") !== "until-found") return;
      const root = parent.shadowRoot ?? parent;
      const assigned = root instanceof HTMLSlotElement ? root.assignedNodes() : [];
      for (const child of assigned.length > 0 ? assigned : root.childNodes) {
        if (child instanceof Element) visit(child);
        // In something hidden, elements may be visible again.
        else if (child instanceof Text && style.visibility === "visible") addText(child, style.whiteSpaceCollapse);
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

  const dataOf = (node: Text | Element) => (node instanceof Text ? node.data : "");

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
      const { overflowX, overflowY } = getComputedStyle(box);
      const movesDown = box.scrollHeight > box.clientHeight && overflowY !== "visible";
      const movesAside = box.scrollWidth > box.clientWidth && overflowX !== "visible";
      if (!isPage && !movesDown && !movesAside) continue;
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

  /** The first of so many places that isn't above the view: they are nearly always in order from top to bottom. */
  function firstInView(count: number, boundsOf: (index: number) => DOMRect): number {
    let low = 0;
    let high = count;
    while (low < high) {
      const middle = (low + high) >> 1;
      let at = middle;
      // What is closed has no place.
      while (at < high && boundsOf(at).height === 0) at++;
      if (at < high && boundsOf(at).bottom < 0) low = at + 1;
      else high = middle;
    }
    return low;
  }

  /**
   * Has Chromium begin at a place in all text, or at the nearest one before it that may have a caret: Chromium looks for
   * that in the frame with the focus, and takes it away.
   */
  function beginAt(place: number): void {
    const { nodes, starts } = content!;
    const last = starts.findLastIndex((start) => start <= place);
    let at = last;
    while (at >= 0 && !mayHaveCaret(nodes[at]!)) at--;
    const node = nodes[at];
    window.focus();
    getSelection()!.removeAllRanges();
    active = null;
    if (!(node instanceof Text)) return;
    activate(at, at === last ? Math.min(place - starts[at]!, node.length) : node.length);
    getSelection()!.collapse(node, active!.letter);
  }
  /** In an editor it would bring the focus there, and it jumps away from where nothing can be selected. */
  function mayHaveCaret(node: Text | Element): boolean {
    const element = elementOf(node) as HTMLElement;
    if (node === element || element.isContentEditable || !element.checkVisibility()) return false;
    return getComputedStyle(element).userSelect !== "none";
  }
  const elementOf = (node: Text | Element) => (node instanceof Element ? node : node.parentElement!);

  function activate(at: number, letter: number): void {
    const node = content!.nodes[at]!;
    active = { node, data: dataOf(node), letter, start: content!.starts[at]! + letter };
  }

  return {
    /** A new search begins with what is in view, whatever it is for: so the caret tells the page nothing. */
    begin(): void {
      const { nodes, starts } = read();
      const at = firstInView(nodes.length, (index) => boundsOf(nodes[index]!, Number.POSITIVE_INFINITY));
      const node = nodes[at];
      const letter = node instanceof Text ? firstInView(node.length, (letter) => boundsOf(node, letter)) : 0;
      beginAt((starts[at] ?? 0) + letter);
    },
    /** Has Chromium begin anew with a match. The answer is the one that it will find. */
    beginWith(index: number): number {
      beginAt(matches[index]!);
      return matches.findIndex((start) => start >= (active?.start ?? 0));
    },
    search(query: string): DocumentMatches {
      const { text, nodes, starts } = read();
      const letters = [...plain(query).replaceAll(NOTHING, "")];
      const words = letters.map((letter) => letter.replace(/[.*+?^${}()|[\]\\/]/, "\\$&")).join(`${NOTHING}*`);
      matches = words ? Array.from(text.matchAll(new RegExp(words, "giu")), ({ index }) => index) : [];
      const at = active ? nodes.indexOf(active.node) : -1;
      const anchor = at < 0 ? (active?.start ?? 0) : starts[at]! + active!.letter;
      return {
        count: matches.length,
        next: matches.findIndex((start) => start >= anchor),
        isAtActive: at >= 0 && dataOf(active!.node) === active!.data,
        place: window === top ? -1 : Array.from({ length: parent.length }, (_, index) => parent[index]).indexOf(window),
      };
    },
    /** Brings the active match into view, which Chromium doesn't always do; -1 when it is in another document. */
    show(index: number): void {
      active = null;
      const start = matches[index];
      if (start === undefined || !content) return;
      const at = content.starts.findLastIndex((other) => other <= start);
      activate(at, start - content.starts[at]!);
      const { node, letter } = active!;
      reveal(elementOf(node), () => boundsOf(node, letter));
    },
    clear(): void {
      changes.disconnect();
      content = null;
      matches = [];
      active = null;
    },
  };
}
