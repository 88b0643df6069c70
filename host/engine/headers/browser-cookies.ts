import type { Protocol } from "devtools-protocol";
import { getDomain } from "tldts";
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
  // Cookies have the names of hosts as the browser writes them.
  const { protocol, hostname, pathname } = URL.parse(url) ?? {};
  if (!hostname || !pathname) return "";
  const site = siteOf(url);
  const tops = from?.map(siteOf) ?? [site];
  const isOwn = tops.includes(site);
  // Many sites lead from their unencrypted addresses to the others.
  const isSentByOther = !via.every((other) => withoutScheme(siteOf(other)) === withoutScheme(site));
  const fits = ({ domain, path: cookiePath, secure, partitionKey, sameSite }: Protocol.Network.Cookie) => {
    if (!isOwn && sameSite !== "None") return false;
    if (isSentByOther && sameSite === "Strict") return false;
    // Such a cookie is for this site on the pages of one site, be it another one or its own.
    if (partitionKey && (partitionKey.hasCrossSiteAncestor === isOwn || !tops.includes(partitionKey.topLevelSite)))
      return false;
    const isHost = domain.startsWith(".") ? `.${hostname}`.endsWith(domain) : hostname === domain;
    const folder = cookiePath.endsWith("/") ? cookiePath : `${cookiePath}/`;
    const isPath = pathname === cookiePath || pathname.startsWith(folder);
    return isHost && isPath && (!secure || protocol === "https:" || isThisMachine(hostname));
  };
  const sent = cookies.filter(fits).sort((a, b) => b.path.length - a.path.length);
  return sent.map(({ name, value }) => (name ? `${name}=${value}` : value)).join("; ");
}

/**
 * The site that an address belongs to, as browsers see it: "https://bank.co.uk". At a hosting service, each name is a
 * site of its own, and so is what comes without encryption: anybody on the way can have written it.
 */
function siteOf(address: string): string {
  const { protocol = "", hostname = "" } = URL.parse(address) ?? {};
  return `${protocol}//${getDomain(hostname, { allowPrivateDomains: true }) ?? hostname}`;
}

function withoutScheme(site: string): string {
  return site.replace(/^[^:]*/, "");
}
