import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import type { IdentityValues } from "./armor-identity.ts";
import { profileForPlatform } from "./platform-profiles.ts";

/** Whether the traits of an identity fit together, as they would on a real device. */
export const consistencyChecks = ["ua", "tz", "screen", "webgl", "hw"] as const;
export type ConsistencyCheck = (typeof consistencyChecks)[number];

const commonMemorySizes = [2, 3, 4, 6, 8, 12, 16, 24, 32, 64];

const timeZonesByCountry: Readonly<Record<string, readonly string[]>> = {
  CN: ["Asia/Shanghai", "Asia/Urumqi"],
  TW: ["Asia/Taipei"],
  HK: ["Asia/Hong_Kong"],
  JP: ["Asia/Tokyo"],
  KR: ["Asia/Seoul"],
  GB: ["Europe/London"],
  DE: ["Europe/Berlin"],
  FR: ["Europe/Paris"],
  US: [
    "America/New_York",
    "America/Chicago",
    "America/Denver",
    "America/Los_Angeles",
    "America/Phoenix",
    "America/Anchorage",
    "Pacific/Honolulu",
  ],
};

/** The checks that fail; none for the real device. */
export function consistencyFindings(values: IdentityValues | null): readonly ConsistencyCheck[] {
  if (!values) return [];
  const pool = profileForPlatform(values.uaPlatform)?.pool;
  const { w, h, dpr } = values.screen;
  const passes: Readonly<Record<ConsistencyCheck, boolean | undefined>> = {
    ua: pool?.osVersions.includes(values.osVersion) && pool.fontSet === values.fontSet,
    tz: timeZoneMatchesLanguage(values.timezone, values.languages),
    screen: pool?.screens.some((screen) => screen.w === w && screen.h === h && screen.dpr === dpr),
    webgl: pool?.gpus.some((gpu) => gpu.vendor === values.webglVendor && gpu.renderer === values.webglRenderer),
    hw: values.cores >= 2 && values.cores <= 32 && commonMemorySizes.includes(values.memoryGb),
  };
  return consistencyChecks.filter((check) => !passes[check]);
}

/** A language without a country, or with one that isn't listed, fits everywhere. */
export function timeZoneMatchesLanguage(timeZone: string | null, languages: readonly string[] | null): boolean {
  const country = languages?.[0]?.split(/[-_]/)[1]?.toUpperCase();
  if (timeZone === null || country === undefined || !Object.hasOwn(timeZonesByCountry, country)) return true;
  return timeZonesByCountry[country]!.includes(timeZone);
}

export function consistencyCheckLabel(texts: NimbrelPagesLocalizations, check: ConsistencyCheck): string {
  const labels: Readonly<Record<ConsistencyCheck, string>> = {
    ua: texts.pick(
      "浏览器标识、平台、字体集互相匹配",
      "瀏覽器標識、平臺、字型集互相匹配",
      "Browser identity, platform and font set match",
    ),
    tz: texts.pick("时区与语言、系统地区一致", "時區與語言、系統地區一致", "Time zone matches language and region"),
    screen: texts.pick(
      "屏幕尺寸和像素比是真实存在的组合",
      "螢幕尺寸和畫素比是真實存在的組合",
      "Screen size and pixel ratio are a real combination",
    ),
    webgl: texts.pick(
      "显卡渲染器与系统、浏览器标识对得上",
      "顯示卡渲染器與系統、瀏覽器標識對得上",
      "GPU renderer matches the system and browser identity",
    ),
    hw: texts.pick(
      "CPU 核数和内存在常见范围",
      "CPU 核數和記憶體在常見範圍",
      "CPU cores and memory are in a common range",
    ),
  };
  return labels[check];
}
