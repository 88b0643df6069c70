/*
 * Keeps the wording of shared phrases in one place, so that a button or notice reads the same on
 * each screen. Each function takes the caller's localizations and picks from Simplified Chinese,
 * Traditional Chinese and English, in that order.
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";

/** Texts that several of the armor's screens show. */
export function armorTitle(texts: NimbrelPagesLocalizations): string {
  return texts.pick("指纹铠甲", "指紋鎧甲", "Fingerprint Armor");
}

export function backToAutoText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("换回自动", "換回自動", "Back to Auto");
}

/**
 * Gives the reason why controls are missing or without action. The identities tab also shows it as
 * a toast after a refused change.
 */
export function readOnlyText(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "设置文件来自更新的版本，这里只能查看，不能修改。",
    "設定檔案來自更新的版本，這裡只能檢視，不能修改。",
    "The settings file comes from a newer version, so it is read-only here.",
  );
}

/**
 * The count goes in as it is, without grouping: 3 becomes "3x" in English.
 */
export function timesText(texts: NimbrelPagesLocalizations, count: number): string {
  return texts.pick(`${count} 次`, `${count} 次`, `${count}x`);
}

export function restoreProtectionText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("恢复防护", "恢復防護", "Restore protection");
}

export function allowSiteText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("本站放行", "本站放行", "Allow this site");
}

export function unprotectedText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("未防护", "未防護", "Unprotected");
}

export function todayText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("今天", "今天", "Today");
}

export function noReadsYetText(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "还没有网站读取指纹。有网站读取时，会在这里实时列出。",
    "還沒有網站讀取指紋。有網站讀取時，會在這裡實時列出。",
    "No site has read a fingerprint yet. They will be listed here as it happens.",
  );
}
