import { AgeGate, isAgeAttestationValid } from "../account/age-gate.ts";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { parseUri, queryParametersOf, withQuery } from "../formats/uri.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import { logFailure } from "../toolkit/error-reporter.ts";

/**
 * Loads the AI search anew where it is open, when somebody has taken back that they are of age or has chosen another
 * language: the page asks for both only while it loads.
 */
export function renewAiSearch(
  tabs: Pick<TabManager, "tabs">,
  settings: Pick<SettingsStore, "effectiveLanguage" | "subscribe">,
): () => void {
  const gate = AgeGate.instance;
  let [language, isAdult] = [settings.effectiveLanguage, isAgeAttestationValid(gate)];
  function look(): void {
    const [oldLanguage, wasAdult] = [language, isAdult];
    [language, isAdult] = [settings.effectiveLanguage, isAgeAttestationValid(gate)];
    if (language === oldLanguage && (isAdult || !wasAdult)) return;
    for (const tab of tabs.tabs) {
      const uri = parseUri(tab.state.value.url);
      if (!uri || internalPageIdOf(uri.text) !== "ai-search") continue;
      const parameters = queryParametersOf(uri);
      if (language) parameters.set("lang", language);
      else parameters.delete("lang");
      logFailure(tab.loadUrl(withQuery(uri, parameters).text), "AI search not loaded anew: ");
    }
  }
  const releases = [gate.subscribe(look), settings.subscribe(look)];
  return () => {
    for (const release of releases) release();
  };
}
