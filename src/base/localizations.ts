import { contextKey, type UiContext } from "../toolkit/ui-context.ts";
import { counted } from "./counted.ts";
import type { UiLanguage } from "./language-tags.ts";

/** The locale that the app runs in: given once at the root, read by every screen. */
export const appLocale = contextKey<Intl.Locale>("the app's locale");

/**
 * The texts of one area of the app in one language.
 *
 * Screens hold most of their texts themselves and let the object in scope choose between them.
 */
abstract class Localizations<Name extends string> {
  readonly localeName: Name;

  constructor(localeName: Name) {
    this.localeName = localeName;
  }

  get isChinese(): boolean {
    return this.localeName !== "en";
  }
}

/** Areas without traditional Chinese show their simplified texts for it. */
class TwoLanguages extends Localizations<"en" | "zh"> {
  pick<T>(chinese: T, english: T): T {
    return this.isChinese ? chinese : english;
  }
}

class ThreeLanguages extends Localizations<"en" | "zh" | "zh_Hant"> {
  pick<T>(simplified: T, traditional: T, english: T): T {
    return { zh: simplified, zh_Hant: traditional, en: english }[this.localeName];
  }
}

/** Chooses the texts for a locale. */
class LocalizationsDelegate<T> {
  readonly #name: string;
  readonly #variants: { readonly en: T; readonly zh: T; readonly zh_Hant?: T };

  constructor(name: string, variants: { en: T; zh: T; zh_Hant?: T }) {
    this.#name = name;
    this.#variants = variants;
  }

  isSupported(locale: Intl.Locale): boolean {
    return locale.language === "en" || locale.language === "zh";
  }

  /** The same object every time, so that screens may compare it. */
  load(locale: Intl.Locale): T {
    const { en, zh, zh_Hant } = this.#variants;
    if (locale.language === "zh") return locale.script === "Hant" && zh_Hant !== undefined ? zh_Hant : zh;
    if (locale.language === "en") return en;
    throw new RangeError(
      `${this.#name}.delegate failed to load unsupported locale "${locale}". ` +
        "Please report this as a problem of the localisation generator.",
    );
  }
}

/** Texts of the whole app: first run, the browser's own controls. */
export class AppLocalizations extends TwoLanguages {
  static readonly delegate = new LocalizationsDelegate("AppLocalizations", {
    en: new AppLocalizations("en"),
    zh: new AppLocalizations("zh"),
  });
}

export function appLocalizationsOf(context: UiContext): AppLocalizations {
  return AppLocalizations.delegate.load(context.read(appLocale));
}

/** Texts of the browser page and of most screens: settings, downloads, account, home. */
export class NimbrelPagesLocalizations extends ThreeLanguages {
  static readonly delegate = new LocalizationsDelegate("NimbrelPagesLocalizations", {
    en: new NimbrelPagesLocalizations("en"),
    zh: new NimbrelPagesLocalizations("zh"),
    zh_Hant: new NimbrelPagesLocalizations("zh_Hant"),
  });

  resendIn(seconds: number): string {
    return this.pick(`${seconds} 秒后重发`, `${seconds} 秒後重發`, `Resend in ${seconds}s`);
  }

  /** Names a button that can't be pressed yet. */
  availableIn(seconds: number): string {
    return this.pick(`${seconds} 秒后可用`, `${seconds} 秒後可用`, `Available in ${seconds}s`);
  }

  deleteDownloadsConfirm(count: number, size: string): string {
    return this.pick(
      `${count} 个文件, 共 ${size}, 会从设备上删掉, 下载记录也一并移除, 无法恢复。`,
      `${count} 個檔案, 共 ${size}, 會從裝置上刪掉, 下載記錄也一併移除, 無法恢復。`,
      `${count} files (${size} total) will be deleted along with their records. This can't be undone.`,
    );
  }

  deleteDownloadConfirm(name: string, size: string): string {
    return this.pick(
      `「${name}」(${size})会从设备上删掉, 下载记录也一并移除, 无法恢复。`,
      `「${name}」(${size})會從裝置上刪掉, 下載記錄也一併移除, 無法恢復。`,
      `"${name}" (${size}) will be deleted from this device along with its record. This can't be undone.`,
    );
  }
}

export function pagesLocalizationsOf(context: UiContext): NimbrelPagesLocalizations {
  return NimbrelPagesLocalizations.delegate.load(context.read(appLocale));
}

export class NimbrelPlayerLocalizations extends ThreeLanguages {
  static readonly delegate = new LocalizationsDelegate("NimbrelPlayerLocalizations", {
    en: new NimbrelPlayerLocalizations("en"),
    zh: new NimbrelPlayerLocalizations("zh"),
    zh_Hant: new NimbrelPlayerLocalizations("zh_Hant"),
  });
}

export function playerLocalizationsOf(context: UiContext): NimbrelPlayerLocalizations {
  return NimbrelPlayerLocalizations.delegate.load(context.read(appLocale));
}

export class NimbrelDriveLocalizations extends TwoLanguages {
  static readonly delegate = new LocalizationsDelegate("NimbrelDriveLocalizations", {
    en: new NimbrelDriveLocalizations("en"),
    zh: new NimbrelDriveLocalizations("zh"),
  });

  itemsNotDeleted(count: number, detail: string): string {
    return this.pick(
      `${count} 项没删掉：${detail}`,
      `${counted(count, "item")} ${count === 1 ? "was" : "were"} not deleted: ${detail}`,
    );
  }

  itemsNotMoved(count: number, detail: string): string {
    return this.pick(
      `${count} 项没移动：${detail}`,
      `${counted(count, "item")} ${count === 1 ? "was" : "were"} not moved: ${detail}`,
    );
  }
}

export function driveLocalizationsOf(context: UiContext): NimbrelDriveLocalizations {
  return NimbrelDriveLocalizations.delegate.load(context.read(appLocale));
}

export class NimbrelSnifferLocalizations extends TwoLanguages {
  static readonly delegate = new LocalizationsDelegate("NimbrelSnifferLocalizations", {
    en: new NimbrelSnifferLocalizations("en"),
    zh: new NimbrelSnifferLocalizations("zh"),
  });
}

export function snifferLocalizationsOf(context: UiContext): NimbrelSnifferLocalizations {
  return NimbrelSnifferLocalizations.delegate.load(context.read(appLocale));
}

/** The locale that a chosen language stands for. */
export function localeForLanguageTag(language: UiLanguage): Intl.Locale {
  return new Intl.Locale(language === "zh-Hant" ? "zh-Hant-TW" : language);
}

/** How the app's servers name the language of their texts. */
export function apiLanguageCode(language: string): "zh-CN" | "en" {
  return language === "zh" ? "zh-CN" : "en";
}
