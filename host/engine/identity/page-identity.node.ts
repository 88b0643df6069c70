import { isHung } from "../chromium/endless-scripts.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { disguisePage } from "./disguise-page.node.ts";
import type { EngineIdentity, Look } from "./engine-identity.node.ts";
import { renewForProcess } from "./process-settings.node.ts";
import { siteOf } from "./site-of.injected.ts";

/** A page that is busy for longer doesn't hold up the next one. */
const CONFIRM_MS = 500;

/** What a page is shown of the engine's identity. */
export interface PageIdentity {
  /** The origin of the document that is there. */
  origin: string;
  look: Look;
  /** The page waits for its first address, and has run no scripts of its own. */
  isUntouched: boolean;
}

/**
 * Shows the engine's identity to all documents and workers of a page. Scripts bring about a part of it, see
 * `disguisePage`. Chromium tells the rest, to pages and servers alike, and has one setting for the document that is
 * there and for the requests that lead to the next one. So it tells of the device that is shown at one address:
 *
 * | when                             | which address counts                                  |
 * | -------------------------------- | ----------------------------------------------------- |
 * | the app loads an address         | that one                                              |
 * | the page leaves, or is led on    | the next one, unless that may see the real device     |
 * | a document arrives               | its own; in an emptied window that of the opener      |
 * | the load stops, or is a download | that of the document that is still there              |
 * | there is another identity        | the same as before                                    |
 * | a frame or a worker begins       | the same as before                                    |
 *
 * A page leaves with the languages that it was told itself: Chromium has written them into the request by the time it
 * says where that leads. So a site to which an allowed one leads hears the person's own languages, once.
 */
export function applyIdentity(page: TabPage, identity: EngineIdentity, opener: PageIdentity | null): PageIdentity {
  const { target, navigation } = page;
  const { id, session } = target;
  const firstOrigin = opener?.origin ?? "";
  const shown = { origin: firstOrigin, look: identity.look(target), isUntouched: page.opener === null };
  let told = firstOrigin;
  const tellOf = (address: string) => {
    told = address;
    page.settings.setDevice(shown.look.at(address));
  };

  navigation.beforeLoad = async (typed) => {
    // Links can pass for those of another site: "https://a.example\@b.example" leads to "a.example". The page stays where
    // it is when the address is none.
    const url = URL.parse(typed)?.href ?? "";
    if (siteOf(url) !== "") tellOf(url);
    // The next document may begin in another process, and Chromium takes along only what this one has confirmed. While
    // another load waits for its server, no process answers.
    if (!navigation.isWaiting) await isHung(session, CONFIRM_MS);
  };

  /** The page is still there, and may stay: it must not learn the real device by beginning to go. */
  const leaveFor = (url: string) => {
    if (siteOf(url) !== "" && !shown.look.isAllowed(url)) tellOf(url);
  };
  session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
    if (frameId !== id || /sameDocument$/i.test(navigationType)) return;
    shown.isUntouched = false;
    leaveFor(url);
  });
  session.on("Network.requestWillBeSent", ({ frameId, type, request, redirectResponse }) => {
    if (redirectResponse && type === "Document" && frameId === id) leaveFor(request.url);
  });

  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== id) return;
    const isEmpty = siteOf(frame.securityOrigin) === "" && frame.url === "about:blank";
    if (!isEmpty) shown.origin = frame.securityOrigin;
    else if (opener) shown.origin = firstOrigin;
    if (frame.url !== "about:blank") shown.isUntouched = false;
    tellOf(shown.origin);
    renewForProcess(session);
  });
  session.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === id) tellOf(shown.origin);
  });

  const disguise = disguisePage(page, identity, shown);
  const update = () => {
    // A page that is left would learn that the next identity is the same person.
    if (page.isLeft) return;
    shown.look = identity.look(target);
    tellOf(told);
    disguise();
  };
  update();
  session.onEnd(identity.onChange(update));
  return shown;
}
