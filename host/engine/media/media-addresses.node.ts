import type { Browser } from "../chromium/browser.node.ts";
import { cookieHeader } from "../headers/browser-cookies.ts";
import { refererFor } from "../headers/referer.ts";
import { userAgentOf } from "../headers/user-agent.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { MediaGateway } from "./media-gateway.node.ts";

/** The gateway's addresses that one run of the app has asked for. */
export class MediaAddresses {
  readonly #gateway: MediaGateway;
  readonly #browser: () => Promise<Browser>;
  readonly #open = new Set<string>();

  constructor(gateway: MediaGateway, browser: () => Promise<Browser>) {
    this.#gateway = gateway;
    this.#browser = browser;
  }

  /** The media come as they would for `page`, or for any page of that storage. Null for what isn't on the web. */
  async create(
    url: string,
    given: ReadonlyMap<string, string> | null,
    incognito: boolean,
    page: TabPage | null,
  ): Promise<string | null> {
    const headers = Object.fromEntries(given ?? []);
    const referer = page ? refererFor(url, page.frames.get(page.target.id)?.url ?? "") : "";
    if (referer && !Object.keys(headers).some((name) => /^referer$/i.test(name))) headers.referer = referer;
    const userAgent = page?.requests.userAgent;
    const address = await this.#gateway.open({
      url,
      headers,
      cookiesFor: async (asked) => cookieHeader(await (await this.#browser()).cookies(incognito), asked),
      userAgent: async () => userAgent ?? userAgentOf((await this.#browser()).version, false).userAgent,
    });
    if (address !== null) this.#open.add(address);
    return address;
  }

  revoke(address: string): boolean {
    this.#open.delete(address);
    return this.#gateway.revoke(address);
  }

  end(): void {
    this.#gateway.onRange = null;
    for (const address of this.#open) this.#gateway.revoke(address);
  }
}
