import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.ts";

declare const dom: DomAgent;

/**
 * Joins the clipboard of the pages with that of the app. Both ways go through events that Chromium causes in the
 * page's own document, and that the page never hears of.
 */
export interface ClipboardAgent {
  /** Lets the next paste tell what the clipboard holds instead of pasting it; false when it would go elsewhere. */
  expectPaste(): boolean;
  endPaste(): void;
  copy(text: string, html: string): void;
}

export function startClipboardAgent(tellHost: (news: string) => void): ClipboardAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  let outgoing: { text: string; html: string } | null = null;
  let pasteIsExpected = false;

  /** Hides an event that the person didn't cause from the page. */
  function swallow(event: Event): void {
    event.stopImmediatePropagation();
    event.preventDefault();
  }

  function expectPaste(): boolean {
    if (!document.hasFocus() || document.activeElement instanceof HTMLIFrameElement) return false;
    pasteIsExpected = true;
    return true;
  }

  function endPaste(): void {
    pasteIsExpected = false;
  }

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
        if (!outgoing) return dom.after(() => tell({ type: "copied" }));
        swallow(event);
        event.clipboardData!.setData("text/plain", outgoing.text);
        if (outgoing.html) event.clipboardData!.setData("text/html", outgoing.html);
      },
      true,
    );
  }
  // Pages can copy without an event of their own, in secure documents only.
  navigator.clipboard?.addEventListener("clipboardchange", () => tell({ type: "copied" }));

  return { expectPaste, endPaste, copy };
}
