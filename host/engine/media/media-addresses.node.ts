import type { Browser } from "../chromium/browser.node.ts";
import { userAgentOf } from "../headers/user-agent.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { GatewayCalls } from "./gateway-calls.ts";

/** The gateway's addresses that one run of the app has asked for. */
export class MediaAddresses {
  readonly #gateway: GatewayCalls;
  readonly #browser: () => Promise<Browser>;
  readonly #open = new Set<string>();
  #hasEnded = false;

  constructor(gateway: GatewayCalls, browser: () => Promise<Browser>) {
    this.#gateway = gateway;
    this.#browser = browser;
  }

  /**
   * The media come as they would for `page`, or for any page of that storage. Only the `given` headers tell from which
   * page: some keep that to themselves, and files of the drive have none. Null for what isn't on the web.
   */
  async create(
    url: string,
    given: ReadonlyMap<string, string> | null,
    storage: string,
    page: TabPage | null,
  ): Promise<string | null> {
    const headers = Object.fromEntries(given ?? []);
    const pageUrl = page?.frames.get(page.target.id)?.url ?? "";
    const userAgent = page?.requests.userAgent ?? userAgentOf((await this.#browser()).version, false).userAgent;
    const address = await this.#gateway.open({ url, headers, userAgent, storage, ...(page && { page: pageUrl }) });
    if (address === null) return null;
    this.#open.add(address);
    // The run has ended meanwhile, and nobody else would revoke the address.
    if (this.#hasEnded) await this.revoke(address);
    return address;
  }

  revoke(address: string): Promise<boolean> {
    this.#open.delete(address);
    return this.#gateway.revoke(address);
  }

  async end(): Promise<void> {
    this.#hasEnded = true;
    await Promise.all([...this.#open].map((address) => this.revoke(address)));
  }
}
