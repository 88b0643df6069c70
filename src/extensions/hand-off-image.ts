import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { extensionOriginOf } from "../addresses/page-kinds.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { type Clock, delay } from "../toolkit/clock.ts";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";

const MAX_ATTEMPTS = 15;
const PAUSE_MS = 1_000;

/**
 * Gives a picture to the page of the AI search once that is in front and ready. True when the page has taken it.
 *
 * After 15 attempts it gives up: a person who is elsewhere by then doesn't want it any more.
 */
export async function handOffImageToAiSearch(
  currentTab: () => BrowserTab | null,
  dataAddress: string,
  query: string,
  clock: Clock,
): Promise<boolean> {
  const origin = extensionOriginOf(aiSearchPageUrl.value ?? "");
  if (origin === null) return false;
  const picture = [dataAddress, query].map((text) => JSON.stringify(text)).join(", ");
  // By the time the script runs, the tab may show another page, which mustn't get the picture.
  const isReady = `location.origin === ${JSON.stringify(origin)} && typeof window.hostAiSearchImage === "function"`;
  const script = `${isReady} ? (window.hostAiSearchImage(${picture}), "ok") : "wait"`;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    await delay(clock, PAUSE_MS);
    const tab = currentTab();
    if (!tab || tab.closed || tab.state.value.loading) continue;
    if (extensionOriginOf(tab.state.value.url) !== origin) continue;
    try {
      if ((await tab.api.evaluateJavascript(script)).includes("ok")) return true;
    } catch (error) {
      debugPrint(`image search hand-off failed: ${errorName(error)}`);
    }
  }
  return false;
}
