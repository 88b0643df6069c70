import type { Protocol } from "devtools-protocol";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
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
  /** Settles when a document may come. */
  expect(request: Held): Promise<unknown>;
  /** `isLate` when the document that sends it has been left. Null for a request that nobody is known to have sent. */
  deviceFor(request: Held, isLate: boolean): ToldDevice | null;
}

/**
 * Has servers hear of the same device that pages read of.
 *
 * Mostly Chromium does so itself, by what each page is set to. But it can't where a document of another site is asked
 * for, where a page that has been left still sends something, and for what some sites ask of memory and screen. Those
 * requests wait until they are right, and all others pass.
 */
export class HeldRequests {
  readonly #session: CdpSession;
  readonly #owner: RequestOwner;
  /** Whose requests speak of memory and screen, because the site has asked for it. */
  readonly #curious = new Set<string>();
  #areSitesEqual = true;

  constructor(session: CdpSession, owner: RequestOwner) {
    this.#session = session;
    this.#owner = owner;
    session.on("Fetch.requestPaused", (held) => void this.#release(held));
    this.#choose();
  }

  /** Not all sites are shown the same device: a page may come from one to the other. */
  set areSitesEqual(areEqual: boolean) {
    if (areEqual === this.#areSitesEqual) return;
    this.#areSitesEqual = areEqual;
    this.#choose();
  }

  #choose(): void {
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { urlPattern: "http*", resourceType: "Document", requestStage: "Response" },
      { resourceType: "Ping" },
      ...[...this.#curious].map((urlPattern) => ({ urlPattern })),
    ];
    if (!this.#areSitesEqual) patterns.push({ resourceType: "Document" });
    this.#session.post("Fetch.enable", { patterns });
  }

  async #release(held: Held): Promise<void> {
    const { requestId, request, responseHeaders } = held;
    let headers: Protocol.Fetch.HeaderEntry[] | undefined;
    if (responseHeaders) {
      this.#learn(request.url, responseHeaders);
      await this.#owner.expect(held);
    } else {
      headers = this.#corrected(held);
    }
    // It may have been given up meanwhile.
    this.#session.send("Fetch.continueRequest", { requestId, ...(headers && { headers }) }).catch(() => {});
  }

  #learn(url: string, headers: readonly Protocol.Fetch.HeaderEntry[]): void {
    const says = (name: string, what: RegExp) =>
      headers.some((header) => header.name.toLowerCase() === name && what.test(header.value));
    if (!says("accept-ch", /device-memory|dpr/i)) return;
    // It may let other sites know, too.
    const whose = says("permissions-policy", /ch-(device-memory|dpr)/i) ? "http*" : `${new URL(url).origin}/*`;
    if (this.#curious.has(whose)) return;
    this.#curious.add(whose);
    this.#choose();
  }

  /** The headers of a request as they should be. */
  #corrected(held: Held): Protocol.Fetch.HeaderEntry[] | undefined {
    const sent = Object.entries(held.request.headers);
    const isLate = !sent.some(([name]) => name.toLowerCase() === "accept-language");
    const device = this.#owner.deviceFor(held, isLate);
    if (!device) return undefined;
    const { acceptLanguage, userAgent, userAgentMetadata } = device.browser;
    const told: Record<string, string | null | undefined> = {
      "sec-ch-device-memory": device.memory?.toString(),
      "sec-ch-dpr": device.pixelRatio?.toString(),
      "sec-ch-ua-mobile": userAgentMetadata!.mobile ? "?1" : "?0",
      "sec-ch-ua-platform": JSON.stringify(userAgentMetadata!.platform),
      "sec-ch-ua-platform-version": JSON.stringify(userAgentMetadata!.platformVersion),
    };
    const headers = sent.map(([name, value]) => ({ name, value: told[name.toLowerCase()] ?? value }));
    const isOpen = isLate || held.resourceType === "Document";
    if (!isOpen || !acceptLanguage) return headers;
    return [
      ...headers.filter(({ name }) => !/^(accept-language|user-agent)$/i.test(name)),
      { name: "Accept-Language", value: weighed(acceptLanguage.split(",")) },
      { name: "User-Agent", value: userAgent },
    ];
  }
}

/** As Chromium writes the languages of a person. */
function weighed(languages: readonly string[]): string {
  return languages.map((tag, at) => (at === 0 ? tag : `${tag};q=${Math.max(10 - at, 1) / 10}`)).join();
}
