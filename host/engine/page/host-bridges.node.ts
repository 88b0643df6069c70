import { randomUUID } from "node:crypto";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { offerBridges } from "./offer-bridges.injected.ts";
import type { PageFrames } from "./page-frames.node.ts";
import { addScript, pageScript } from "./page-script.ts";
import type { PageTab } from "./page-tab.ts";
import { passCalls } from "./pass-calls.injected.ts";

/** The origins that may use each bridge, by its name. */
export type BridgeOrigins = ReadonlyMap<string, readonly string[]>;

/** The name of the events by which the page's and the agents' world of a document call each other. */
const SIGNAL = `bridge-${randomUUID()}`;

/**
 * The named objects through which documents of certain origins reach the app: `hostActivity.call(request)` arrives as
 * the message "call" with the arguments as a JSON list.
 */
export class HostBridges {
  readonly #target: PageTarget;
  #origins: BridgeOrigins = new Map();
  /** Ends the script that makes the objects, in each session of the page. */
  readonly #scripts = new Map<CdpSession, () => void>();

  constructor(target: PageTarget, frames: PageFrames, tab: Promise<PageTab>) {
    this.#target = target;
    const listener = async (text: string, { origin }: { origin: string }) => {
      const [bridge, method, payload] = JSON.parse(text) as [string, string, string];
      const { events } = await tab;
      // What the page says of itself doesn't count: the browser knows whose document called.
      if (this.#origins.get(bridge)?.includes(origin)) events.onHostBridgeCall(bridge, method, origin, payload);
    };
    frames.addAgent("bridges", passCalls, (text, frame) => void listener(text, frame), SIGNAL);
    target.onSession((session) => {
      if (this.#origins.size > 0) this.#install(session);
      session.onEnd(() => this.#scripts.delete(session));
    });
  }

  get current(): BridgeOrigins {
    return this.#origins;
  }

  /** Documents that are open already get them with their next load. */
  offer(origins: BridgeOrigins): void {
    if (origins === this.#origins) return;
    this.#origins = origins;
    for (const session of this.#target.sessions) this.#install(session);
  }

  #install(session: CdpSession): void {
    const endOld = this.#scripts.get(session);
    const source = pageScript(SIGNAL, offerBridges, [...this.#origins]);
    this.#scripts.set(session, addScript(session, { source }));
    endOld?.();
  }
}
