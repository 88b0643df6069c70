import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { appLocalizationsOf, pagesLocalizationsOf } from "../base/localizations.ts";
import { encodeFormComponent } from "../formats/uri.ts";
import { glyphs } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { recordSearchSubmission } from "../search/recent-searches.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { AppSection } from "../tabs/browser-page-link.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import { aiSearchLabel } from "./ai-search-label.ts";
import type { PageHosts } from "./page-hosts.ts";

interface Services {
  readonly pageHosts: PageHosts;
  readonly settings: Pick<SettingsStore, "effectiveLanguage">;
}

/** The AI search, a page in a tab. */
export function aiSearchSection({ pageHosts, settings }: Services): AppSection {
  return {
    id: "ai-search",
    icon: glyphs.stars,
    name: (context) => aiSearchLabel(appLocalizationsOf(context), "ai-search"),
    // Listed right after the start, too, when nobody knows yet: a menu doesn't change while it is open.
    isInMenu: () => aiSearchPageUrl.value !== null || !pageHosts.extensionsReady.isComplete,
    async open(page, { query, report }) {
      const { tabs } = page;
      const context = contextOfNow(page);
      // Right after the start the page engine may still be loading the extension.
      if (aiSearchPageUrl.value === null) await pageHosts.waitFor(pageHosts.extensionsReady);
      if (!context.mounted) return undefined;
      const [url, question] = [aiSearchPageUrl.value, query.trim()];
      if (url !== null) {
        if (report && question !== "") recordSearchSubmission("ai", tabs.current?.incognito ?? false);
        // The page knows the device's language, but not the one that was chosen in the app.
        const parameters = Object.entries({ q: question, lang: settings.effectiveLanguage ?? "" })
          .filter(([, value]) => value !== "")
          .map(([name, value]) => `${name}=${encodeFormComponent(value)}`);
        await page.openPageUrl([url, parameters.join("&")].filter(Boolean).join("?"));
      } else {
        const texts = pagesLocalizationsOf(context);
        showToast(context, texts.pick("这个页面还打不开", "這個頁面還打不開", "This page isn't available yet"));
      }
      return undefined;
    },
  };
}
