import type { Protocol } from "devtools-protocol";

export type BrowserCookies = readonly Protocol.Network.Cookie[];

/** How a page would ask for its media. */
export interface MediaSource {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly userAgent: string;
  /** Whose cookies go along: see `Storages`. */
  readonly storage: string;
  /** The address of the page that has named it; without one a person has chosen it. */
  readonly page?: string;
}

/** The gateway, which runs on a thread of its own. */
export interface GatewayCalls {
  /** An address that serves the source until it is revoked. Null for what isn't on the web. */
  open(source: MediaSource): Promise<string | null>;
  /** Ends the address and every request that still runs through it; false when there was none. */
  revoke(address: string): Promise<boolean>;
  /** Whether `GatewayHelp` hears of ranges. */
  reportRanges(on: boolean): Promise<void>;
}

/** What the gateway asks of the engine. */
export interface GatewayHelp {
  cookies(storage: string): Promise<BrowserCookies>;
  /** A player asks for this part of a medium. */
  rangeAsked(url: string, start: number): Promise<void>;
}
