/**
 * The name by which the armor knows the site of an address or origin: "https://www.example.com:8443" is "example.com".
 * "" when it has none; null for the app's own pages and those of extensions, which are no sites.
 *
 * Pages run it, too, before their own scripts.
 */
export function siteOf(address: string): string | null {
  const [, scheme = "", name = ""] = /^([^:]*):\/\/(?:[^/?#]*@)?\[?((?<=\[)[^\]]*|[^:/?#]*)/.exec(address) ?? [];
  const host = name.toLowerCase();
  if (scheme === "chrome-extension" || host.endsWith(".nimbrel.localhost")) return null;
  return host.replace(/^www\./, "").replace(/\.$/, "");
}
