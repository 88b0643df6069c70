/*
 * Starts the activity page and connects it to the app, when there is one. Whether
 * `window.hostActivity` exists decides everything. With it, a `BridgeClient` is made and shared by
 * `followLook` and the `ActivityCenter`, and the page stays blank until the first look is known.
 * Without it, the look is taken from the device at once, and the centre stays null, for which the
 * page shows its notice instead of a section. `look` is the one piece of state between this setup
 * and the component: `followLook` writes it, and the component draws itself again from it.
 */
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { normalizeLanguageTag } from "../../base/language-tags.ts";
import { appLocale, localeForLanguageTag } from "../../base/localizations.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import { parseBrandPack } from "../../brand/brand-pack-reader.ts";
import { darkThemeFor, lightThemeFor } from "../../theme/app-theme.ts";
import { NAppearance } from "../../theme/appearance.ts";
import { ThemeProvider } from "../../theme/theme-provider.tsx";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock } from "../../toolkit/clock.ts";
import { deviceFacts, updateDeviceFacts } from "../../toolkit/device-facts.ts";
import { NavigatorView } from "../../toolkit/navigator.tsx";
import { OverlayLayer, OverlayStack } from "../../toolkit/overlays.tsx";
import { installPageDevice } from "../../toolkit/page-device.tsx";
import { RouteStack } from "../../toolkit/route-stack.ts";
import { Provide, Surround } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { ActivityAddress } from "./activity-address.tsx";
import { ActivityCenter } from "./activity-center.ts";
import { BridgeClient } from "./bridge-client.ts";
import type { AppLook } from "./bridge-methods.ts";
import { onSeenAgain } from "./seen-again.tsx";
import { OrdinaryTabsOnly, ShownSection } from "./shown-section.tsx";
import "./activity-pages.css";

declare global {
  interface Window {
    /** Only in ordinary tabs. */
    readonly hostActivity?: { call(request: object): void };
    /**
     * The way back from the app: `call` returns nothing, so answers come as text through this
     * function.
     */
    __hostActivityReply?: (text: string) => void;
  }
}

/**
 * The activity centre, a page of its own in a tab of the app. It looks like the app, and all that it knows and does
 * goes through the app's bridge.
 */
function ActivityPage({ look, center }: { look: ValueNotifier<AppLook | null>; center: ActivityCenter | null }) {
  const shown = useValue(look);
  // Made once per mount, so that a new look redraws the page without losing open routes or
  // overlays.
  const [stack] = useState(() => new RouteStack());
  const [overlays] = useState(() => new OverlayStack());
  const [address] = useState(() => new ActivityAddress(stack));
  // Stands below the hooks, since React needs the same hooks in each render, with or without a
  // look.
  if (!shown) return null;
  const themeFor = shown.theme === "dark" ? darkThemeFor : lightThemeFor;
  return (
    <ThemeProvider theme={themeFor(NAppearance.ofBrand(BrandPack.current), shown.skin)}>
      <Provide of={appLocale} value={localeForLanguageTag(normalizeLanguageTag(shown.locale) ?? "en")}>
        {/* Surrounded, the navigator leaves the browser's history alone: here it belongs to the tab. */}
        <Surround navigator={stack} rootNavigator={stack} overlays={overlays}>
          <NavigatorView
            stack={stack}
            home={center ? <ShownSection center={center} address={address} /> : <OrdinaryTabsOnly />}
          />
          <OverlayLayer stack={overlays} />
        </Surround>
      </Provide>
    </ThemeProvider>
  );
}

/** The look of a page that can't ask the app for its look. */
function lookOfDevice(): AppLook {
  const { brightness, locales, reducedMotion } = deviceFacts.value;
  return {
    theme: brightness,
    reducedMotion,
    brandName: "",
    locale: locales[0]!,
    skin: "nebula",
    deviceTier: "standard",
  };
}

/** Keeps up with the app's look. */
function followLook(look: ValueNotifier<AppLook | null>, client: BridgeClient): void {
  const read = async () => {
    // A failed call keeps the last known look, and only a page that has none yet falls back to the
    // device's. Either way the value isn't null afterwards, which the next line relies on.
    look.value = await client.call("env").catch(() => look.value ?? lookOfDevice());
    document.documentElement.lang = look.value.locale;
  };
  // The app's setting for motion replaces the device's own. It is applied again after each change
  // of the device facts, which may have brought the device's setting back.
  const obeyMotion = () => look.value && updateDeviceFacts({ reducedMotion: look.value.reducedMotion });
  look.subscribe(obeyMotion);
  // `obeyMotion` writes to the device facts too, so the listener compares brightness before it
  // asks the app: a change of motion alone causes no call.
  let { brightness } = deviceFacts.value;
  deviceFacts.subscribe(() => {
    obeyMotion();
    if (deviceFacts.value.brightness === brightness) return;
    brightness = deviceFacts.value.brightness;
    void read();
  });
  onSeenAgain(() => void read());
  void read();
}

installPageDevice();
// Has to happen before the first render, which takes the theme from `BrandPack.current`.
BrandPack.install(parseBrandPack(import.meta.env.NIMBREL_BRAND));
const { hostActivity } = window;
const look = new ValueNotifier(hostActivity ? null : lookOfDevice());
let center: ActivityCenter | null = null;
if (hostActivity) {
  // Wrapped in a function, so that `call` keeps `hostActivity` as its `this`.
  const client = new BridgeClient((request) => hostActivity.call(request), systemClock);
  // Set before `followLook`, which sends the first call right away: its answer needs somewhere to
  // arrive.
  window.__hostActivityReply = (text) => client.receive(text);
  followLook(look, client);
  center = new ActivityCenter(client, localStorage, systemClock);
}
createRoot(document.getElementById("root")!).render(<ActivityPage look={look} center={center} />);
