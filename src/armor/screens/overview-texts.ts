/*
 * Turns the identity in use, the protection level and a few plain values into sentences that tell
 * a person how they are protected. No state is kept, so the functions can be called in any order.
 * Wording goes through texts.pick, which takes Simplified Chinese, Traditional Chinese and English
 * in that order. Where several conditions may hold at once, the order of the early returns decides
 * which sentence wins. The note on an identity falls back to the general description of its kind
 * when the level changes nothing about it.
 */
import { counted } from "../../base/counted.ts";
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { minutesAheadIn } from "../../platform/engine/regions.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import { type ArmorLevel, type ArmorStance, armorStanceFor, type FpIdentityKind } from "../armor-vocabulary.ts";
import { twoDigits } from "./identity-texts.ts";

/** The state of the armor, which handles `count` items. The first case that holds decides. */
export function armorStateTexts(
  texts: NimbrelPagesLocalizations,
  identity: ArmorIdentity,
  level: ArmorLevel,
  isStandby: boolean,
  count: number,
): { readonly title: string; readonly subtitle: string } {
  // The stance folds identity and level into one value, and the real device outranks the level:
  // with the level "off" it still gives "real", so the person reads why the armor is off.
  const stance: ArmorStance = armorStanceFor(identity, level);
  if (stance === "real") {
    return {
      title: texts.pick("铠甲已卸下 · 真实设备", "鎧甲已卸下 · 真實裝置", "Armor off · real device"),
      subtitle: texts.pick(
        "排查用：网站能认出这台设备，用完记得换回",
        "排查用：網站能認出這臺裝置，用完記得換回",
        "For troubleshooting: sites can recognise this device. Switch back when done",
      ),
    };
  }
  // Real and off return before standby is looked at, since without protection there is nothing to
  // wait for. A fixed identity at "off" reads "Armor off" even when isStandby is true.
  if (stance === "off") {
    return {
      title: texts.pick("铠甲已卸下", "鎧甲已卸下", "Armor off"),
      subtitle: texts.pick(
        "防护已关闭，网站读到这台设备的真实特征",
        "防護已關閉，網站讀到這臺裝置的真實特徵",
        "Protection is off; sites read this device's real traits",
      ),
    };
  }
  // Has to stay above the cases below. They say that values are being handled, which doesn't hold
  // until the kernel is connected.
  if (isStandby) {
    return {
      title: texts.pick(
        "铠甲待命 · 内核接入后生效",
        "鎧甲待命 · 核心接入後生效",
        "Armor on standby · active once the kernel connects",
      ),
      subtitle: texts.pick(
        "设置已按你的选择存好；接入网页内核前，网站读到的仍是真实特征",
        "設定已按你的選擇存好；接入網頁核心前，網站讀到的仍是真實特徵",
        "Your choices are saved. Until the web kernel is connected, sites still see your real values",
      ),
    };
  }
  // Asks for the kind of the identity, not the stance, and does so before the strict case: a fixed
  // identity at "strict" is called by its name and never gets the sentence with the count.
  if (identity.kind === "fixed") {
    const { name } = identity;
    return {
      title: texts.pick(`穿着「${name}」这副铠甲`, `穿著「${name}」這副鎧甲`, `Wearing the “${name}” armor`),
      subtitle: texts.pick(
        "按身份里的值处理，登录状态和其他身份隔开",
        "按身份裡的值處理，登入狀態和其他身份隔開",
        "Handled with this identity's values; sign-ins stay separate from other identities",
      ),
    };
  }
  if (stance === "strict") {
    return {
      title: texts.pick("铠甲已全副合拢", "鎧甲已全副合攏", "Armor fully closed"),
      subtitle: texts.pick(
        `严格防护：${count} 处全部护住，少数网站的验证码可能要放行`,
        `嚴格防護：${count} 處全部護住，少數網站的驗證碼可能要放行`,
        `Strict: all ${count} items covered; a few sites' CAPTCHAs may need an allow`,
      ),
    };
  }
  // What remains is an identity that isn't fixed, at a stance other than real, off and strict. The
  // count goes unused here; only the strict subtitle quotes it.
  return {
    title: texts.pick("铠甲已穿上", "鎧甲已穿上", "Armor on"),
    subtitle: texts.pick(
      "标准防护：每个网站看到的你都不一样，时区和语言保持真实",
      "標準防護：每個網站看到的你都不一樣，時區和語言保持真實",
      "Standard: every site sees a different you; time zone and language stay real",
    ),
  };
}

/** What the level means for the identity in use, of which it handles `count` items. */
export function levelNoteOf(
  texts: NimbrelPagesLocalizations,
  kind: FpIdentityKind,
  level: ArmorLevel,
  count: number,
): { readonly lead: string; readonly text: string } {
  // At "off" a fixed identity falls through to the table below, because then "Everything allowed"
  // is what matters. The lead ends with its own punctuation, and in English with a space, so lead
  // and text can be joined directly.
  if (kind === "fixed" && level !== "off") {
    return {
      lead: texts.pick("当前是固定身份，", "當前是固定身份，", "Using a fixed identity. "),
      text: texts.pick(
        "按身份里写的值处理；等级只作用于「自动」身份。",
        "按身份裡寫的值處理；等級只作用於「自動」身份。",
        "It is handled with the identity's own values; the level only applies to “Auto”.",
      ),
    };
  }
  // The level isn't looked at, so the real device gets this note at "off", too.
  if (kind === "real") {
    return {
      lead: texts.pick(
        "真实设备身份下等级暂不生效，",
        "真實裝置身份下等級暫不生效，",
        "The level has no effect on the real device. ",
      ),
      text: texts.pick(
        "换回「自动」后按所选等级防护。",
        "換回「自動」後按所選等級防護。",
        "Switch back to “Auto” to be protected at the chosen level.",
      ),
    };
  }
  // The Record type demands a text for each level, so a new ArmorLevel doesn't compile until it
  // has one here. All three are built on a call, though one is returned.
  const notes: Readonly<Record<ArmorLevel, string>> = {
    off: texts.pick(
      "全部放行：网站能凭设备特征认出这台设备",
      "全部放行：網站能憑裝置特徵認出這臺裝置",
      "Everything allowed: sites can recognise this device by its traits",
    ),
    standard: texts.pick(
      `处理 ${count} 项，时区和语言保持真实，网站照常用`,
      `處理 ${count} 項，時區和語言保持真實，網站照常用`,
      `${counted(count, "item")} handled; time zone and language stay real; sites work as usual`,
    ),
    strict: texts.pick(
      `${count} 项全部处理；少数网站的验证码、视频可能出问题`,
      `${count} 項全部處理；少數網站的驗證碼、影片可能出問題`,
      `All ${count} items handled; a few sites' CAPTCHAs or video may break`,
    ),
  };
  return { lead: "", text: notes[level] };
}

/** How the times on sites differ when these are shown another time zone; null when they don't. */
export function timeZoneNoteOf(texts: NimbrelPagesLocalizations, timeZone: string | null): string | null {
  // No time zone counts as no difference and takes the same way out as a zone that is 0 minutes
  // ahead.
  const minutes = timeZone === null ? 0 : minutesAheadIn(timeZone);
  if (minutes === 0) return null;
  // The day may differ, too, but the time alone makes it clear.
  const shown = (10 * 60 + minutes + 24 * 60) % (24 * 60);
  // The day added before the remainder keeps zones behind from going negative, as % keeps the sign
  // in JavaScript. With 480 minutes ahead, 600 + 480 + 1440 = 2520 leaves 1080, or 18:00; with
  // -780, 1260 is left, or 21:00.
  const time = [Math.floor(shown / 60), shown % 60].map(twoDigits).join(":");
  return texts.pick(
    `网站看到的时区和你的不同：网页日历里，10:00 会显示成 ${time}。`,
    `網站看到的時區和你的不同：網頁日曆裡，10:00 會顯示成 ${time}。`,
    `Sites see another time zone than yours: in web calendars, 10:00 shows as ${time}.`,
  );
}

/** What the identity in use does at this level. */
export function identityNoteOf(texts: NimbrelPagesLocalizations, kind: FpIdentityKind, level: ArmorLevel): string {
  // The real device has no case of its own for "off": it changes nothing at any level, so its
  // general description still holds.
  if (level === "off" && kind === "auto") {
    return texts.pick("防护关闭时不起作用。", "防護關閉時不起作用。", "It does nothing while protection is off.");
  }
  // Must come before the general description, which promises a separate fingerprint as well. At
  // "off" only cookies and storage stay apart.
  if (level === "off" && kind === "fixed") {
    return texts.pick(
      "防护关闭时，只有 Cookie 和存储和其他身份分开，登录状态仍然互不串。",
      "防護關閉時，只有 Cookie 和儲存和其他身份分開，登入狀態仍然互不串。",
      "While protection is off, only cookies and storage are kept apart from other identities. Sign-ins still don't mix.",
    );
  }
  return identityKindDescription(texts, kind);
}

/**
 * Describes the kind regardless of the level. Callers who know the level get the fitting sentence
 * from identityNoteOf, which ends here when no special case applies.
 */
export function identityKindDescription(texts: NimbrelPagesLocalizations, kind: FpIdentityKind): string {
  const descriptions: Readonly<Record<FpIdentityKind, string>> = {
    auto: texts.pick(
      "每个网站看到的都不一样，每次会话轮换。没有绑定身份的标签都用它。",
      "每個網站看到的都不一樣，每次會話輪換。沒有繫結身份的標籤都用它。",
      "Every site sees something different, rotated each session. Tabs without a bound identity use it.",
    ),
    fixed: texts.pick(
      "固定一套：Cookie、存储、指纹和其他身份分开，登录状态互不串。",
      "固定一套：Cookie、儲存、指紋和其他身份分開，登入狀態互不串。",
      "One fixed set: cookies, storage and fingerprint are kept apart from other identities, so sign-ins don't mix.",
    ),
    real: texts.pick(
      "不改任何指纹。网站出问题、需要排查时临时用，用完记得换回。",
      "不改任何指紋。網站出問題、需要排查時臨時用，用完記得換回。",
      "Changes no fingerprint. Use it temporarily when a site breaks and you need to troubleshoot; switch back afterwards.",
    ),
  };
  return descriptions[kind];
}
