import type { AgentNews } from "../agent-news.ts";

/** What the other agents of a document share, under the name `dom`. */
export type DomAgent = ReturnType<typeof startDomAgent>;

/**
 * The agents watch a document from a world of their own, which the page's scripts can neither see nor touch. All
 * but this one use `dom`.
 *
 * The page can send events that look like those of a person. Only trusted ones may open anything or move the focus.
 */
export function startDomAgent(tellHost: (news: string) => void) {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const TYPED = new Set(["text", "search", "url", "tel", "email", "password", "number", ""]);
  let hidesNextKey = false;
  let hearNameless: (keyCode: number) => void = () => {};

  function focusedElement(): Element | null {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  }

  /** A field for text, whether or not it can be changed. */
  function holdsText(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
    return element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && TYPED.has(element.type));
  }

  /** A field in which the person can write. */
  function isTextField(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
    return holdsText(element) && !element.readOnly && !element.disabled;
  }

  function editableRoot(element: Element | null): HTMLElement | null {
    if (document.designMode === "on") return document.body;
    if (!(element instanceof HTMLElement)) return null;
    // An element with an `EditContext` draws its text itself, and takes what is typed without being editable.
    if ("editContext" in element && element.editContext) return element;
    if (!element.isContentEditable) return null;
    let root = element;
    while (root.parentElement?.isContentEditable) root = root.parentElement;
    return root;
  }

  /** A label may surround its field: what can be chosen or was typed there is no part of its text. */
  function textOfLabel(label: HTMLLabelElement): string {
    const texts = document.createTreeWalker(label, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
      node instanceof Element && node.matches("select, datalist, textarea, script, style")
        ? NodeFilter.FILTER_REJECT
        : NodeFilter.FILTER_ACCEPT,
    );
    let text = "";
    while (texts.nextNode()) if (texts.currentNode instanceof Text) text += texts.currentNode.data;
    return text.replace(/\s+/g, " ");
  }

  function labelOf(element: Element): string {
    const label = (element as HTMLInputElement).labels?.[0];
    const named = element.getAttribute("aria-label") ?? (label && textOfLabel(label));
    return (named ?? element.getAttribute("placeholder") ?? element.getAttribute("title") ?? "").trim().slice(0, 200);
  }

  /** Runs after the page's own listeners and what Chromium does about the event. */
  function after(work: () => void): void {
    setTimeout(work, 0);
  }

  function originOf(event: Event): Element {
    return event.composedPath()[0] as Element;
  }

  /** Whether Chromium has made this event of the mouse out of a tap. */
  function isFromTouch(event: Event): boolean {
    const { sourceCapabilities } = event as Event & { sourceCapabilities?: { firesTouchEvents: boolean } | null };
    return event.isTrusted && sourceCapabilities?.firesTouchEvents === true;
  }

  /** Tells the page that a field has changed, when the person has changed it without typing. */
  function tellPage(field: HTMLElement): void {
    field.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    field.dispatchEvent(new Event("change", { bubbles: true }));
  }

  /** Hides the next key from the page: it comes from the engine, not from the person. */
  function hideNextKey(): void {
    hidesNextKey = true;
  }

  /** Hears the keys without a name, of which the page knows nothing: they come from the engine, too. */
  function onNamelessKey(listener: (keyCode: number) => void): void {
    hearNameless = listener;
  }

  addEventListener(
    "keydown",
    (event) => {
      // Editing commands come with a key that has no name.
      if (event.key === "" || hidesNextKey) event.stopImmediatePropagation();
      hidesNextKey = false;
      if (event.key === "" && event.isTrusted) hearNameless(event.keyCode);
    },
    true,
  );

  const begin = () => tell({ type: "begin" });
  // The page cache brings the document back as it was, its agents included.
  addEventListener("pageshow", (event) => event.persisted && begin());
  begin();

  return {
    after,
    originOf,
    isFromTouch,
    focusedElement,
    holdsText,
    isTextField,
    editableRoot,
    labelOf,
    tellPage,
    hideNextKey,
    onNamelessKey,
  };
}
