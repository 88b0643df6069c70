import { randomUUID } from "node:crypto";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { EngineTab } from "../tabs/engine-tab.node.ts";
import type { TabPage } from "./tab-page.node.ts";

/** How the page's and the agents' world of a document call each other: who doesn't know the name hears nothing. */
const SIGNAL = `bridge-${randomUUID()}`;

/** Lets pages call the app through the bridges of their tab. To be called before the page begins. */
export function hearBridgeCalls(page: TabPage): void {
  const listener = async (text: string, { origin }: { origin: string }) => {
    const [bridge, method, payload] = JSON.parse(text) as [string, string, string];
    const tab = await page.tab;
    // What the page says of itself doesn't count: the browser knows whose document called.
    if (tab.bridges.allows(bridge, origin)) tab.events.onHostBridgeCall(bridge, method, origin, payload);
  };
  page.frames.addAgent("bridges", passCalls, (text, frame) => void listener(text, frame), SIGNAL);
}

/**
 * The named objects through which pages of certain origins reach the app: `hostActivity.call(request)` arrives as
 * the message "call" with the arguments as a JSON list.
 */
export class HostBridges {
  readonly #tab: EngineTab;
  readonly #origins = new Map<string, readonly string[]>();
  /** The script that makes the objects, in each session of the tab's page. */
  readonly #scripts = new Map<CdpSession, Promise<string | null>>();

  constructor(tab: EngineTab) {
    this.#tab = tab;
  }

  allows(bridge: string, origin: string): boolean {
    return this.#origins.get(bridge)?.includes(origin) ?? false;
  }

  /** Replaces the origins of a bridge. Documents that are open already get it with their next load. */
  async set(bridge: string, origins: readonly string[]): Promise<boolean> {
    if (this.#tab.incognito) return false;
    this.#origins.set(bridge, origins);
    for (const session of this.#tab.page?.target.sessions ?? []) await this.#install(session);
    return true;
  }

  /** The tab has another page. */
  showIn(page: TabPage): void {
    page.target.onSession((session) => {
      if (this.#origins.size > 0) void this.#install(session);
      session.onEnd(() => this.#scripts.delete(session));
    });
  }

  async #install(session: CdpSession): Promise<void> {
    const previous = this.#scripts.get(session);
    const source = `(${offerBridges})(${JSON.stringify(SIGNAL)}, ${JSON.stringify([...this.#origins])})`;
    const adding = session.send("Page.addScriptToEvaluateOnNewDocument", { source });
    this.#scripts.set(
      session,
      adding.then(
        ({ identifier }) => identifier,
        () => null,
      ),
    );
    const identifier = await previous;
    if (identifier) session.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    await adding.catch(() => {});
  }
}

/** Runs in the page before its own scripts, and does nothing for those of other origins. */
function offerBridges(signal: string, bridges: [name: string, origins: string[]][]): void {
  const { dispatchEvent, CustomEvent } = window;
  for (const [name, origins] of bridges) {
    if (!origins.includes(window.origin)) continue;
    const call = (method: string, args: unknown[]) => {
      const detail = JSON.stringify([name, method, JSON.stringify(args)]);
      Reflect.apply(dispatchEvent, window, [new CustomEvent(signal, { detail })]);
    };
    const bridge = new Proxy(Object.freeze({}), {
      // Whoever awaits the bridge itself asks for `then`: it is no promise.
      get: (_, method) =>
        typeof method === "string" && method !== "then" ? (...args: unknown[]) => call(method, args) : undefined,
    });
    Object.defineProperty(window, name, { value: bridge });
  }
}

/** Runs beside the page. */
function passCalls(tell: (text: string) => void, signal: string): void {
  addEventListener(signal, (event) => tell(String((event as CustomEvent).detail)));
}
