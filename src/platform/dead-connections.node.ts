import { readFileSync } from "node:fs";
import { type Socket, SocketAddress } from "node:net";
import { networkInterfaces } from "node:os";

/** How often the network is looked at: Node doesn't report its changes. */
const INTERVAL_MS = 1000;
/** Hardly a server, or a router in between, remembers the connections of a machine that slept for longer. */
const LONGEST_SLEEP_MS = 60_000;
/** Connections outlive a short time without a signal. After a longer one the machine may well use another network. */
const LONGEST_SILENCE_MS = 10_000;

/** With the time at which the network through which it runs was last there. */
const connections = new Map<Socket, number>();
let timer: NodeJS.Timeout | null = null;
let lookedAt = 0;

/** Ends a connection as soon as the network has gone through which it runs. */
export function endWithNetwork(connection: Socket): void {
  if (connections.size === 0) lookedAt = Date.now();
  connections.set(connection, Date.now());
  timer ??= setInterval(endDeadConnections, INTERVAL_MS).unref();
  connection.once("close", () => {
    connections.delete(connection);
    if (connections.size > 0) return;
    clearInterval(timer!);
    timer = null;
  });
}

/**
 * Ends the connections of a network that the machine has left, and all when it has slept: they say nothing any more, not
 * even that they have ended, and whoever uses them would wait until a limit.
 */
export function endDeadConnections(): void {
  if (connections.size === 0) return;
  const now = Date.now();
  const hasSlept = Math.abs(now - lookedAt) > LONGEST_SLEEP_MS;
  lookedAt = now;
  const interfaces = Object.values(networkInterfaces());
  const addresses = new Set(interfaces.flatMap((one) => one?.map(({ address }) => address) ?? []));
  for (const [connection, heardAt] of connections) {
    // Some name their interface as well: "fe80::1%eth0".
    const [address = ""] = connection.localAddress?.split("%") ?? [];
    const isHere = addresses.has(address);
    if (isHere) connections.set(connection, now);
    const mayReturn = () => now - heardAt < LONGEST_SILENCE_MS && keptAddresses().has(address);
    // With an error, requests that wait for a connection would fail, too.
    if (hasSlept || !(isHere || mayReturn())) connection.destroy();
  }
}

/** The machine's addresses on Linux, also those without a signal, which Node leaves out. */
function keptAddresses(): ReadonlySet<string> {
  try {
    const four = readFileSync("/proc/net/fib_trie", "utf8").matchAll(/-- (\S+)\n +\/32 host LOCAL/g);
    const six = readFileSync("/proc/net/if_inet6", "utf8").match(/^\w{32}/gm) ?? [];
    const written = six.map((digits) => digits.match(/..../g)!.join(":"));
    return new Set([
      ...Array.from(four, ([, address]) => address!),
      ...written.map((address) => new SocketAddress({ address, family: "ipv6" }).address),
    ]);
  } catch {
    return new Set();
  }
}
