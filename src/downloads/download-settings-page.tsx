/*
 * Builds the settings page of the downloads and pushes it as a page of its own. It listens to the
 * settings store and the download manager, so a changed setting or a newly finished download
 * redraws it. A picked number of downloads goes into the store first and from there to the
 * manager. Clearing works on the manager's records directly and leaves the store alone.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import type { EngineFeatureSupport } from "../platform/engine/engine-messages.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import type { DownloadManager } from "./download-manager.ts";
import styles from "./download-settings-page.module.css";
import { isDone, shownOf } from "./downloads-view-model.ts";

interface DownloadSettingsProps {
  readonly manager: DownloadManager;
  readonly settings: SettingsStore;
  readonly engineFeatures: EngineFeatureSupport;
  /** Whether the downloads of incognito tabs are shown as well. */
  readonly incognito: boolean;
}

/**
 * The props are held by the build closure, so the page keeps what it was opened with, including
 * `incognito`. News reaches it only through the store and the manager.
 */
export function openDownloadSettings(context: UiContext, props: DownloadSettingsProps): Promise<void> {
  return pushPage(context, {
    name: "downloads/settings",
    build: () => (
      <TrackedPage pageName="downloads/settings">
        <DownloadSettingsPage {...props} />
      </TrackedPage>
    ),
  });
}

function DownloadSettingsPage({ manager, settings, engineFeatures, incognito }: DownloadSettingsProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { downloadConcurrency } = useNotifier(settings);
  // The filter for incognito comes first, so the clear row counts and removes just what this page
  // may show.
  const completed = shownOf(useNotifier(manager).taskViews, incognito).filter(isDone);
  const counts = concurrencyOptions(texts);
  const countTitle = texts.pick("同时下载", "同時下載", "Parallel downloads");

  // Saves before it applies: if saving throws, the manager keeps its old number.
  const chooseCount = async () => {
    const count = await showChoiceSheet(context, counts, downloadConcurrency, countTitle);
    // Without an answer, both the store and the manager stay as they are.
    if (count === undefined) return;
    await settings.setDownloadConcurrency(count);
    // Reads the number back from the store instead of passing `count`, so the manager runs with
    // what the store really holds.
    manager.setConcurrency(settings.downloadConcurrency);
  };
  // Takes the ids from the latest render and starts all removals at once. If one fails the promise
  // rejects, but the others still run on.
  const clearCompleted = () => Promise.all(completed.map(({ id }) => manager.removeTask(id)));
  return (
    <NPageScaffold title={texts.pick("下载设置", "下載設定", "Download settings")}>
      <div className={styles.page}>
        <NListGroup title={texts.pick("网络", "網路", "Network")}>
          <NInfoRow
            icon={glyphs.arrowDownToLine}
            title={countTitle}
            subtitle={counts.find(([count]) => count === downloadConcurrency)?.[1]}
            chevron
            onTap={chooseCount}
          />
          {engineFeatures.wifiOnlyDownload && <MeteredPromptRow settings={settings} icon={glyphs.wifi} chevron />}
        </NListGroup>
        <NListGroup title={texts.pick("保存", "儲存", "Saving")}>
          <NInfoRow
            icon={glyphs.folder}
            hue="purple"
            title={texts.pick("保存位置", "儲存位置", "Location")}
            subtitle={texts.pick("App 内下载目录", "App 內下載目錄", "In-app downloads folder")}
          />
        </NListGroup>
        <NListGroup title={texts.pick("记录", "記錄", "Records")}>
          <NInfoRow
            icon={glyphs.listX}
            hue="pink"
            title={texts.pick("清除已完成的记录", "清除已完成的記錄", "Clear completed")}
            subtitle={
              completed.length > 0
                ? texts.pick("文件留在手机里", "檔案留在手機裡", "The files stay on this device")
                : texts.pick("没有已完成的记录", "沒有已完成的記錄", "Nothing to clear")
            }
            onTap={completed.length > 0 ? clearCompleted : null}
          />
        </NListGroup>
      </div>
    </NPageScaffold>
  );
}

/** Also stands among the app's settings. */
export function MeteredPromptRow(props: { settings: SettingsStore; icon: Glyph; chevron?: boolean }) {
  // What remains in `look` (the icon and the chevron) goes to the row unchanged.
  const { settings, ...look } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const title = texts.pick("移动网络下载提醒", "行動網路下載提醒", "Mobile data reminder");
  // The order matters: the subtitle takes index 0 for on and index 1 for off.
  const options = [
    [
      true,
      texts.pick("大文件先问要不要等 Wi-Fi", "大檔案先問要不要等 Wi-Fi", "Ask before large downloads on mobile data"),
    ],
    [false, texts.pick("不提醒, 直接下载", "不提醒, 直接下載", "Off, download right away")],
  ] as const;
  // A plain read that doesn't listen to the store. The row shows a new value when its parent
  // redraws, which on the page above happens because that page listens to the settings.
  const isOn = settings.meteredDownloadPrompt;
  const choose = async () => {
    const chosen = await showChoiceSheet<boolean>(context, options, isOn, title);
    // `false` is a real answer here, so the test is for `undefined`; a plain truth test would make
    // it impossible to turn the reminder off.
    if (chosen !== undefined) await settings.setMeteredDownloadPrompt(chosen);
  };
  return <NInfoRow {...look} title={title} subtitle={options[isOn ? 0 : 1][1]} onTap={choose} />;
}

/** How many downloads may run side by side. */
export function concurrencyOptions(texts: NimbrelPagesLocalizations): [count: number, label: string][] {
  // Only the label marks 3 as the default, nothing here sets it. In English, 2 gives `[2, "2"]`
  // and 3 gives `[3, "3 (default)"]`.
  return [1, 2, 3, 4, 5].map((count) => [
    count,
    count === 3
      ? texts.pick("3 个(默认)", "3 個(預設)", "3 (default)")
      : texts.pick(`${count} 个`, `${count} 個`, String(count)),
  ]);
}
