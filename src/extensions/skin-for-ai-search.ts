/*
 * Writes the skin's colours as CSS variables onto the root element of AI search pages. A tab is
 * dressed whenever its state changes, and all tabs are when the settings change; pages of another
 * origin are skipped. Light and dark colours travel together in `light-dark()`, so the page can
 * switch between them without a new script.
 */
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { extensionOriginOf } from "../addresses/page-kinds.ts";
import { type Color, cssColor } from "../base/color.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import { type AppTheme, darkThemeFor, lightThemeFor } from "../theme/app-theme.ts";
import { NAppearance } from "../theme/appearance.ts";
import { resolveSkinId } from "../theme/skin-id.ts";

/** Gives the AI search the colours of the app's skin, also when that changes. Whether it is dark, the page knows. */
export function skinForAiSearch(
  tabs: Pick<TabManager, "tabs" | "prepareTab">,
  settings: Pick<SettingsStore, "skin" | "subscribe">,
): () => void {
  function dress({ api, state }: BrowserTab): void {
    const origin = extensionOriginOf(aiSearchPageUrl.value ?? "");
    if (origin === null || extensionOriginOf(state.value.url) !== origin) return;
    // Quoted as a script literal. Assigning it replaces the whole inline style, so dressing a page
    // repeatedly adds nothing up. The script compares the origin again because the tab may have
    // moved on before it runs.
    const look = JSON.stringify(lookOf(resolveSkinId(settings.skin)));
    // The page may have gone: nobody misses the colours then.
    api
      .evaluateJavascript(`if(location.origin===${JSON.stringify(origin)})document.documentElement.style=${look}`)
      .catch(() => {});
  }
  const releases = [
    tabs.prepareTab.install(async (tab) => void tab.state.subscribe(() => dress(tab))),
    settings.subscribe(() => tabs.tabs.forEach(dress)),
  ];
  return () => {
    for (const release of releases) release();
  };
}

/** The variables in the page's style sheet. */
function lookOf(skinId: string): string {
  const appearance = NAppearance.ofBrand(BrandPack.current);
  // Both come from `colorsOf` and so have the same names, which the lookup in `dark` below relies
  // on.
  const [light, dark] = [lightThemeFor, darkThemeFor].map((themeFor) => colorsOf(themeFor(appearance, skinId)));
  return Object.entries(light!)
    .map(([name, color]) => `--${name}:light-dark(${cssColor(color)},${cssColor(dark![name]!)})`)
    .join(";");
}

/**
 * The keys become the variable names, `page` turning into `--page`, so they must match the page's
 * style sheet.
 */
function colorsOf({ colors, tokens }: AppTheme): Readonly<Record<string, Color>> {
  // Without a gradient both ends fall back to the primary colour. Of a gradient with three
  // colours, only the first and last are used.
  const action = tokens.actionGradient;
  return {
    page: colors.surface,
    box: tokens.fieldFill,
    edge: colors.outlineVariant,
    text: colors.onSurface,
    quiet: colors.onSurfaceVariant,
    active: tokens.activeColor,
    "action-start": action?.colors[0] ?? colors.primary,
    "action-end": action?.colors.at(-1) ?? colors.primary,
    "on-action": action?.texts ?? colors.onPrimary,
  };
}
