/*
 * Shows what happens to the person's data and leaves the decision to the caller: agreeing and
 * refusing only call `onAgree` and `onExit`, and nothing is stored here. The statements come from
 * the fixed list at the end, the links from the current brand. Pressing a link pushes a viewer
 * page on top, so this screen is still there to be answered afterwards.
 */
import { appLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import type { Glyph } from "../kit/glyphs.ts";
import { glyphs } from "../kit/glyphs.ts";
import { pushPage } from "../kit/shells/push-page.ts";
import { IncognitoViewerPage } from "../tabs/incognito-viewer-page.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./onboarding.module.css";

/** Says what the app does with the person's data before it does anything. */
export function ConsentScreen({ onAgree, onExit }: { onAgree: () => void; onExit: () => void }) {
  // Serves both the choice of language and, later, the pushing of a document's page.
  const context = useUiContext();
  const texts = appLocalizationsOf(context);
  const { terms, privacy } = BrandPack.current.links;
  // A brand may have null for either address. The filter drops that entry, so a brand with only
  // `terms` shows one button, and it is what makes `url!` hold further down.
  const documents = [
    { label: texts.pick("《用户协议》", "Terms of Service"), url: terms },
    { label: texts.pick("《隐私政策》", "Privacy Policy"), url: privacy },
  ].filter(({ url }) => url !== null);
  return (
    <main className={styles.page}>
      <div className={styles.consent}>
        <h1 className={styles.title}>
          {texts.pick("先说清楚, 你的数据怎么用", "Before you start: how your data is used")}
        </h1>
        <p className={styles.subtitle}>{texts.pick("三件事, 不绕弯子", "Three things, plainly")}</p>
        {points.map(({ hue, icon, title, detail }) => (
          <NInfoRow
            key={hue}
            icon={icon}
            hue={hue}
            title={texts.pick(...title)}
            subtitle={texts.pick(...detail)}
            titleLines={4}
            subtitleLines={4}
          />
        ))}
        <div className={styles.links}>
          {documents.map(({ label, url }) => (
            <NActionButton
              key={label}
              label={label}
              textOnly
              size="compact"
              onPressed={() => pushPage(context, { build: () => <IncognitoViewerPage title={label} url={url!} /> })}
            />
          ))}
        </div>
      </div>
      <div className={styles.actions}>
        <NActionButton label={texts.pick("同意并继续", "Agree and continue")} filled onPressed={onAgree} />
        <NActionButton
          label={texts.pick("不同意, 退出", "Disagree and exit")}
          textOnly
          size="compact"
          onPressed={onExit}
        />
      </div>
    </main>
  );
}

/**
 * One statement of the list, with each text in both languages.
 */
interface Point {
  /**
   * Also the React key of its row, so no two points may share a hue.
   */
  readonly hue: NHue;
  readonly icon: Glyph;
  /**
   * Chinese has to come first: the pair is spread into `texts.pick`, which is given its arguments
   * in that order. Swapped texts would still compile, as both are strings.
   */
  readonly title: [chinese: string, english: string];
  readonly detail: [chinese: string, english: string];
}

/**
 * The order here is the order on the screen. The texts are promises to the person, so a change in
 * what is stored, synced or uploaded has to be matched here.
 */
const points: readonly Point[] = [
  {
    hue: "blue",
    icon: glyphs.history,
    title: ["浏览记录留在你的手机上", "Your browsing history stays on your phone"],
    detail: ["登录后会同步书签、打开的标签页和设置", "Once you sign in, bookmarks, open tabs and settings sync"],
  },
  {
    hue: "purple",
    icon: glyphs.hatGlasses,
    title: ["无痕标签不留浏览记录", "Incognito tabs keep no history"],
    detail: ["关掉就清空", "Close them and it is gone"],
  },
  {
    hue: "cyan",
    icon: glyphs.eyeOff,
    title: ["不收集你看了哪些网页", "We do not collect the pages you visit"],
    detail: [
      "网址、标题和网页内容不上传(搜索词和同步的内容除外)",
      "Addresses, titles and page content are not uploaded (search terms and what you sync excepted)",
    ],
  },
];
