import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { ArmorChange } from "../armor-changes.ts";
import { armorDayKey } from "../armor-days.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import type { FpItem } from "../armor-vocabulary.ts";

/** What sites read of an item while it is handled. Nothing stands in for the fonts: sites always see the real ones. */
export function identityItemValue(
  texts: NimbrelPagesLocalizations,
  { kind, seed, values }: ArmorIdentity,
  item: FpItem,
  engineMajorVersion: number,
): string {
  if (!values || item === "fonts") return realValueText(texts);
  const followsSystem = texts.pick("跟随系统", "跟隨系統", "Follow system");
  switch (item) {
    case "ua":
      return `Chrome ${engineMajorVersion} · ${values.uaPlatform} ${values.osVersion}`;
    case "hints":
      return texts.pick("与浏览器标识一致", "與瀏覽器標識一致", "Same as browser identity");
    case "screen": {
      const { w, h, dpr } = values.screen;
      return `${w}×${h} · ${texts.pick(`${dpr} 倍`, `${dpr} 倍`, `${dpr}x`)}`;
    }
    case "tz":
      return values.timezone ?? followsSystem;
    case "lang":
      return values.languages?.join(", ") ?? followsSystem;
    case "canvas":
    case "audio":
      if (kind === "fixed" && seed !== null) {
        return texts.pick(`固定种子 #${seed}`, `固定種子 #${seed}`, `Fixed seed #${seed}`);
      }
      break;
    case "hw": {
      const { cores, memoryGb } = values;
      return `${texts.pick(`${cores} 核`, `${cores} 核`, `${cores} cores`)} · ${memoryGb} GB`;
    }
    case "rtc":
      return texts.pick("不暴露局域网地址", "不暴露區域網地址", "Local network address hidden");
  }
  return texts.pick("按网站加噪", "按網站加噪", "Noised per site");
}

export function realValueText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("真实值", "真實值", "Real value");
}

export function changeText(texts: NimbrelPagesLocalizations, { kind, a, b }: ArmorChange): string {
  if (kind === "renamed") return `${texts.pick("改名", "改名", "Renamed")} · ${a} → ${b}`;
  if (kind === "created") return texts.pick("创建", "建立", "Created");
  return `${texts.pick("重铸 · 种子", "重鑄 · 種子", "Reforged · seed")} #${a} → #${b}`;
}

/** The time of today, the day of everything else. */
export function changeTimeText(texts: NimbrelPagesLocalizations, at: number, now: number): string {
  const date = new Date(at);
  if (armorDayKey(at) !== armorDayKey(now)) return `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
  const time = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  return texts.pick(`今天 ${time}`, `今天 ${time}`, `Today ${time}`);
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
