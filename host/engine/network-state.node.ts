import { execFile } from "node:child_process";
import { networkInterfaces } from "node:os";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import type { CdpSession } from "./chromium/cdp-connection.node.ts";

/** Nothing tells of a change by itself, and looking costs next to nothing. */
const LOOK_EVERY_MS = 3_000;

/** What tests have the engine believe. */
export interface PretendedNetwork {
  readonly online: boolean;
  readonly metered: boolean;
}

/** Whether there is a network, and whether it costs money by the byte. */
export class NetworkState {
  readonly #listeners = new Set<() => void>();
  #forced: PretendedNetwork | null = null;
  #wasOnline = hasNetwork();
  #timer: NodeJS.Timeout | null = null;
  /** Settles when a state is pretended. */
  #pretended = Promise.withResolvers<void>();

  get isOnline(): boolean {
    return this.#forced?.online ?? hasNetwork();
  }

  async isMetered(): Promise<boolean> {
    return this.#forced?.metered ?? (await isSystemMetered());
  }

  /** Pretends a state, for pages as well; null goes back to the machine's own. */
  pretend(state: PretendedNetwork | null): void {
    this.#forced = state;
    this.#pretended.resolve();
    this.#pretended = Promise.withResolvers();
    this.#look();
  }

  /** Whether the machine says what its network costs: else none ever counts as metered. */
  async canTellMetered(): Promise<boolean> {
    return this.#forced !== null || (await readMetered()) !== null;
  }

  /** Whether there is a network; with `unmetered` only one that costs nothing by the byte counts. */
  async isUsable({ unmetered }: { readonly unmetered: boolean }): Promise<boolean> {
    return this.isOnline && !(unmetered && (await this.isMetered()));
  }

  /** Settles when the network is usable in that sense, or isn't any more. */
  async until(usable: boolean, need: { readonly unmetered: boolean }, signal: AbortSignal): Promise<void> {
    while ((await this.isUsable(need)) !== usable) {
      await Promise.race([this.#pretended.promise, sleep(LOOK_EVERY_MS, null, { signal, ref: false })]);
    }
  }

  /** Runs when the machine goes online or offline. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    this.#timer ??= setInterval(() => this.#look(), LOOK_EVERY_MS).unref();
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0 || !this.#timer) return;
      clearInterval(this.#timer);
      this.#timer = null;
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

  #look(): void {
    const isOnline = this.isOnline;
    if (isOnline === this.#wasOnline) return;
    this.#wasOnline = isOnline;
    for (const listener of [...this.#listeners]) listener();
  }
}

function hasNetwork(): boolean {
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));
}

/** NetworkManager knows it; where there is none, no network counts as metered. */
async function isSystemMetered(): Promise<boolean> {
  // 1 is yes, 3 a guess that it is.
  return [1, 3].includes((await readMetered()) ?? 0);
}

async function readMetered(): Promise<number | null> {
  const name = "org.freedesktop.NetworkManager";
  try {
    const { stdout } = await promisify(execFile)("busctl", [
      ...["get-property", name, `/${name.replaceAll(".", "/")}`, name, "Metered"],
    ]);
    const value = /^u (\d+)/.exec(stdout)?.[1];
    return value === undefined ? null : Number(value);
  } catch {
    return null;
  }
}
