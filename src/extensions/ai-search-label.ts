/** The name of an extension's page: of the AI search, or the page's id. `texts` are those of the screen. */
export function aiSearchLabel(texts: { readonly isChinese: boolean }, pageId: string): string {
  if (pageId !== "ai-search") return pageId;
  return texts.isChinese ? "AI 搜片" : "AI Search";
}
