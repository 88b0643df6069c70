import type { Brightness } from "../toolkit/device-facts.ts";
import type { EngineHost } from "./engine-host.ts";

/** What the user has chosen for all pages. */
export interface PageSettings {
  readonly webDarkMode: "off" | "on" | "system";
  readonly loadImages: boolean;
  /** In percent. */
  readonly textZoom: number;
  readonly themeMode: "system" | "light" | "dark";
}

/** Whether web pages are darkened; `brightness` is the system's. */
export function isWebDarkOn({ webDarkMode }: Pick<PageSettings, "webDarkMode">, brightness: Brightness): boolean {
  return webDarkMode === "system" ? brightness === "dark" : webDarkMode === "on";
}

/**
 * Gives the engine the settings that apply to every page. It passes on only what has changed, so this may run
 * whenever a setting or the system's brightness might have.
 */
export function applyEngineSettings(host: EngineHost, settings: PageSettings, brightness: Brightness): void {
  const changes = [
    host.setForceDark(isWebDarkOn(settings, brightness)),
    host.setLoadImages(settings.loadImages),
    host.setTextZoom(settings.textZoom),
    host.setColorScheme(settings.themeMode === "system" ? null : settings.themeMode),
  ];
  // A tab may have closed or crashed in the meantime; the other tabs have their settings all the same.
  for (const change of changes) change.catch(() => {});
}
