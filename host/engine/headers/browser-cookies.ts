import type { Protocol } from "devtools-protocol";
import { getDomain } from "tldts";
import { parseUri } from "../../../src/formats/uri.ts";
import { isThisMachine } from "./this-machine.ts";

/**
 * The cookies that a request of a page to an address would carry, as a header's value; "" for none. `from` are the
 * pages that have named the address, null when the person has chosen it: to another site than theirs go only the
 * cookies that it sets for such requests. `via` are the addresses that have led to this one: its strict cookies don't go
 * where another site leads.
 */
export function cookieHeader(
  cookies: readonly Protocol.Network.Cookie[],
  url: string,
  from: readonly string[] | null = null,
  via: readonly string[] = [],
): string {
  const uri = parseUri(url);
  if (!uri) return "";
  const path = uri.path || "/";
  const isSameSite = (other: string) => siteOf(parseUri(other)?.host ?? "") === siteOf(uri.host);
  const isOwn = from?.some(isSameSite) ?? true;
  const isSentByOther = !via.every(isSameSite);
  const fits = ({ domain, path: cookiePath, secure, partitionKey, sameSite }: Protocol.Network.Cookie) => {
    if (!isOwn && sameSite !== "None") return false;
    if (isSentByOther && sameSite === "Strict") return false;
    const isHost = domain.startsWith(".")
      ? uri.host === domain.slice(1) || uri.host.endsWith(domain)
      : uri.host === domain;
    const isPath = path === cookiePath || path.startsWith(cookiePath.endsWith("/") ? cookiePath : `${cookiePath}/`);
    // Cookies with a partition are for a site that is embedded in another one.
    return isHost && isPath && (!secure || uri.scheme === "https" || isThisMachine(uri.host)) && !partitionKey;
  };
  const sent = cookies.filter(fits).sort((a, b) => b.path.length - a.path.length);
  return sent.map(({ name, value }) => (name ? `${name}=${value}` : value)).join("; ");
}

/** The site that a host belongs to, as browsers see it: at a hosting service, each name is a site of its own. */
function siteOf(host: string): string {
  return getDomain(host, { allowPrivateDomains: true }) ?? host;
}
