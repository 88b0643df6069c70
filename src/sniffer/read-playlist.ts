import { gatewayFailureOf, headersForTarget, reachedUrlOf } from "../platform/engine/gateway-protocol.ts";
import type { HttpClient } from "../platform/http.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { UnreadPlaylist } from "./page-media.ts";

/** Downloads take no larger playlist either. */
const MAX_BYTES = 5 * 1024 * 1024;
const PATIENCE_MS = 15_000;

/** Gets a playlist as its page would, and the address from which its references count. Null when it isn't given. */
export async function readPlaylist(
  http: HttpClient,
  tab: BrowserTab,
  { url, namedBy, headers }: UnreadPlaylist,
): Promise<{ text: string; url: string } | null> {
  const { api } = tab.host;
  const address = await api.createMediaUrl(tab.id, namedBy, headers);
  if (address === null) return null;
  try {
    const limits = { headTimeoutMs: PATIENCE_MS, bodyTimeoutMs: PATIENCE_MS };
    const response = await http.send({ method: "GET", url: address, headers: headersForTarget(url), ...limits });
    const isGiven = response.status === 200 && gatewayFailureOf(response.headers) === null;
    if (isGiven) return { text: await response.text(MAX_BYTES), url: reachedUrlOf(response.headers) ?? url };
    response.close();
    return null;
  } finally {
    await api.revokeMediaUrl(address).catch(() => {});
  }
}
