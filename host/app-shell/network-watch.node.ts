import { networkInterfaces } from "node:os";

const INTERVAL_MS = 3_000;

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

function currentAddresses(): string {
  const outer = Object.values(networkInterfaces()).flatMap((addresses) => addresses?.filter((a) => !a.internal) ?? []);
  return outer
    .map(({ address }) => address)
    .sort()
    .join(" ");
}
