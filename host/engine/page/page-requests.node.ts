import type { Protocol } from "devtools-protocol";
import { keepNewest } from "../../../src/toolkit/keep-newest.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { LONGEST_ADDRESS, shortHeaders } from "../headers/short-headers.ts";
import { userAgentOf } from "../headers/user-agent.ts";

/** How a document was asked for, and what came. */
export interface DocumentExchange {
  readonly request: Pick<Protocol.Network.Request, "url" | "method" | "headers">;
  response: Pick<Protocol.Network.Response, "url" | "mimeType" | "headers"> | null;
}

/**
 * Settings by which Chromium reports requests to the engine, but keeps no answers for it and leaves out what pages
 * send. That can be longer than a string can be, and would pass through the host a second time.
 */
export const noBodies = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 };

/**
 * How many frames are remembered, those that have asked last. Of a document that was left Chromium doesn't say that its
 * frames have gone.
 */
const MOST_FRAMES = 200;
const MOST_PICTURES = 500;

/**
 * Remembers the last document that each frame of a page has asked for: it may have become a download. A person may also
 * want to keep a picture.
 */
export class PageRequests {
  readonly #exchanges = new Map<string, DocumentExchange>();
  /** The loads of the page itself that are answers to a form. */
  readonly #posted = new Set<string>();
  /** The addresses of pictures that the page has asked for without saying where it is. */
  readonly #askedSilently = new Map<string, true>();

  /** The user agent that the page has sent last. */
  userAgent: string;

  constructor(target: PageTarget) {
    this.userAgent = userAgentOf(target.browser.version, false).userAgent;
    target.onSession((session) => {
      session.post("Network.enable", noBodies);
      session.on("Network.requestWillBeSent", ({ type, frameId, loaderId, request }) => {
        const { url, headers } = request;
        if (type === "Image" && !headers.Referer && /^https?:/.test(url) && url.length <= LONGEST_ADDRESS)
          keepNewest(this.#askedSilently, url, true, MOST_PICTURES);
        if (type !== "Document" || !frameId) return;
        if (frameId === target.id && request.method === "POST") this.#posted.add(loaderId);
        // The server has answered the form by leading to another address.
        else this.#posted.delete(loaderId);
        this.#exchanges.delete(frameId);
        const exchange = { request: { ...shortened(request), method: request.method }, response: null };
        keepNewest(this.#exchanges, frameId, exchange, MOST_FRAMES);
        this.userAgent = headers["User-Agent"] ?? this.userAgent;
      });
      session.on("Network.responseReceived", ({ type, frameId, response }) => {
        const exchange = type === "Document" && frameId ? this.#exchanges.get(frameId) : null;
        if (exchange) exchange.response = { ...shortened(response), mimeType: response.mimeType };
      });
      session.on("Page.frameDetached", ({ frameId, reason }) => {
        if (reason === "remove") this.#exchanges.delete(frameId);
      });
    });
  }

  isAnswerToForm(loaderId: string): boolean {
    return this.#posted.has(loaderId);
  }

  /** Some servers give pictures only to those who don't say for which page they want them. */
  hasAskedSilently(url: string): boolean {
    return this.#askedSilently.has(url.replace(/#.*/s, ""));
  }

  lastOf(frameId: string): DocumentExchange | null {
    return this.#exchanges.get(frameId) ?? null;
  }
}

/** A page can have a thousand frames, each with megabytes in its address and its headers. */
function shortened({ url, headers }: { readonly url: string; readonly headers: Protocol.Network.Headers }) {
  return { url: url.length > LONGEST_ADDRESS ? "" : url, headers: shortHeaders(headers) };
}
