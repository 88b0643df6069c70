import { AgeGate, isAgeAttestationValid } from "../account/age-gate.ts";
import { addressToday } from "../addresses/ai-search-page.ts";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { parseUri, queryParametersOf, withQuery } from "../formats/uri.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

/**
 * Loads the AI search anew where it is open, when somebody has taken back that they are of age or has chosen another
 * language: the page asks for both only while it loads. Where it is yet to load, it begins with the language of then.
 */
export function renewAiSearch(
  tabs: Pick<TabManager, "tabs" | "addressToday">,
  settings: Pick<SettingsStore, "effectiveLanguage" | "subscribe">,
): () => void {
  const gate = AgeGate.instance;
  let [language, isAdult] = [settings.effectiveLanguage, isAgeAttestationValid(gate)];
  function look(): void {
    const [oldLanguage, wasAdult] = [language, isAdult];
    [language, isAdult] = [settings.effectiveLanguage, isAgeAttestationValid(gate)];
    if (language === oldLanguage && (isAdult || !wasAdult)) return;
    for (const tab of tabs.tabs) {
      const { url } = tab.state.value;
      if (internalPageIdOf(url) === "ai-search")
        logFailure(tab.loadUrl(inLanguage(url, language)), "AI search not loaded anew: ");
    }
  }
  const releases = [
    gate.subscribe(look),
    settings.subscribe(look),
    tabs.addressToday.install((url) => inLanguage(addressToday(url), settings.effectiveLanguage)),
  ];
  return () => {
    for (const release of releases) release();
  };
}

/** The address of the AI search names the language that was chosen in the app; null for none. All others stay. */
function inLanguage(url: string, language: string | null): string {
  const uri = internalPageIdOf(url) === "ai-search" && parseUri(url);
  if (!uri) return url;
  const parameters = queryParametersOf(uri);
  if (language === (parameters.get("lang") ?? null)) return url;
  if (language) parameters.set("lang", language);
  else parameters.delete("lang");
  return withQuery(uri, parameters).text;
}
