/** The languages of the app's texts. */
export type UiLanguage = "zh-Hans" | "zh-Hant" | "en";

/** Which of the app's languages a language tag stands for; null for all others. */
export function normalizeLanguageTag(tag: string | null): UiLanguage | null {
  const text = (tag ?? "").trim().replaceAll("_", "-").toLowerCase();
  if (/^zh-(hant(-.*)?|tw|hk|mo)$/.test(text)) return "zh-Hant";
  if (/^zh(-|$)/.test(text)) return "zh-Hans";
  if (/^en(-|$)/.test(text)) return "en";
  return null;
}

/** Whether a language tag means Chinese of any script. */
export function isChineseLanguage(tag: string): boolean {
  return /^zh([-_]|$)/i.test(tag);
}
