/*
 * Builds the settings page and pushes it as a route. The opener passes in the settings store and
 * what the engine supports, and the groups that need them get them as props. The page itself
 * listens to the store, so a value set from a row comes back as a new render with the new label.
 * Settings with a few fixed values share one generic row, which finds the label of the current
 * value, opens a sheet and hands the pick to a setter of the store. Rows and whole groups are left
 * out where the engine, the store or the app services lack what they need.
 */
import { type ReactNode, useEffect, useState } from "react";
import { APP_VERSION } from "../base/app-version.ts";
import type { UiLanguage } from "../base/language-tags.ts";
import { appLocale, type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { nameForLocale } from "../brand/search-engine.ts";
import { appServices } from "../data/app-services.ts";
import { MeteredPromptRow } from "../downloads/download-settings-page.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import type { EngineFeatureSupport } from "../platform/engine/engine-messages.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import { openSearchEngineSettings } from "../search/search-engine-settings-page.tsx";
import type { SettingsStore, ThemeMode, WebDarkMode } from "../settings/settings-store.ts";
import { allowedSkinIds, resolveSkinId } from "../theme/skin-id.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import { clearableKindsText, showClearDataSheet } from "./clear-data-dialog.tsx";
import styles from "./settings-screen.module.css";

/** Opens the settings. */
export function openSettingsPage(
  context: UiContext,
  settings: SettingsStore,
  engineFeatures: EngineFeatureSupport,
): Promise<void> {
  return pushPage(context, {
    name: "settings",
    // The page keeps the store and feature object given at opening: later changes reach it through
    // the store's notifications, not through new props.
    build: () => (
      <TrackedPage pageName="settings">
        <SettingsRoutePage settings={settings} engineFeatures={engineFeatures} />
      </TrackedPage>
    ),
  });
}

interface SettingsProps {
  readonly settings: SettingsStore;
  readonly engineFeatures: EngineFeatureSupport;
}

function SettingsRoutePage({ settings, engineFeatures }: SettingsProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Called for its subscription alone. The groups below read plain properties of the store while
  // rendering, so without this line a chosen value would be saved while its row went on showing
  // the old label.
  useNotifier(settings);
  // Downloads and sync hold a single row each, so the condition stands around the whole group: a
  // check inside it would leave a title with nothing under it.
  return (
    <NPageScaffold title={texts.pick("设置", "設定", "Settings")}>
      <div className={styles.page}>
        <BrowsingGroup settings={settings} engineFeatures={engineFeatures} />
        {engineFeatures.wifiOnlyDownload && <DownloadsGroup settings={settings} />}
        {settings.tabSync && <SyncGroup settings={settings} />}
        <AppearanceGroup settings={settings} />
        <PrivacyGroup />
        <AboutGroup />
      </div>
    </NPageScaffold>
  );
}

function BrowsingGroup({ settings, engineFeatures }: SettingsProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Looked up on each render, so a newly chosen engine shows once the store notifies. There may be
  // none: the row then has no subtitle but still leads to the engine settings.
  const engine = settings.searchConfig.defaultEngine(BrandPack.current);
  // Dark pages and image blocking depend on separate engine features, so either row can be there
  // without the other. The image row has a negative title, but its value is `loadImages` itself:
  // true is labelled "Load images", and the pick goes to the setter without being inverted.
  return (
    <NListGroup title={texts.pick("浏览", "瀏覽", "Browsing")}>
      <NInfoRow
        icon={glyphs.search}
        title={texts.pick("搜索引擎", "搜尋引擎", "Search engine")}
        subtitle={engine && nameForLocale(engine, context.read(appLocale).toString())}
        chevron
        onTap={() => openSearchEngineSettings(context, settings)}
      />
      <DefaultBrowserRow />
      {engineFeatures.forceDark && (
        <ChoiceRow<WebDarkMode>
          icon={glyphs.moon}
          title={texts.pick("网页夜间", "網頁夜間", "Dark web pages")}
          value={settings.webDarkMode}
          options={[
            ["off", texts.pick("关", "關", "Off")],
            ["on", texts.pick("开", "開", "On")],
            ["system", followSystem(texts)],
          ]}
          onChosen={(mode) => settings.setWebDarkMode(mode)}
        />
      )}
      {engineFeatures.blockImages && (
        <ChoiceRow
          icon={glyphs.imageOff}
          title={texts.pick("无图模式", "無圖模式", "No images")}
          value={settings.loadImages}
          options={[
            [true, texts.pick("加载图片", "載入圖片", "Load images")],
            [false, texts.pick("不加载图片", "不載入圖片", "Don't load images")],
          ]}
          onChosen={(on) => settings.setLoadImages(on)}
        />
      )}
    </NListGroup>
  );
}

function DefaultBrowserRow() {
  const texts = pagesLocalizationsOf(useUiContext());
  const isDefault = useIsDefaultBrowser();
  // Null covers both "not answered yet" and "no answer to be had", so the row appears only after a
  // definite yes or no. With a yes it stays as information and can't be tapped.
  if (isDefault === null) return null;
  return (
    <NInfoRow
      icon={glyphs.globe}
      title={texts.pick("设为默认浏览器", "設為預設瀏覽器", "Set as default browser")}
      subtitle={
        isDefault
          ? texts.pick("已是默认浏览器", "已是預設瀏覽器", "This is your default browser")
          : texts.pick(
              "别的应用里点网址, 直接在这里打开",
              "別的應用裡點網址, 直接在這裡開啟",
              "Open links from other apps here",
            )
      }
      onTap={isDefault ? null : () => appServices()?.requestDefaultBrowser()}
    />
  );
}

/** Null until it is known, and where the device has no such role. */
function useIsDefaultBrowser(): boolean | null {
  const [isDefault, setIsDefault] = useState<boolean | null>(null);
  // Asks once on mount and again on each resume, as the answer can change while the app is in the
  // background. The request made by the row doesn't report back here, so its outcome shows with
  // the next resume.
  useEffect(() => {
    // Number of the latest question. Answers may arrive out of order, and only the one to the
    // latest question may set the state.
    let lastAsked = 0;
    const ask = async () => {
      const asked = ++lastAsked;
      // Without app services the optional call gives undefined, which becomes null and hides the
      // row. A rejected call never reaches the state: the failure is logged and the last known
      // answer stays.
      const answer = (await appServices()?.isDefaultBrowser()) ?? null;
      // Say question 1 is still open when a resume sends question 2. If 2 is answered first, it is
      // shown, and the late answer to 1 is dropped because 1 is no longer `lastAsked`.
      if (asked === lastAsked) setIsDefault(answer);
    };
    const refresh = () => logFailure(ask(), "default browser unknown: ");
    refresh();
    // One may have come back from the system's settings.
    const stop = appLifecycle.onResume(refresh);
    return () => {
      // Questions are numbered from 1, so no pending answer matches -1 and none sets state after
      // unmounting. Stopping the listener is needed as well: another resume would count up to 0,
      // and that answer would match again.
      lastAsked = -1;
      stop();
    };
  }, []);
  return isDefault;
}

function DownloadsGroup({ settings }: { settings: SettingsStore }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NListGroup title={texts.pick("下载与传输", "下載與傳輸", "Downloads")}>
      <MeteredPromptRow settings={settings} icon={glyphs.signal} />
    </NListGroup>
  );
}

/**
 * The labels are whole sentences because the chosen one is also the row's subtitle, where it has
 * to explain the current state by itself.
 */
function SyncGroup({ settings }: { settings: SettingsStore }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NListGroup title={texts.pick("同步", "同步", "Sync")}>
      <ChoiceRow
        icon={glyphs.monitorSmartphone}
        title={texts.pick("同步打开的标签", "同步開啟的標籤", "Sync open tabs")}
        value={settings.syncOpenTabs}
        options={[
          [
            true,
            texts.pick(
              "在你的其他设备上能看到这里打开的网页",
              "在你的其他裝置上能看到這裡開啟的網頁",
              "Pages open here show up on your other devices",
            ),
          ],
          [
            false,
            texts.pick(
              "已关闭, 本机打开的网页不上传",
              "已關閉, 本機開啟的網頁不上傳",
              "Off. Pages open here aren't uploaded",
            ),
          ],
        ]}
        onChosen={(on) => settings.setSyncOpenTabs(on)}
      />
    </NListGroup>
  );
}

/**
 * The language row shows the store's null as the empty option, because the label is found by
 * strict equality and null would match no entry; `language || null` turns it back before saving.
 * The skin row compares the resolved skin id rather than the stored one, which needn't be among
 * the allowed ids.
 */
function AppearanceGroup({ settings }: { settings: SettingsStore }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NListGroup title={texts.pick("外观", "外觀", "Appearance")}>
      <ChoiceRow<UiLanguage | "">
        icon={glyphs.languages}
        title={texts.pick("语言", "語言", "Language")}
        value={settings.effectiveLanguage ?? ""}
        options={[
          ["", followSystem(texts)],
          ...BrandPack.current.languages.map((language) => [language, languageLabel(texts, language)] as const),
        ]}
        onChosen={(language) => settings.setLanguage(language || null)}
      />
      <ChoiceRow<ThemeMode>
        icon={glyphs.sunMoon}
        title={texts.pick("主题", "主題", "Theme")}
        value={settings.themeMode}
        options={[
          ["system", texts.pick("跟随系统", "跟隨系統", "System default")],
          ["light", texts.pick("浅色", "淺色", "Light")],
          ["dark", texts.pick("深色", "深色", "Dark")],
        ]}
        onChosen={(mode) => settings.setThemeMode(mode)}
      />
      <ChoiceRow
        icon={glyphs.palette}
        title={texts.pick("皮肤", "皮膚", "Skin")}
        value={resolveSkinId(settings.skin)}
        options={allowedSkinIds().map((id) => [id, skinLabel(texts, id)] as const)}
        onChosen={(id) => settings.setSkin(id)}
      />
    </NListGroup>
  );
}

function followSystem(texts: NimbrelPagesLocalizations): string {
  return texts.pick("跟随系统", "跟隨系統", "Follow system");
}

/**
 * Names each language in its own words whatever the app's language is, so that people who can't
 * read the current one still find theirs. Simplified Chinese is the fallback branch: a language
 * added to the type needs a case of its own, or it gets that label.
 */
function languageLabel(texts: NimbrelPagesLocalizations, language: UiLanguage): string {
  if (language === "zh-Hant") return "繁體中文";
  return language === "en" ? "English" : texts.pick("简体中文", "簡體中文", "简体中文");
}

/**
 * The order within each tuple is that of the parameters of `texts.pick`, into which it is spread.
 */
const skinNames: Readonly<Record<string, [simplified: string, traditional: string, english: string]>> = {
  nebula: ["星云玻璃", "星雲玻璃", "Nebula Glass"],
  aurora: ["极光流彩", "極光流彩", "Aurora Flow"],
  gold: ["黑金奢华", "黑金奢華", "Black Gold"],
  liquid: ["液态玻璃", "液態玻璃", "Liquid Glass"],
  mica: ["云母", "雲母", "Mica"],
  mono: ["极简", "極簡", "Minimal"],
};

/**
 * An id without an entry is shown as it is, so a new skin can be chosen before it has a name. With
 * English texts, "gold" gives "Black Gold".
 */
function skinLabel(texts: NimbrelPagesLocalizations, id: string): string {
  const names = skinNames[id];
  return names ? texts.pick(...names) : id;
}

function PrivacyGroup() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // One test for two cases: missing app services give undefined and an empty list gives 0, and
  // both hide the group.
  if (!appServices()?.clearableKinds.length) return null;
  return (
    <NListGroup title={texts.pick("隐私与安全", "隱私與安全", "Privacy and security")}>
      <NInfoRow
        icon={glyphs.trash2}
        title={texts.pick("清除浏览数据", "清除瀏覽資料", "Clear browsing data")}
        subtitle={clearableKindsText(context)}
        chevron
        onTap={() => showClearDataSheet(context)}
      />
    </NListGroup>
  );
}

function AboutGroup() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const brand = BrandPack.current;
  // Held in a constant so that the check for null below still counts inside the tap handler, which
  // then calls the very opener that was checked.
  const openPage = pageOpener.current;
  // A null address means that the brand has no such document.
  const documents: [icon: Glyph, title: string, url: string | null][] = [
    [glyphs.shield, texts.pick("隐私政策", "隱私政策", "Privacy policy"), brand.links.privacy],
    [glyphs.fileText, texts.pick("用户协议", "使用者協議", "Terms of service"), brand.links.terms],
  ];
  // A document's row needs both an address and an opener; the version row needs neither, so the
  // group is never empty.
  return (
    <NListGroup title={texts.pick("关于", "關於", "About")}>
      <NInfoRow
        icon={glyphs.info}
        title={brand.appTitleFor(context.read(appLocale).language)}
        subtitle={`${texts.pick("版本", "版本", "Version")} ${APP_VERSION}`}
      />
      {documents.map(
        ([icon, title, url]) =>
          url !== null &&
          openPage && (
            <NInfoRow
              key={title}
              icon={icon}
              title={title}
              trailing={<NIcon glyph={glyphs.externalLink} size={20} className={styles.outside} />}
              onTap={() => openPage(url, false)}
            />
          ),
      )}
    </NListGroup>
  );
}

/** A setting with a few values. The row shows the current one, and a press on it offers them all. */
function ChoiceRow<T>(props: {
  icon: Glyph;
  title: string;
  /**
   * Compared with `===`, so values should be primitives or the same objects as in the options.
   */
  value: T;
  options: readonly (readonly [value: T, label: string])[];
  /**
   * Called only after a pick, not when the sheet gives undefined.
   */
  onChosen: (value: T) => Promise<void>;
}): ReactNode {
  const { icon, title, value, options, onChosen } = props;
  const context = useUiContext();
  const choose = async () => {
    const chosen = await showChoiceSheet(context, options, value, title);
    // The test is against undefined and not for truthiness, since false and the empty language
    // option are real choices. Picking "Don't load images" yields false, which has to reach the
    // setter.
    if (chosen !== undefined) await onChosen(chosen);
  };
  return <NInfoRow icon={icon} title={title} subtitle={labelOf(options, value)} chevron onTap={choose} />;
}

/**
 * Gives undefined when no option equals the value, and the row then has no subtitle. For dark web
 * pages, "on" finds the pair ["on", "On"] and returns "On".
 */
function labelOf<T>(options: readonly (readonly [value: T, label: string])[], value: T): string | undefined {
  return options.find(([option]) => option === value)?.[1];
}
