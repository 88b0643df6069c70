import type { UiLanguage } from "../base/language-tags.ts";

/** The name of an extension's page: of the AI search, or the page's id. */
export function aiSearchLabel(language: UiLanguage, pageId: string): string {
  if (pageId !== "ai-search") return pageId;
  return language === "en" ? "AI Search" : "AI 搜片";
}
