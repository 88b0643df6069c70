/*
 * Puts into words what sites read under an identity and what has happened to it. identityItemValue
 * answers for one item, takes the time zone and languages from placeOf, and falls back to the real
 * value where the identity has nothing to tell. The log texts are made from a single change and a
 * time handed in by the caller, so rows of one list can share the same "now".
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { commonRegionFor } from "../../platform/engine/regions.ts";
import { toldMemory } from "../../platform/engine/told-memory.ts";
import { toldScreen } from "../../platform/engine/told-screen.injected.ts";
import type { ArmorChange } from "../armor-changes.ts";
import type { ArmorController } from "../armor-controller.ts";
import { armorDayKey } from "../armor-days.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import type { FpItem } from "../armor-vocabulary.ts";
import type { Person } from "../identity-generator.ts";

/** Where an identity seems to be. The automatic one is where most people are who speak the person's language. */
export function placeOf(
  { kind, values }: ArmorIdentity,
  { languages }: Person,
): { readonly timeZone: string | null; readonly languages: readonly string[] | null } {
  // Missing values and a missing field both end up as null, which identityItemValue shows as
  // "Follow system".
  if (kind !== "auto") return { timeZone: values?.timezone ?? null, languages: values?.languages ?? null };
  const region = commonRegionFor(languages);
  return { timeZone: region.tz, languages: region.languages };
}

/** What sites read of an item while it is handled. Nothing stands in for the fonts: sites always see the real ones. */
export function identityItemValue(
  texts: NimbrelPagesLocalizations,
  identity: ArmorIdentity,
  item: FpItem,
  { engineMajorVersion, person, view }: Pick<ArmorController, "engineMajorVersion" | "person" | "view">,
): string {
  const { kind, seed, values } = identity;
  // Leaves early for an identity without values, so the cases below can read them without checking
  // again.
  if (!values || item === "fonts") return realValueText(texts);
  const followsSystem = texts.pick("跟随系统", "跟隨系統", "Follow system");
  const place = placeOf(identity, person);
  switch (item) {
    case "ua":
      return `Chrome ${engineMajorVersion} · ${values.uaPlatform} ${values.osVersion}`;
    case "hints":
      return texts.pick("与浏览器标识一致", "與瀏覽器標識一致", "Same as browser identity");
    case "screen": {
      const { w: width, h: height, dpr } = values.screen;
      // The size shown is the one toldScreen makes of the view and the identity's screen, not the
      // stored size. If it gives none, the row says the real value. The pixel ratio is shown as
      // stored.
      const told = toldScreen(view, { width, height });
      if (!told) return realValueText(texts);
      return `${told.width}×${told.height} · ${texts.pick(`${dpr} 倍`, `${dpr} 倍`, `${dpr}x`)}`;
    }
    case "tz":
      return place.timeZone ?? followsSystem;
    case "lang":
      // A list such as de-DE and en becomes "de-DE, en". Only null falls through to "Follow
      // system".
      return place.languages?.join(", ") ?? followsSystem;
    case "canvas":
    case "audio":
      // A fixed identity names its seed, and 0 counts as one. Others break out to the text about
      // noise per site at the end.
      if (kind === "fixed" && seed !== null) {
        return texts.pick(`固定种子 #${seed}`, `固定種子 #${seed}`, `Fixed seed #${seed}`);
      }
      break;
    case "hw": {
      const { cores, memoryGb } = values;
      // Memory goes through toldMemory first, so the row gives the told figure, which need not be
      // the stored one.
      return `${texts.pick(`${cores} 核`, `${cores} 核`, `${cores} cores`)} · ${toldMemory(memoryGb)} GB`;
    }
    case "rtc":
      if (kind === "auto") {
        return texts.pick(
          "网站获准使用摄像头或麦克风之前，不暴露局域网地址",
          "網站獲准使用攝像頭或麥克風之前，不暴露區域網地址",
          "Local network address hidden until a site may use camera or microphone",
        );
      }
      return texts.pick("不暴露局域网地址", "不暴露區域網地址", "Local network address hidden");
  }
  // Reached from canvas and audio, and by any item without a case above. A new item that isn't
  // noised needs its own case, or it will be described wrongly.
  return texts.pick("按网站加噪", "按網站加噪", "Noised per site");
}

export function realValueText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("真实值", "真實值", "Real value");
}

export function changeText(texts: NimbrelPagesLocalizations, { kind, a, b }: ArmorChange): string {
  if (kind === "renamed") return `${texts.pick("改名", "改名", "Renamed")} · ${a} → ${b}`;
  if (kind === "created") return texts.pick("创建", "建立", "Created");
  // Every kind but the two above lands here, with a and b read as the old and the new seed. For a
  // renaming they are the old and the new name.
  return `${texts.pick("重铸 · 种子", "重鑄 · 種子", "Reforged · seed")} #${a} → #${b}`;
}

/** The time of today, the day of everything else. */
export function changeTimeText(texts: NimbrelPagesLocalizations, at: number, now: number): string {
  const date = new Date(at);
  // Months count from zero, hence the added one: 5 March gives "03-05". The year is left out. Day
  // and time are those of the device's time zone.
  if (armorDayKey(at) !== armorDayKey(now)) return `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
  const time = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  return texts.pick(`今天 ${time}`, `今天 ${time}`, `Today ${time}`);
}

/**
 * 7 becomes "07"; longer numbers such as 123 stay whole.
 */
export function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
