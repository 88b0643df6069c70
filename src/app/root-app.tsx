import { type ReactNode, useEffect, useMemo } from "react";
import { appForeground } from "../base/app-foreground.ts";
import { BrandPack } from "../base/brand-pack.ts";
import { appLocale, localeForLanguageTag } from "../base/localizations.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import { darkThemeFor, lightThemeFor } from "../theme/app-theme.ts";
import { NAppearance } from "../theme/appearance.ts";
import { resolveSkinId, skinStyleFor } from "../theme/skin-id.ts";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { NavigatorView } from "../toolkit/navigator.tsx";
import { Provide, TickerMode } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { resolveLocale } from "./app-locale.ts";

/** The frame around every screen: theme, language, title and navigator, all after the settings. */
export function RootApp({ settings, home }: { settings: SettingsStore; home: ReactNode }) {
  useNotifier(settings);
  const { brightness, locales } = useValue(deviceFacts);
  const inForeground = useValue(appForeground);

  const family = skinStyleFor(resolveSkinId(settings.skin));
  const isDark = settings.themeMode === "system" ? brightness === "dark" : settings.themeMode === "dark";
  const theme = (isDark ? darkThemeFor : lightThemeFor)(NAppearance.ofBrand(BrandPack.current), family);

  const language = settings.effectiveLanguage;
  const locale = useMemo(() => resolveLocale(language && localeForLanguageTag(language), locales), [language, locales]);
  useEffect(() => {
    document.documentElement.lang = locale.toString();
    document.title = BrandPack.current.appTitleFor(locale.language);
  }, [locale]);

  return (
    <Provide of={appLocale} value={locale}>
      <ThemeProvider theme={theme}>
        <TickerMode enabled={inForeground}>
          <NavigatorView home={home} />
        </TickerMode>
      </ThemeProvider>
    </Provide>
  );
}
