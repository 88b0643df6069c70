import type { TabPage } from "../page/tab-page.node.ts";
import { fitDocument } from "./fit-document.injected.ts";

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
