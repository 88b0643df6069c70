/** The "Referer" header that browsers send to `url` from a link on a page; "" for none. */
export function refererFor(url: string, pageUrl: string): string {
  const [to, from] = [URL.parse(url), URL.parse(pageUrl)];
  if (!to || !from || !/^https?:$/.test(from.protocol)) return "";
  if (from.protocol === "https:" && to.protocol === "http:") return "";
  return to.origin === from.origin ? from.href.replace(/#.*/, "") : `${from.origin}/`;
}
