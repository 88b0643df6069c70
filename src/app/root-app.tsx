/*
 * Frames the app and keeps its appearance in step with settings and device. Changes of either
 * redraw the frame, which works out theme and locale and writes language, title and brightness to
 * the document and storage. The screens inside are built once per set of parts and handed to the
 * navigator, so they survive those redraws. Leaving the app replaces everything with a closing
 * screen.
 */
import { useCallback, useEffect, useMemo, useState } from "react";
import { AccountEventsListener } from "../account/account-events-listener.tsx";
import { ensureSignedIn } from "../account/account-home-page.tsx";
import { appLocale, localeForLanguageTag } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { BrowserPage } from "../browser/browser-page.tsx";
import { openFeedDetail } from "../home/title-page/open-title.tsx";
import { AppRootWrapper } from "../kit/art/ambient-motion.tsx";
import { RemoteTabsKey } from "../sync/remote-tabs-page.tsx";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { darkThemeFor, lightThemeFor } from "../theme/app-theme.ts";
import { NAppearance } from "../theme/appearance.ts";
import { resolveSkinId } from "../theme/skin-id.ts";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { NavigatorView } from "../toolkit/navigator.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { Provide } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { AppClosed } from "./app-closed.tsx";
import { resolveLocale } from "./app-locale.ts";
import { sectionsOf } from "./app-sections.tsx";
import { FailureToasts } from "./failure-toasts.tsx";
import { OnboardingGate } from "./onboarding-gate.tsx";
import { barItemsOf } from "./page-bar-items.tsx";
import { companionsOf } from "./page-companions.ts";
import { rememberBrightness } from "./remembered-brightness.tsx";
import { openSettingsPage } from "./settings-screen.tsx";
import type { AppParts } from "./start-up.ts";

/** The frame around every screen: theme, language, title and navigator, all after the settings. */
export function RootApp({ parts }: { parts: AppParts }) {
  // Subscribes the frame to the settings as a whole, so any changed setting runs this function
  // again. That is why the costly or identity-bound values below are memoized.
  const settings = useNotifier(parts.settings);
  const { brightness, locales } = useValue(deviceFacts);

  const skinId = resolveSkinId(settings.skin);
  // Null means "follow the device". With "system" on a dark device this is null, `brightness` is
  // "dark" and the theme is dark; with "light" chosen the same device gets the light one.
  const chosenBrightness = settings.themeMode === "system" ? null : settings.themeMode;
  const isDark = (chosenBrightness ?? brightness) === "dark";
  const theme = (isDark ? darkThemeFor : lightThemeFor)(NAppearance.ofBrand(BrandPack.current), skinId);

  const language = settings.effectiveLanguage;
  // Without a language of its own the app falls back on the device's locales. The memo keeps the
  // same object while neither changes, so the effect below doesn't run for unrelated settings.
  const locale = useMemo(() => resolveLocale(language && localeForLanguageTag(language), locales), [language, locales]);
  useEffect(() => {
    document.documentElement.lang = locale.toString();
    document.title = BrandPack.current.appTitleFor(locale.language);
  }, [locale]);

  // Stores the choice and not the resulting brightness: null removes the entry, and the next start
  // begins as the device does.
  useEffect(() => rememberBrightness(chosenBrightness), [chosenBrightness]);

  const [hasLeft, setHasLeft] = useState(false);
  // Has to keep its identity, as `home` depends on it: a new function at each drawing would
  // rebuild all services and companions.
  const leaveApp = useCallback(() => {
    window.close();
    // Browsers leave a window open that they haven't opened themselves, or in which one has been around.
    setHasLeft(true);
  }, []);

  // Made once: a changed setting draws only what shows it.
  const home = useMemo(() => {
    const services = {
      ...parts,
      clock: systemClock,
      lifecycle: appLifecycle,
      sections: sectionsOf(parts),
      companions: companionsOf(parts, openFeedDetail),
      barItems: barItemsOf(parts),
      // The page asks with its whole link, while the account's function wants only the context.
      signIn: ({ context }: BrowserPageLink) => ensureSignedIn(context),
      leaveApp,
    };
    return (
      <>
        <FailureToasts />
        <OnboardingGate settings={parts.settings} onAgree={() => parts.analytics.start()} onLeave={leaveApp}>
          <AccountEventsListener>
            <BrowserPage services={services} />
          </AccountEventsListener>
        </OnboardingGate>
      </>
    );
  }, [parts, leaveApp]);
  // Kept stable as well, so that readers of `RemoteTabsKey` aren't given a new value at every
  // redraw.
  const remoteTabs = useMemo(() => remoteTabsOf(parts), [parts]);
  // Stands below all hooks, because React needs the same hooks in the same order at every drawing.
  if (hasLeft) return <AppClosed />;
  return (
    <Provide of={appLocale} value={locale}>
      <ThemeProvider theme={theme}>
        <AppRootWrapper>
          <Provide of={RemoteTabsKey} value={remoteTabs}>
            <NavigatorView stack={parts.routes} home={home} />
          </Provide>
        </AppRootWrapper>
      </ThemeProvider>
    </Provide>
  );
}

/**
 * Null tells the readers that there is no service for remote tabs, in which case nothing else is
 * offered either.
 */
function remoteTabsOf({ sync, settings, capabilities }: AppParts) {
  if (!sync.tabs) return null;
  return {
    service: sync.tabs,
    settings,
    // Looks up the opener at the time of the call, since it may be set or replaced after this
    // object is made. While there is none, the call does nothing.
    openUrl: async (url: string) => pageOpener.current?.(url, false),
    openSettings: (context: UiContext) => openSettingsPage(context, settings, capabilities),
  };
}
