import { networkInterfaces } from "node:os";

/** Nothing tells of a change by itself, and looking takes no time. */
const INTERVAL_MS = 1_000;

/** Calls `changed` when an address of this machine comes or goes, until the returned function is called. */
export function onNetworkChange(changed: () => void): () => void {
  let last = currentAddresses();
  const timer = setInterval(() => {
    const now = currentAddresses();
    if (now === last) return;
    last = now;
    changed();
  }, INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/** Those by which others reach this machine; none without a network. */
export function currentAddresses(): string {
  const outer = Object.values(networkInterfaces()).flatMap((addresses) => addresses?.filter((a) => !a.internal) ?? []);
  return outer
    .map(({ address }) => address)
    .sort()
    .join(" ");
}
