import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";

/** What every ad is marked with, and what its buttons say. */
export function adTexts(texts: NimbrelPagesLocalizations) {
  return {
    badge: texts.pick("广告", "廣告", "Ad"),
    close: texts.pick("关闭广告", "關閉廣告", "Close ad"),
    more: texts.pick("了解更多", "瞭解更多", "Learn more"),
  };
}
