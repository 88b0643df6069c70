/*
 * Maps a site's status and the state of the kernel to the icon, label, count and warning of a
 * badge. It keeps no state and reads nothing but its arguments. A check for the missing kernel
 * stands before the switch, which then gives each kind its look.
 */
import { counted } from "../../base/counted.ts";
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import type { ArmorSiteStatus } from "../site-status.ts";

export interface ArmorBadgeLook {
  readonly icon: Glyph;
  readonly label: string;
  /** How many traits the site has read today; null where that says nothing. */
  readonly count: number | null;
  /** Every site sees the real device. */
  readonly warns: boolean;
}

/** The first case that holds decides: standing by comes before everything that a protected page could say. */
export function badgeLookOf(
  texts: NimbrelPagesLocalizations,
  { kind, counts }: ArmorSiteStatus,
  isConnected: boolean,
): ArmorBadgeLook {
  // Starts from no count and no warning; more is spread last and so overrides these. Only "real"
  // sets warns, and only a protected site with reads sets count.
  const look = (icon: Glyph, label: string, more: Partial<ArmorBadgeLook> = {}) => {
    return { icon, label, count: null, warns: false, ...more };
  };
  if (kind === "protected" && !isConnected) {
    return look(
      glyphs.shieldEllipsis,
      texts.pick(
        "指纹铠甲：内核接入后生效",
        "指紋鎧甲：核心接入後生效",
        "Fingerprint armor: active once the kernel connects",
      ),
    );
  }
  // There is no default on purpose of the type check: under strict checking a new kind without a
  // case leaves a path without a return, which the compiler reports.
  switch (kind) {
    case "noAddress":
      return look(
        glyphs.shield,
        texts.pick(
          "此页面没有网站地址，不涉及指纹读取",
          "此頁面沒有網站地址，不涉及指紋讀取",
          "This page has no site address, so no fingerprint reads are involved",
        ),
      );
    case "real": {
      const label = texts.pick("正在用真实设备身份", "正在用真實裝置身份", "Using the real-device identity");
      return look(glyphs.shieldAlert, label, { warns: true });
    }
    case "internal":
      return look(
        glyphs.shield,
        texts.pick("内置页不读取指纹", "內建頁不讀取指紋", "Built-in pages don't read fingerprints"),
      );
    // The badge does not tell these two apart; the label speaks only of this site.
    case "off":
    case "allowed":
      return look(glyphs.shieldOff, texts.pick("本站未防护", "本站未防護", "This site is unprotected"));
    case "protected":
      // Without reads the count stays null rather than 0. The size is the number of different
      // items, not of reads: one item read 40 times gives 1.
      if (counts.size === 0) {
        return look(
          glyphs.shield,
          texts.pick("本站受指纹铠甲保护", "本站受指紋鎧甲保護", "This site is protected by the fingerprint armor"),
        );
      }
      return look(
        glyphs.shield,
        texts.pick(
          `本站读取了 ${counts.size} 项`,
          `本站讀取了 ${counts.size} 項`,
          `This site read ${counted(counts.size, "item")}`,
        ),
        { count: counts.size },
      );
  }
}
