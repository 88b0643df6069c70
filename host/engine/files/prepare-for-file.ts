import type { TabPage } from "../page/tab-page.node.ts";

/** So much later a tap may lead somewhere, on a slow machine. */
const TAP_MS = 2000;

/** Readies a page for the file that it alone can load from `url`. */
export function prepareForFile(page: TabPage, url: string): void {
  const { frames, navigation, surface, target } = page;
  const home = new URL("/", url).href;
  frames.runEverywhere(`(${fitDocument})()`);
  // Files are there without a network, too.
  const conditions = { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
  target.session.post("Network.emulateNetworkConditions", conditions);
  target.session.on("Page.frameStartedNavigating", async ({ frameId, url: link }) => {
    // Whatever the file calls its own leads back to it, or nowhere.
    if (frameId !== target.id || link.startsWith(home)) return;
    // Its network ends here. A link that the person has tapped is for another tab.
    const isTapped = performance.now() - surface.touchedAt < TAP_MS;
    navigation.drop();
    const tab = await page.tab;
    if (isTapped) tab.engineEvents.onNewTabRequested(tab.id, link);
  });
}

/** Runs in the page. Texts and drawings can't say that they fit a small screen: Chromium shows them as on a large one. */
function fitDocument(): void {
  const add = (name: string, attributes: Readonly<Record<string, string>>, text = "") => {
    // A drawing is no HTML document.
    const element = document.createElementNS("http://www.w3.org/1999/xhtml", name);
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
    element.textContent = text;
    (document.head ?? document.documentElement).append(element);
  };
  const observer = new MutationObserver(() => {
    observer.disconnect();
    // No menu shall offer the picture's address, which is of no use anywhere else.
    add("style", {}, "img { pointer-events: none } pre { margin: 16px; font-size: 14px }");
    if (/^text\/plain$|svg/.test(document.contentType)) {
      add("meta", { name: "viewport", content: "width=device-width" });
    }
  });
  observer.observe(document, { childList: true });
}
