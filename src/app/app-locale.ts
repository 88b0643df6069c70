/**
 * The language in which the app runs: the one chosen for it, else the first of the device's languages that it
 * speaks. All Chinese of a device counts as simplified; traditional texts are for those who choose them.
 */
export function resolveLocale(chosen: Intl.Locale | null, deviceLocales: readonly string[]): Intl.Locale {
  if (chosen) return chosen;
  for (const tag of deviceLocales) {
    const [language] = tag.toLowerCase().split(/[-_]/);
    if (language === "en") return english;
    if (language === "zh") return simplifiedChinese;
  }
  return english;
}

const english = new Intl.Locale("en");
const simplifiedChinese = new Intl.Locale("zh-Hans-CN");
