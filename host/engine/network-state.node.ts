import { execFile } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { currentAddresses, onNetworkChange } from "../app-shell/network-watch.node.ts";
import type { CdpSession } from "./chromium/cdp-connection.node.ts";

/** How often `until` looks again: a network can become metered without any other sign. */
const ASK_EVERY_MS = 3_000;

/** The state of the network in which a test has the engine believe. */
export interface PretendedNetwork {
  readonly online: boolean;
  readonly metered: boolean;
}

/** Whether there is a network, and whether it costs money by the byte. */
export class NetworkState {
  readonly #listeners = new Set<() => void>();
  #forced: PretendedNetwork | null = null;
  #endWatch: (() => void) | null = null;

  get isOnline(): boolean {
    return this.#forced?.online ?? currentAddresses() !== "";
  }

  async isMetered(): Promise<boolean> {
    return this.#forced?.metered ?? (await isSystemMetered());
  }

  /** Pretends a state, for pages as well; null goes back to the machine's own. */
  pretend(state: PretendedNetwork | null): void {
    this.#forced = state;
    this.#tell();
  }

  /** Whether the machine knows if its network is metered. Where it doesn't, no network counts as metered. */
  async canTellMetered(): Promise<boolean> {
    return this.#forced !== null || (await readMetered()) !== null;
  }

  /** Whether there is a network; with `unmetered` only one that costs nothing by the byte counts. */
  async isUsable({ unmetered }: { readonly unmetered: boolean }): Promise<boolean> {
    return this.isOnline && !(unmetered && (await this.isMetered()));
  }

  /** Settles when `isUsable` answers `usable`. */
  async until(usable: boolean, need: { readonly unmetered: boolean }, signal: AbortSignal): Promise<void> {
    for (;;) {
      const changed = Promise.withResolvers<void>();
      const endNews = this.onChange(changed.resolve);
      try {
        if ((await this.isUsable(need)) === usable) return;
        await Promise.race([changed.promise, sleep(ASK_EVERY_MS, null, { signal, ref: false })]);
      } finally {
        endNews();
      }
    }
  }

  /** Runs `listener` when the machine may have another network, or none. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    this.#endWatch ??= onNetworkChange(() => this.#tell());
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      this.#endWatch?.();
      this.#endWatch = null;
    };
  }

  /** Chromium knows the machine's own state, but not a pretended one. */
  applyTo(session: CdpSession): void {
    const update = () => {
      const offline = this.#forced?.online === false;
      if (offline === isOffline) return;
      isOffline = offline;
      session.post("Network.emulateNetworkConditions", {
        offline,
        latency: 0,
        downloadThroughput: -1,
        uploadThroughput: -1,
      });
    };
    let isOffline = false;
    update();
    session.onEnd(this.onChange(update));
  }

  #tell(): void {
    for (const listener of Array.from(this.#listeners)) listener();
  }
}

/** NetworkManager knows whether the network is metered. Without NetworkManager none counts as metered. */
async function isSystemMetered(): Promise<boolean> {
  // 1 is yes, 3 a guess that it is.
  return [1, 3].includes((await readMetered()) ?? 0);
}

async function readMetered(): Promise<number | null> {
  const name = "org.freedesktop.NetworkManager";
  try {
    const { stdout } = await promisify(execFile)("busctl", [
      "get-property",
      name,
      `/${name.replaceAll(".", "/")}`,
      name,
      "Metered",
    ]);
    const value = /^u (\d+)/.exec(stdout)?.[1];
    return value === undefined ? null : Number(value);
  } catch {
    return null;
  }
}
