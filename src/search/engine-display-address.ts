/** How a list shows an engine's search address: without the scheme, a user's name and "www.". */
export function engineDisplayAddress(template: string): string {
  const [, authority, rest] = /^https?:\/\/([^/?#]*)(.*)$/is.exec(template) ?? [];
  if (authority === undefined) return template;
  const host = authority.slice(authority.lastIndexOf("@") + 1);
  return (host.length > 4 && /^www\./i.test(host) ? host.slice(4) : host) + rest;
}
