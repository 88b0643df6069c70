/*
 * Shows a failed start in the language that `lastLanguage` gives, with advice for the part that
 * failed and the cause's own text, untranslated, as detail. The button reloads the document, so
 * start-up runs again from the beginning.
 */
import type { UiLanguage } from "../base/language-tags.ts";
import { LastPage, lastLanguage } from "./last-page.tsx";
import type { StartUpError } from "./start-up.ts";

/** What a person sees when the app can't start. */
export function StartUpFailed({ error }: { error: StartUpError }) {
  // Takes nothing from the settings or the brand pack, as either may be what failed to load.
  const { title, button, parts } = texts[lastLanguage()];
  return (
    <LastPage
      title={title}
      text={parts[error.part]}
      detail={error.message}
      button={button}
      onPressed={() => location.reload()}
    />
  );
}

interface Texts {
  readonly title: string;
  readonly button: string;
  readonly parts: Record<StartUpError["part"], string>;
}

/**
 * Both records are complete by type: a new language or part won't compile until it has its wording
 * here.
 */
const texts: Record<UiLanguage, Texts> = {
  en: {
    title: "Nimbrel couldn't start",
    button: "Retry",
    parts: {
      brand: "Nimbrel isn't fully installed. Please reinstall it.",
      data: "Your settings can't be read. Perhaps the disk is full, the file is damaged, or another program holds it.",
      engine: "The web page engine isn't responding.",
    },
  },
  "zh-Hans": {
    title: "Nimbrel 无法启动",
    button: "重试",
    parts: {
      brand: "Nimbrel 安装不完整，请重新安装。",
      data: "无法读取你的设置。可能是磁盘已满、文件已损坏，或者文件被其他程序占用。",
      engine: "网页引擎没有响应。",
    },
  },
  "zh-Hant": {
    title: "Nimbrel 無法啟動",
    button: "重試",
    parts: {
      brand: "Nimbrel 安裝不完整，請重新安裝。",
      data: "無法讀取你的設定。可能是磁碟已滿、檔案已損壞，或者檔案被其他程式佔用。",
      engine: "網頁引擎沒有回應。",
    },
  },
};
