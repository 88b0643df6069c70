import { connectToHost, type HostConnection } from "../src/platform/host-connection.ts";

/** Stands in for the app's page at a running host, which takes sockets from nobody else. */
export function connectAsPage(address: string): Promise<HostConnection> {
  const { origin } = new URL(address);
  const PlainSocket = globalThis.WebSocket;
  globalThis.WebSocket = class extends PlainSocket {
    constructor(url: string | URL) {
      super(url, { headers: { Origin: origin } } as unknown as string[]);
    }
  };
  return connectToHost(address);
}
