import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

/** Remembers where the person has written. What they have written never leaves the document. */
export interface DraftAgent {
  /** Whether something of it is still there, and would be lost with the document. */
  hasDraft(): boolean;
}

export function startDraftAgent(tellHost: (news: string) => void): DraftAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { originOf, holdsText, editableRoot } = dom;
  /** What somebody searches for is soon typed again, and many pages leave it in its field for good. */
  const SEARCHES = "search, [role=search], [role=searchbox], [type=search]";
  /** The fields in which the person has written, each with the text that it had before. */
  const fields = new Map<Element, string | null>();

  /** Null where only the page knows the text: it draws that itself, or hides the field in a closed shadow root. */
  function textOf(field: Element): string | null {
    if (holdsText(field)) return field.value;
    const isDrawn = "editContext" in field && field.editContext;
    return editableRoot(field) && !isDrawn ? field.textContent : null;
  }

  function isDraft(field: Element, before: string | null): boolean {
    if (!field.isConnected || field.closest(SEARCHES)) return false;
    const text = textOf(field);
    return text === null || (text.trim() !== "" && text !== before);
  }

  addEventListener(
    "beforeinput",
    (event) => {
      if (!event.isTrusted) return;
      const origin = originOf(event);
      const field = holdsText(origin) ? origin : (editableRoot(origin) ?? origin);
      if (fields.has(field)) return;
      // Pages that live long make and remove many fields.
      for (const other of fields.keys()) if (!other.isConnected) fields.delete(other);
      fields.set(field, textOf(field));
      tell({ type: "written" });
    },
    true,
  );
  addEventListener("pageshow", (event) => event.persisted && fields.size > 0 && tell({ type: "written" }));

  function hasDraft(): boolean {
    // Pages can write into their fields as if a person did, but nobody has written anything without touching the page.
    return navigator.userActivation.hasBeenActive && [...fields].some(([field, before]) => isDraft(field, before));
  }

  return { hasDraft };
}
