import type { LookupAddress } from "node:dns";
import { lookup } from "node:dns/promises";
import { unlessAborted } from "../toolkit/unless-aborted.ts";

/** More would keep those of other threads waiting: see UV_THREADPOOL_SIZE in host/main.node.ts. */
const MOST_AT_ONCE = 6;

const underWay = new Map<string, Promise<LookupAddress[]>>();

/**
 * Asks the system for the addresses of a host: it also knows the hosts file and the names of a VPN.
 *
 * A look-up can't be ended, and where the network loses them each takes half a minute. So all who want the same name
 * share one, and one that nobody waits for any more never begins.
 */
export async function lookUp(host: string, signal: AbortSignal): Promise<LookupAddress[]> {
  while (!underWay.has(host) && underWay.size >= MOST_AT_ONCE) {
    const oneHasEnded = Promise.race(underWay.values()).catch(() => {});
    await unlessAborted(oneHasEnded, signal);
  }
  let answer = underWay.get(host);
  if (!answer) {
    signal.throwIfAborted();
    answer = lookup(host, { all: true }).finally(() => underWay.delete(host));
    underWay.set(host, answer);
  }
  return unlessAborted(answer, signal);
}
