import { decodeUriText } from "../../../src/formats/uri.ts";

/** Whether an address is for another app, as "mailto:" and "tel:" are: no page will ever come of it. */
export function isForOtherApp(url: string): boolean {
  return /^(?!https?:|blob:|data:|about:|javascript:|chrome-extension:)[a-z][a-z0-9+.-]*:/i.test(url);
}

/**
 * Where a link leads when the app that it asks for isn't there. Pages write such links for phones:
 * "intent://maps.example/berlin#Intent;scheme=https;S.browser_fallback_url=https%3A%2F%2Fmaps.example%2F;end"
 */
export function webAddressOfAppLink(url: string): string | null {
  const [, address, details = ""] = /^intent:(.*?)#Intent;(.*)$/i.exec(url) ?? [];
  const detail = (name: string) =>
    details
      .split(";")
      .find((part) => part.startsWith(`${name}=`))
      ?.slice(name.length + 1);
  const instead = URL.parse(decodeUriText(detail("S.browser_fallback_url") ?? "") ?? "");
  if (instead && /^https?:$/.test(instead.protocol)) return instead.href;
  const scheme = detail("scheme");
  return scheme && /^https?$/.test(scheme) ? `${scheme}:${address}` : null;
}
