import type { Protocol } from "devtools-protocol";
import type { PageTarget } from "./page-target.node.ts";
import { userAgentOf } from "./user-agent.ts";

/** How a document was asked for, and what came. */
export interface DocumentExchange {
  readonly request: Protocol.Network.Request;
  response: Protocol.Network.Response | null;
}

/** Remembers the last document that each frame of a page has asked for: it may have become a download. */
export class PageRequests {
  readonly #exchanges = new Map<string, DocumentExchange>();

  /** What the page last called its browser. */
  userAgent: string;

  constructor(target: PageTarget) {
    this.userAgent = userAgentOf(target.browser.version, false).userAgent;
    target.onSession((session) => {
      // No bodies need to be kept.
      session.post("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
      session.on("Network.requestWillBeSent", ({ type, frameId, request }) => {
        if (type !== "Document" || !frameId) return;
        this.#exchanges.set(frameId, { request, response: null });
        this.userAgent = request.headers["User-Agent"] ?? this.userAgent;
      });
      session.on("Network.responseReceived", ({ type, frameId, response }) => {
        const exchange = type === "Document" && frameId ? this.#exchanges.get(frameId) : null;
        if (exchange) exchange.response = response;
      });
      session.on("Page.frameDetached", ({ frameId, reason }) => {
        if (reason === "remove") this.#exchanges.delete(frameId);
      });
    });
  }

  lastOf(frameId: string): DocumentExchange | null {
    return this.#exchanges.get(frameId) ?? null;
  }
}
