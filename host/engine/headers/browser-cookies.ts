import type { Protocol } from "devtools-protocol";
import { parseUri } from "../../../src/formats/uri.ts";

/** The cookies that a request of a page to an address would carry, as a header's value; "" for none. */
export function cookieHeader(cookies: readonly Protocol.Network.Cookie[], url: string): string {
  const uri = parseUri(url);
  if (!uri) return "";
  const path = uri.path || "/";
  const fits = ({ domain, path: cookiePath, secure, partitionKey }: Protocol.Network.Cookie) => {
    const isHost = domain.startsWith(".")
      ? uri.host === domain.slice(1) || uri.host.endsWith(domain)
      : uri.host === domain;
    const isPath = path === cookiePath || path.startsWith(cookiePath.endsWith("/") ? cookiePath : `${cookiePath}/`);
    // What a site keeps apart for when it is embedded elsewhere isn't for itself.
    return isHost && isPath && (!secure || uri.scheme === "https" || isThisMachine(uri.host)) && !partitionKey;
  };
  const sent = cookies.filter(fits).sort((a, b) => b.path.length - a.path.length);
  return sent.map(({ name, value }) => (name ? `${name}=${value}` : value)).join("; ");
}

function isThisMachine(host: string): boolean {
  return host === "localhost" || host.endsWith(".localhost") || /^127\./.test(host);
}
