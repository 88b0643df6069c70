import type { Protocol } from "devtools-protocol";
import { reportError } from "../../../src/toolkit/error-reporter.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
import { inOrder } from "./header-order.ts";
import type { userAgentOf } from "./user-agent.ts";

/** Of which device a request speaks. */
export interface ToldDevice {
  readonly browser: ReturnType<typeof userAgentOf>;
  /** Null for what Chromium says of this machine. */
  readonly memory: number | null;
  readonly pixelRatio: number | null;
}

type Held = CdpEvent<"Fetch.requestPaused">;

export interface RequestOwner {
  /**
   * Settles when a document may come. From then on all requests of its page have to be brought to `release` when
   * `isCurious`. Chromium must be made to decide anew who holds those of the document that is left.
   */
  expect(document: Held, isCurious: boolean): Promise<unknown>;
  /** `isLate` when the document that sends it has been left. Null for a request that nobody is known to have sent. */
  deviceFor(request: Held, isLate: boolean): ToldDevice | null;
  /** All lists of languages that sites are told. With several, one site may be asked for in those of the last one. */
  languages(): readonly (readonly string[])[];
}

/** How long Chromium takes to let a document in. Where it takes longer, the document's requests do, too. */
const ENTRY_MS = 4;
/** How long after that the document before may still send something. */
const FAREWELL_MS = 300;
/** How many sites that have asked are kept in mind: one with names without end must not make all others slow. */
const MOST_CURIOUS = 100;

/**
 * Has servers hear of the same device that pages read of.
 *
 * Mostly Chromium does so itself, by what each page is set to. It can't on the way to a site that is told something else
 * than the last one, where a page that has been left still sends something, and for what some sites ask of memory and
 * screen. Those requests wait until they are right.
 *
 * All others pass. But where anybody looks for some requests, Chromium leads all of them through another process, and pages
 * load slower by a twentieth. Whether it does is settled for each document when that is let in: so nobody looks at that
 * moment. It is settled anew when the document is about to be left.
 */
export class HeldRequests {
  readonly #session: CdpSession;
  readonly #owner: RequestOwner;
  /** Whose documents speak of memory and screen from the start, because the site has asked for it. */
  readonly #curious = new Set<string>();
  /** How many documents are let in, and how many may be saying farewell. */
  #entering = 0;
  #leaving = 0;

  /** To be given the session with the browser itself. */
  constructor(session: CdpSession, owner: RequestOwner) {
    this.#session = session;
    this.#owner = owner;
    session.on("Fetch.requestPaused", (held) => void this.release(session, held));
    this.choose();
  }

  /** To be called when sites are told other languages. */
  choose(): void {
    const areSitesEqual = this.#owner.languages().length === 1;
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { urlPattern: "http*", resourceType: "Document", requestStage: "Response" },
      { resourceType: "Ping" },
      { resourceType: "Other" },
    ];
    if (this.#leaving > 0) patterns.push({ resourceType: "XHR" }, { resourceType: "Image" });
    for (const origin of this.#curious) patterns.push({ urlPattern: `${origin}/*`, resourceType: "Document" });
    if (!areSitesEqual) patterns.push({ urlPattern: "http*" });
    this.#session.post("Fetch.enable", { patterns: this.#entering > 0 && areSitesEqual ? [] : patterns });
  }

  /** Lets a request go on as it should be. */
  async release(session: CdpSession, held: Held): Promise<void> {
    const { requestId, responseStatusCode, responseErrorReason } = held;
    let headers: Protocol.Fetch.HeaderEntry[] | undefined;
    try {
      if (isDocument(held)) await this.#letIn(held);
      else if (responseStatusCode === undefined && !responseErrorReason) headers = this.#corrected(held);
    } catch (error) {
      reportError(error, "a request goes on as it is");
    }
    // It may have been given up meanwhile.
    session.send("Fetch.continueRequest", { requestId, ...(headers && { headers }) }).catch(() => {});
  }

  async #letIn(document: Held): Promise<void> {
    const isCurious = /device-memory|dpr/i.test(answerOf(document, "accept-ch"));
    if (isCurious) this.#remember(new URL(document.request.url).origin);
    await this.#owner.expect(document, isCurious);
    this.#entering++;
    this.#leaving++;
    this.choose();
    setTimeout(() => {
      this.#entering--;
      this.choose();
    }, ENTRY_MS).unref();
    setTimeout(() => {
      this.#leaving--;
      this.choose();
    }, FAREWELL_MS).unref();
  }

  /** The newest are the last ones. */
  #remember(origin: string): void {
    this.#curious.delete(origin);
    this.#curious.add(origin);
    const [oldest] = this.#curious;
    if (this.#curious.size > MOST_CURIOUS) this.#curious.delete(oldest!);
  }

  /** The headers of a request as they should be; undefined when they are. */
  #corrected(held: Held): Protocol.Fetch.HeaderEntry[] | undefined {
    const headers = Object.entries(held.request.headers).map(([name, value]) => ({ name, value }));
    const find = (name: string) => headers.find((header) => header.name.toLowerCase() === name.toLowerCase());
    const languages = find("Accept-Language")?.value;
    const isLate = languages === undefined;
    const device = this.#owner.deviceFor(held, isLate);
    if (!device) return undefined;
    let isChanged = false;
    const tell = (name: string, value: string | undefined, isNeeded = false) => {
      const header = find(name);
      if (value === undefined || value === header?.value || !(header || isNeeded)) return;
      if (header) header.value = value;
      else headers.push({ name, value });
      isChanged = true;
    };
    const { acceptLanguage, userAgent, userAgentMetadata } = device.browser;
    tell("sec-ch-device-memory", device.memory?.toString());
    tell("sec-ch-dpr", device.pixelRatio?.toString());
    tell("sec-ch-ua-mobile", userAgentMetadata!.mobile ? "?1" : "?0");
    tell("sec-ch-ua-platform", JSON.stringify(userAgentMetadata!.platform));
    tell("sec-ch-ua-platform-version", JSON.stringify(userAgentMetadata!.platformVersion));
    tell("User-Agent", userAgent, isLate);
    // A page can ask for what it likes.
    const isOurs = isLate || this.#owner.languages().some((list) => weighed(list) === languages);
    if (isOurs && acceptLanguage) tell("Accept-Language", weighed(acceptLanguage.split(",")), true);
    return isChanged ? inOrder(headers, held.resourceType === "Document") : undefined;
  }
}

function answerOf({ responseHeaders = [] }: Held, wanted: string): string {
  return responseHeaders.flatMap(({ name, value }) => (name.toLowerCase() === wanted ? value : [])).join();
}

/** Else the page stays: it is sent elsewhere, or has begun a download. */
function isDocument(held: Held): boolean {
  const { responseStatusCode: status = 0 } = held;
  const type = answerOf(held, "content-type");
  const isShown = type === "" || /^(text|image|audio|video|multipart)\/|json|xml|javascript|pdf/i.test(type);
  const isKept = /^\s*attachment/i.test(answerOf(held, "content-disposition"));
  return /^(?!204|205)[245]/.test(`${status}`) && isShown && !isKept;
}

/** As Chromium writes the languages of a person. */
function weighed(languages: readonly string[]): string {
  return languages.map((tag, at) => (at === 0 ? tag : `${tag};q=${Math.max(10 - at, 1) / 10}`)).join();
}
