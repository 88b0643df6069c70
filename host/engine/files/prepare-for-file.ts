import type { TabPage } from "../page/tab-page.node.ts";
import { fitDocument } from "./fit-document.injected.ts";

/** A load that begins this soon after a tap is that of a tapped link, also on a slow machine. */
const TAP_MS = 2000;

/** Readies a page for the file that it alone can load from `url`. */
export function prepareForFile(page: TabPage, url: string): void {
  const { frames, navigation, surface, target } = page;
  const home = new URL("/", url).href;
  frames.runEverywhere(`(${fitDocument})()`);
  // The file loads without a network, too.
  const conditions = { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
  target.session.post("Network.emulateNetworkConditions", conditions);
  target.session.on("Page.frameStartedNavigating", async ({ frameId, url: link }) => {
    // Addresses below the file's own lead to the file, or nowhere.
    if (frameId !== target.id || link.startsWith(home)) return;
    // This page can load nothing else. A link that the person has tapped opens in another tab.
    const isTapped = performance.now() - surface.touchedAt < TAP_MS;
    void navigation.drop();
    const tab = await page.tab;
    if (isTapped) tab.engineEvents.onNewTabRequested(tab.id, link);
  });
}
