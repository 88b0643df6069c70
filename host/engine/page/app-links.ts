import { decodeUriText } from "../../../src/formats/uri.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { cancelAppLinks } from "./cancel-app-links.injected.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";

const forOtherApp = /^(?!https?:|blob:|data:|about:|javascript:|chrome-extension:)[a-z][a-z0-9+.-]*:/i;

/** Whether an address is for another app, as "mailto:" and "tel:" are: no page will ever come of it. */
export function isForOtherApp(url: string): boolean {
  return forOtherApp.test(url);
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

/**
 * Keeps pages from asking for other apps: Chromium would ask the person in a window that nobody sees, and keep all
 * touches from the page until it has an answer.
 *
 * Where such a link names a web address as well, the page's own script goes there. If the engine loaded the address,
 * the server would take that for the person's own wish. `onRefused` hears of all other links that a page follows.
 */
export function holdAppLinks(target: PageTarget, frames: PageFrames, onRefused: () => void): void {
  let refused = "";
  target.session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id === target.id) refused = frame.unreachableUrl ?? "";
  });
  const listener = (url: string, frame: PageFrame) => {
    const address = frame.parentId === null && webAddressOfAppLink(url || refused);
    if (address) void frames.ask(frame, `appLinks.follow(${JSON.stringify(address)})`);
    else if (url) onRefused();
  };
  frames.addAgent("appLinks", cancelAppLinks, listener, forOtherApp.source);
}
