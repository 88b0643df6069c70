import { connectToHost, type HostConnection } from "../src/platform/host-connection.ts";

/** The host takes sockets only from its own page, and knows that by the origin. */
class PageSocket extends WebSocket {
  constructor(url: string | URL) {
    const Origin = new URL(url).origin.replace("ws:", "http:");
    super(url, { headers: { Origin } } as unknown as string[]);
  }
}

/** Stands in for the app's page at a running host. */
export function connectAsPage(address: string): Promise<HostConnection> {
  globalThis.WebSocket = PageSocket;
  return connectToHost(address);
}
