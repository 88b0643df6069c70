import { NodeBackgroundWorkers, type NodeWorker } from "../../../src/platform/background-workers.node.ts";
import type { NodeHttpOptions } from "../../../src/platform/http.node.ts";
import { remoteService, serveService } from "../../../src/platform/remote-service.ts";
import type { BrowserCookies, GatewayCalls, GatewayHelp, MediaSource } from "./gateway-calls.ts";

const modules = { "media-gateway": new URL("./media-gateway.worker.ts", import.meta.url) };

/**
 * The media gateway, on a thread of its own: what flows through it must not hold up the app's small calls. It starts
 * when somebody needs it, and anew when it has died.
 */
export class GatewayThread implements GatewayCalls {
  /** Hears which part of which medium a player asks for. */
  onRange: ((url: string, start: number) => void) | null = null;
  readonly #workers: NodeBackgroundWorkers;
  readonly #readCookies: (storage: string) => Promise<BrowserCookies>;
  #gateway: Promise<GatewayCalls> | null = null;
  #reportsRanges = false;

  constructor(http: NodeHttpOptions, readCookies: (storage: string) => Promise<BrowserCookies>) {
    this.#workers = new NodeBackgroundWorkers(modules, { http });
    this.#readCookies = readCookies;
  }

  async open(source: MediaSource): Promise<string | null> {
    this.#gateway ??= this.#start();
    return (await this.#gateway).open(source);
  }

  async revoke(address: string): Promise<boolean> {
    return (await this.#gateway)?.revoke(address) ?? false;
  }

  async reportRanges(on: boolean): Promise<void> {
    this.#reportsRanges = on;
    await (await this.#gateway)?.reportRanges(on);
  }

  async stop(): Promise<void> {
    await this.#workers.stopAll();
  }

  async #start(): Promise<GatewayCalls> {
    let worker: NodeWorker;
    try {
      worker = await this.#workers.start("media-gateway");
    } catch (error) {
      this.#gateway = null;
      throw error;
    }
    void worker.ended.then(() => {
      this.#gateway = null;
    });
    serveService<GatewayHelp>(worker.messenger, "help", {
      cookies: (storage) => this.#readCookies(storage),
      rangeAsked: async (url, start) => this.onRange?.(url, start),
    });
    const gateway = remoteService<GatewayCalls>(worker.messenger, "gateway");
    if (this.#reportsRanges) await gateway.reportRanges(true);
    return gateway;
  }
}
