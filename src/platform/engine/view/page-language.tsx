import { type ViewTexts, viewTextsFor } from "./view-texts.ts";

/** The language that the app's page says it is in. */
export function pageLanguage(): string {
  return document.documentElement.lang || navigator.language;
}

export function pageTexts(): ViewTexts {
  return viewTextsFor(pageLanguage());
}
