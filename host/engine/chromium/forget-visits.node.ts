import { existsSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { debugPrint, errorText } from "../../../src/toolkit/error-reporter.ts";
import type { Browser } from "./browser.node.ts";
import { forgetPages } from "./chromium-settings.node.ts";

const manifest = { manifest_version: 3, name: "Visits", version: "1", permissions: ["browsingData"] };

/** Where Chromium notes the visited pages, besides what `forgetPages` deletes. */
const notes = ["segmentation_platform", "Default/Visited Links", "Default/Cache", "Default/Code Cache"];
for (const name of ["History", "Top Sites", "Favicons"]) notes.push(`Default/${name}`, `Default/${name}-journal`);

/**
 * Empties Chromium's own history, its cache and its list of downloads: those name the pages, too. Files stay, and so do
 * downloads that haven't ended. Only extensions may do that, so a small one is loaded for a moment.
 */
export async function forgetVisits(browser: Browser, profile: string, temporary: string): Promise<void> {
  const mark = markIn(profile);
  await writeFile(mark, "").catch(() => {});
  await emptyHistory(browser, temporary);
  await rm(mark, { force: true });
}

/**
 * Does what the last run of the host had no time for, also where no Chromium starts soon. None may run on the profile
 * meanwhile.
 */
export async function finishForgetting(profile: string): Promise<void> {
  try {
    if (existsSync(markIn(profile))) await removeVisits(profile);
    else forgetPages(profile);
  } catch (error) {
    // The last run's Chromium may still be writing. The mark stays, and the next start tries again.
    debugPrint(`visits not forgotten: ${errorText(error)}`);
  }
}

/** Does the same as `forgetVisits` while no Chromium runs on the profile. */
export async function removeVisits(profile: string): Promise<void> {
  forgetPages(profile);
  await Promise.all(notes.map((name) => rm(path.join(profile, name), { recursive: true, force: true })));
  await rm(markIn(profile), { force: true });
}

/** A file that stands in the profile until its history is empty: the host may end before that. */
function markIn(profile: string): string {
  return path.join(profile, "visits-to-forget");
}

async function emptyHistory(browser: Browser, temporary: string): Promise<void> {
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
        const expression = "chrome.browsingData.remove({}, { cache: true, downloads: true, history: true })";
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
