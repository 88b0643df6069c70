/*
 * Runs a set of demos as a page of its own. The start prepares the device and the brand, and then
 * renders; the theme, the language and the demo come from the page's address. Without a known demo
 * name a list of contents is shown, whose rows push the same build functions that the address
 * would open directly.
 */
import { type ReactNode, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { appLocale } from "../../base/localizations.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import { parseBrandPack } from "../../brand/brand-pack-reader.ts";
import { darkThemeFor, lightThemeFor } from "../../theme/app-theme.ts";
import { ThemeProvider } from "../../theme/theme-provider.tsx";
import { deviceFacts, type TargetPlatform, updateDeviceFacts } from "../../toolkit/device-facts.ts";
import { NavigatorView } from "../../toolkit/navigator.tsx";
import { installPageDevice } from "../../toolkit/page-device.tsx";
import { Provide, useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { NInfoRow } from "../content/rows/info-row.tsx";
import { NListGroup } from "../content/rows/list-group.tsx";
import "./gallery.css";

export type Demos = Readonly<Record<string, () => ReactNode>>;

/**
 * Read once when the module loads, and used by both the start and the rendering.
 */
const query = new URLSearchParams(location.search);

/** Shows components without the app. The page's address chooses which ones, and how. */
export async function startGallery(title: string, demos: Demos): Promise<void> {
  installPageDevice();
  const platform = query.get("platform");
  // Comes after the installation, so the platform named in the address has the last word.
  if (platform) updateDeviceFacts({ platform: platform as TargetPlatform });
  // Resolved against this module, not against the page, so the page that starts the gallery may
  // lie in any folder.
  const brand = await fetch(new URL("../../../assets/brand/brand.json", import.meta.url));
  // Must be done before the first render, so that components which draw on the brand find it
  // installed.
  BrandPack.install(parseBrandPack(await brand.text()));
  createRoot(document.getElementById("root")!).render(
    <StrictMode>
      <Gallery title={title} demos={demos} />
    </StrictMode>,
  );
}

function Gallery({ title, demos }: { title: string; demos: Demos }) {
  const { brightness } = useValue(deviceFacts);
  const skin = query.get("skin") ?? "nebula";
  // The mere presence of "dark" is enough, so "dark=false" is dark as well. Without it the
  // device's brightness decides.
  const dark = query.has("dark") || brightness === "dark";
  // Undefined for a name that isn't in the map, which leads to the contents below.
  const chosen = demos[query.get("demo") ?? ""];
  return (
    <ThemeProvider theme={dark ? darkThemeFor(undefined, skin) : lightThemeFor(undefined, skin)}>
      <Provide of={appLocale} value={new Intl.Locale(query.get("locale") ?? "en")}>
        <NavigatorView home={chosen ? chosen() : <Contents title={title} demos={demos} />} />
      </Provide>
    </ThemeProvider>
  );
}

function Contents({ title, demos }: { title: string; demos: Demos }) {
  const { navigator } = useUiContext();
  return (
    <main className="page">
      <h1>{title}</h1>
      <NListGroup>
        {Object.entries(demos).map(([name, build]) => (
          <NInfoRow key={name} title={name} chevron onTap={() => void navigator.push({ name, build })} />
        ))}
      </NListGroup>
    </main>
  );
}
