import type { Brightness } from "../toolkit/device-facts.ts";

const KEY = "brightness";

/** Colours the page like its last run, until the settings are there: a dark app must not begin with a flash. */
export function showRememberedBrightness(): void {
  document.documentElement.style.colorScheme = localStorage.getItem(KEY) ?? "";
}

/** Null for an app that is as bright as its device. */
export function rememberBrightness(chosen: Brightness | null): void {
  if (chosen) localStorage.setItem(KEY, chosen);
  else localStorage.removeItem(KEY);
}
