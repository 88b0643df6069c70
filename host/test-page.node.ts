import { WebSocket as NodeWebSocket } from "undici";
import { connectToHost, type HostConnection } from "../src/platform/host-connection.ts";
import { createPagePlatform } from "../src/platform/page-platform.ts";
import type { Platform } from "../src/platform/platform.ts";

/** Browsers tell a socket's server where its page comes from; Node must be told to. */
class PageWebSocket extends NodeWebSocket {
  constructor(url: string) {
    super(url, { headers: { origin: new URL(url).origin.replace("ws:", "http:") } });
  }
}

/** Connects this process to a host as if it were the app's page, for tests. */
export async function openTestPage(address: string): Promise<{ connection: HostConnection; platform: Platform }> {
  globalThis.WebSocket = PageWebSocket as unknown as typeof WebSocket;
  const connection = await connectToHost(address);
  return { connection, platform: createPagePlatform(connection, address) };
}
