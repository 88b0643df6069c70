import type { Socket } from "node:net";
import { networkInterfaces } from "node:os";

/** How often the network is looked at: Node doesn't report its changes. */
const INTERVAL_MS = 1000;
/** Hardly a server, or a router in between, remembers the connections of a machine that slept for longer. */
const LONGEST_SLEEP_MS = 60_000;

const connections = new Set<Socket>();
let timer: NodeJS.Timeout | null = null;
let lookedAt = 0;

/** Ends a connection as soon as the network has gone through which it runs. */
export function endWithNetwork(connection: Socket): void {
  if (connections.size === 0) lookedAt = Date.now();
  connections.add(connection);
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
  for (const connection of connections) {
    // Some name their interface as well: "fe80::1%eth0".
    const [address = ""] = connection.localAddress?.split("%") ?? [];
    // With an error, requests that wait for a connection would fail, too.
    if (hasSlept || !addresses.has(address)) connection.destroy();
  }
}
