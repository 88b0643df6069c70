import type { Protocol } from "devtools-protocol";
import type { CdpEvent, CdpSession } from "./cdp-connection.node.ts";

/** Answers whether a page may ask for a document. */
type Judge = (request: Protocol.Network.Request) => Promise<boolean>;

/**
 * Holds what pages ask for without encryption in place of the document that they show, until somebody has looked at the
 * request. That document stays as it is meanwhile, and also when the request is refused.
 *
 * All that a document loads takes a quarter longer if it has come while Chromium holds requests. So it does that only
 * from the person's press on a page until the page goes on without what was entered there.
 */
export class HeldRequests {
  readonly #session: CdpSession;
  readonly #judges = new Map<string, Judge>();
  #pressed: string | null = null;
  #waiting = 0;

  constructor(session: CdpSession) {
    this.#session = session;
    session.on("Fetch.requestPaused", (event) => void this.#hold(event));
  }

  judge(pageId: string, judge: Judge): () => void {
    this.#judges.set(pageId, judge);
    return () => this.#judges.delete(pageId);
  }

  /** To be called before the person's press reaches the page. */
  begin(pageId: string): void {
    if (this.#pressed === null)
      this.#session.post("Fetch.enable", { patterns: [{ urlPattern: "http://*", resourceType: "Document" }] });
    this.#pressed = pageId;
  }

  /** Without an id: whatever page the person has pressed last. */
  end(pageId = this.#pressed): void {
    // Chromium would send what is still being looked at.
    if (this.#pressed === null || pageId !== this.#pressed || this.#waiting > 0) return;
    this.#pressed = null;
    this.#session.post("Fetch.disable");
  }

  async #hold({ requestId, frameId, request }: CdpEvent<"Fetch.requestPaused">): Promise<void> {
    this.#waiting++;
    const judge = this.#judges.get(frameId);
    const isAllowed = judge ? await judge(request).catch(() => false) : true;
    this.#waiting--;
    const answer = isAllowed
      ? this.#session.send("Fetch.continueRequest", { requestId })
      : this.#session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    // The page may have gone on to something else.
    answer.catch(() => {});
  }
}
