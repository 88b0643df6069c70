import type { UiLanguage } from "../base/language-tags.ts";
import { LastPage, lastLanguage } from "./last-page.tsx";

/** What a window shows that stays open after the person has left the app. */
export function AppClosed() {
  return <LastPage {...texts[lastLanguage()]} onPressed={() => location.reload()} />;
}

const texts: Record<UiLanguage, { title: string; text: string; button: string }> = {
  en: { title: "Nimbrel is closed", text: "You can close this window.", button: "Start again" },
  "zh-Hans": { title: "Nimbrel 已退出", text: "你可以关闭这个窗口。", button: "重新启动" },
  "zh-Hant": { title: "Nimbrel 已退出", text: "你可以關閉這個視窗。", button: "重新啟動" },
};
