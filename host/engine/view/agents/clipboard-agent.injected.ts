import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";

declare const dom: DomAgent;

/** Tells that the page, or the person in it, has copied something; what it is, only the engine reads. */
export function startClipboardAgent(tellHost: (news: string) => void): void {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  for (const type of ["copy", "cut"]) {
    addEventListener(type, (event) => event.isTrusted && dom.after(() => tell({ type: "copied" })), true);
  }
  // Pages can copy without an event of their own, in secure documents only.
  navigator.clipboard?.addEventListener("clipboardchange", () => tell({ type: "copied" }));
}
