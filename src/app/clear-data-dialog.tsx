/*
 * Lets somebody pick kinds of browsing data and deletes these for good. The sheet gets the app's
 * services, shows one row for each kind they can clear, and passes the chosen set back to them. It
 * closes only after a success; after a failure it stays with the same choice, so one can try
 * again.
 */
import { useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { type AppServices, appServices, type BrowsingDataKind } from "../data/app-services.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NCheckRow } from "../kit/content/controls/check-row.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { toastPresenterOf } from "../kit/overlays/toasts.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./clear-data-dialog.module.css";

/** Offers to delete what the app has kept of the person's browsing. */
export async function showClearDataSheet(context: UiContext): Promise<void> {
  // Without services there is nothing to delete, so no sheet opens.
  const services = appServices();
  if (!services) return;
  const title = pagesLocalizationsOf(context).pick("清除浏览数据", "清除瀏覽資料", "Clear browsing data");
  await showAdaptiveSheet(context, (close) => <ClearDataDialog services={services} onCleared={close} />, title);
}

/** Names what can be cleared. */
export function clearableKindsText(context: UiContext): string {
  const texts = pagesLocalizationsOf(context);
  // Gives an empty text when there are no services yet.
  return (appServices()?.clearableKinds ?? []).map((kind) => kindLabel(texts, kind)).join(" · ");
}

function ClearDataDialog({ services, onCleared }: { services: AppServices; onCleared: () => void }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Everything is ticked at first, and one takes out what should stay.
  const [chosen, setChosen] = useState<ReadonlySet<BrowsingDataKind>>(new Set(services.clearableKinds));

  // Takes the kind out if it is in the set and adds it if not: {history, cache} with cache gives
  // {history}, and once more gives both. The result is a new set, which React needs to notice the
  // change.
  const toggle = (kind: BrowsingDataKind) => setChosen(chosen.symmetricDifference(new Set([kind])));
  const clear = async () => {
    // Fetched before the wait, because the sheet and its context may be gone by the time there is
    // something to tell.
    const toasts = toastPresenterOf(context);
    try {
      await services.clearBrowsingData(chosen);
    } catch {
      const failed = texts.pick(
        "清除失败, 请稍后重试",
        "清除失敗, 請稍後重試",
        "Could not clear data. Please try again later.",
      );
      toasts.show(failed, { tone: "error" });
      return;
    }
    // Closes the sheet before the toast appears, so the message isn't shown over a finished
    // dialog.
    onCleared();
    toasts.show(texts.pick("已清除浏览数据", "已清除瀏覽資料", "Browsing data cleared"));
  };
  // With nothing chosen the button gets null instead of a handler, so `clear` never starts with an
  // empty set.
  return (
    <div className={styles.content}>
      <div>
        {services.clearableKinds.map((kind) => (
          <NCheckRow
            key={kind}
            label={kindLabel(texts, kind)}
            value={chosen.has(kind)}
            onChanged={() => toggle(kind)}
          />
        ))}
      </div>
      <NNoticeBanner
        message={texts.pick(
          "所选项目将被永久删除, 无法恢复。",
          "所選項目將被永久刪除, 無法恢復。",
          "The selected items will be permanently deleted and cannot be restored.",
        )}
        icon={glyphs.info}
        tone="neutral"
      />
      <NActionButton
        label={texts.pick("清除数据", "清除資料", "Clear data")}
        filled
        danger
        onPressed={chosen.size > 0 ? clear : null}
      />
    </div>
  );
}

function kindLabel(texts: NimbrelPagesLocalizations, kind: BrowsingDataKind): string {
  return texts.pick(...kindLabels[kind]);
}

/**
 * The record type demands an entry for each kind, so a new kind doesn't compile without its texts.
 * Their order must match the arguments of `pick`, into which they are spread.
 */
const kindLabels: Readonly<Record<BrowsingDataKind, [simplified: string, traditional: string, english: string]>> = {
  history: ["浏览历史记录", "瀏覽歷史記錄", "Browsing history"],
  cookies: ["Cookie 与网站数据", "Cookie 與網站資料", "Cookies and site data"],
  cache: ["缓存的图片和文件", "快取的圖片和檔案", "Cached images and files"],
};
