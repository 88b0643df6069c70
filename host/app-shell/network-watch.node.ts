import { readFile } from "node:fs/promises";
import { networkInterfaces } from "node:os";

/** How often the addresses are looked at: Node doesn't report their changes. */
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

/** The addresses by which others reach this machine, as one text; empty without a network. */
export function currentAddresses(): string {
  const outer = Object.values(networkInterfaces()).flatMap((addresses) => addresses?.filter((a) => !a.internal) ?? []);
  return outer
    .map(({ address }) => address)
    .sort()
    .join(" ");
}

/** What Linux calls the kinds of networks; plain cables have no name. */
const kinds: Readonly<Record<string, string>> = {
  wlan: "wifi",
  wwan: "mobile",
  bluetooth: "bluetooth",
  wireguard: "vpn",
};
const ETHERNET = "1";

/** How this machine is connected; null on systems that don't tell. */
export async function connectionKinds(): Promise<string[] | null> {
  if (process.platform !== "linux") return null;
  const names = Object.entries(networkInterfaces()).flatMap(([name, addresses]) =>
    addresses?.some((address) => !address.internal) ? name : [],
  );
  const read = (name: string, file: string) => readFile(`/sys/class/net/${name}/${file}`, "utf8").catch(() => "");
  return Promise.all(
    names.map(async (name) => {
      const kind = /^DEVTYPE=(.+)$/m.exec(await read(name, "uevent"))?.[1];
      if (kind) return kinds[kind] ?? "other";
      return (await read(name, "type")).trim() === ETHERNET ? "ethernet" : "other";
    }),
  );
}
