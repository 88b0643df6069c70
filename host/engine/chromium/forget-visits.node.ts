import { mkdtemp, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Browser } from "./browser.node.ts";

const manifest = { manifest_version: 3, name: "Visits", version: "1", permissions: ["browsingData"] };

/**
 * Empties Chromium's own history, and its list of downloads: that names their pages, too. Files stay, and so do
 * downloads that haven't ended. Only extensions may do that, so a small one is loaded for a moment.
 */
export async function forgetVisits(browser: Browser, temporary: string): Promise<void> {
  const folder = await mkdtemp(path.join(temporary, "visits-"));
  try {
    await writeFile(path.join(folder, "manifest.json"), JSON.stringify(manifest));
    await writeFile(path.join(folder, "page.html"), "");
    const { id } = await browser.session.send("Extensions.loadUnpacked", { path: folder });
    try {
      await browser.withPage(async (session) => {
        const loaded = new Promise<void>((resolve) => {
          session.on("Page.loadEventFired", () => resolve());
          session.on("Inspector.targetCrashed", () => resolve());
          session.onEnd(resolve);
        });
        await session.send("Page.navigate", { url: `chrome-extension://${id}/page.html` });
        await loaded;
        const expression = "chrome.browsingData.remove({}, { downloads: true, history: true })";
        const { exceptionDetails } = await session.send("Runtime.evaluate", { expression, awaitPromise: true });
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      });
    } finally {
      await browser.session.send("Extensions.uninstall", { id });
    }
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
