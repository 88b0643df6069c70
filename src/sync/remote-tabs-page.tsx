/*
 * Shows the tabs of the account's other devices, or a panel that leads to sign-in or to the
 * settings when there is nothing to sync yet. The list isn't held here: it is read from the
 * service's `remoteDevices`, while `useRefresh` only starts the requests and tells how the last
 * one went. So a failed request leaves the last list on screen, with a notice above it. From there
 * the data is filtered and sorted for display and handed to one card per device, whose menu can
 * open that device's tabs or remove the device.
 */
import { useCallback, useEffect, useState } from "react";
import { networkErrorText } from "../account/account-error-texts.ts";
import { ensureSignedIn } from "../account/account-home-page.tsx";
import pages from "../account/account-pages.module.css";
import { accountPage } from "../account/account-route.tsx";
import { useAccountManager } from "../account/account-scope.tsx";
import { accountText } from "../account/account-texts.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NLoadStateView } from "../kit/shells/load-state-view.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import type { SettingsStore } from "../settings/settings-store.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { contextKey, type UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected, useValue } from "../toolkit/use-value.ts";
import { deviceTitle, RemoteDeviceTabsCard, TABS_A_PRESS } from "./remote-device-tabs-card.tsx";
import styles from "./remote-tabs-page.module.css";
import { isSyncableTab, type SyncedDevice, type SyncedTab } from "./synced-device.ts";
import type { TabSyncService } from "./tab-sync-service.ts";

interface RemoteTabsProps {
  readonly service: TabSyncService;
  readonly settings: SettingsStore;
  openUrl(url: string): Promise<void>;
  openSettings(context: UiContext): Promise<void>;
}

/** Given at the root of the app; null where open tabs aren't synced. */
export const RemoteTabsKey = contextKey<RemoteTabsProps | null>("the tabs from other devices", () => null);

/**
 * Exported so that whatever leads to this page can carry the same words as its title.
 */
export function remoteTabsTitle(texts: NimbrelPagesLocalizations): string {
  return texts.pick("其他设备的标签", "其他裝置的標籤", "Tabs from other devices");
}

/** Shows the pages that are open on the account's other devices. */
export function openRemoteTabsPage(context: UiContext, props: RemoteTabsProps): Promise<void> {
  return pushPage(context, accountPage("account/tabs", <RemoteTabsPage {...props} />));
}

/**
 * Picks one of three bodies: sign-in comes first, then the setting, then the list. The list's key
 * is the user's id, so another account mounts a new view, which starts as "waiting" and loads
 * again instead of keeping the state of the previous account.
 */
function RemoteTabsPage(props: RemoteTabsProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const user = useValue(useAccountManager().currentUser);
  // Selects the one setting that matters here, so the page follows the switch when the person
  // comes back from the settings.
  const isOn = useSelected(props.settings, ({ syncOpenTabs }) => syncOpenTabs);
  return (
    <NPageScaffold title={remoteTabsTitle(texts)}>
      {user === null ? (
        <NStatusPanel
          title={texts.pick(
            "登录后查看其他设备上打开的网页",
            "登入後查看其他裝置上開啟的網頁",
            "Sign in to see pages open on your other devices",
          )}
          primaryLabel={texts.pick("登录并同步", "登入並同步", "Sign in to sync")}
          onPrimary={() => ensureSignedIn(context)}
        />
      ) : isOn ? (
        <RemoteTabsView key={String(user.id)} {...props} />
      ) : (
        <NStatusPanel
          title={texts.pick("标签同步已关闭", "標籤同步已關閉", "Tab sync is off")}
          primaryLabel={texts.pick("去设置开启", "前往設定開啟", "Turn on in Settings")}
          onPrimary={() => props.openSettings(context)}
        />
      )}
    </NPageScaffold>
  );
}

/** The devices with something to show, the newest report first. */
function RemoteTabsView({ service, openUrl }: RemoteTabsProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { state, refresh } = useRefresh(service);
  // Devices whose tabs are all unsyncable, or that have none, are left out. The sort works in
  // place, but on the array that `map` and `filter` have made, so the service's own list keeps its
  // order.
  const devices = useValue(service.remoteDevices)
    .map((device) => ({ device, tabs: openTabsOf(device) }))
    .filter(({ tabs }) => tabs.length > 0)
    .sort((a, b) => b.device.reportedAt - a.device.reportedAt);

  // The tabs come sorted by last use, so of 600 tabs the 500 used last are opened. If opening one
  // fails, the loop ends there and the rest stay closed.
  async function openAll(tabs: readonly SyncedTab[]) {
    // One after the other: while a page is being opened, the browser takes no other.
    for (const { url } of tabs.slice(0, TABS_A_PRESS)) await openUrl(url);
  }

  // Asks first, then has the service remove the device. Nothing is taken off the list here: the
  // card goes only when `remoteDevices` changes. The label of the confirm button is declared
  // further down, which works because this runs on a tap, after the render has finished.
  async function remove(device: SyncedDevice) {
    const name = deviceTitle(device);
    const message = texts.pick(
      "那台设备下次同步时会再次出现。要彻底停止, 请在那台设备上关闭标签同步。",
      "那台裝置下次同步時會再次出現。要徹底停止, 請在那台裝置上關閉標籤同步。",
      "That device will show up again the next time it syncs. To stop it for good, turn off tab sync on that device.",
    );
    const title = texts.pick(`移除「${name}」?`, `移除「${name}」?`, `Remove "${name}"?`);
    const isSure = await showConfirmDialog(context, message, { title, confirmLabel: removeLabel });
    // The page may have been closed while the question was open; then nothing is removed, even if
    // the answer was yes.
    if (!isSure || !context.mounted) return;
    try {
      await service.removeDevice(device.deviceId);
    } catch (error) {
      debugPrint(`tab sync: device not removed: ${error}`);
      // The request can outlast the page, so the context is checked again before the toast. The
      // failure is logged either way.
      if (context.mounted) showToast(context, networkErrorText(texts), { tone: "error" });
    }
  }

  const removeLabel = texts.pick("移除这台设备", "移除這台裝置", "Remove this device");
  const showMenu = (device: SyncedDevice, tabs: readonly SyncedTab[]) =>
    showActionSheet(context, [
      {
        icon: glyphs.externalLink,
        label: texts.pick("全部打开", "全部開啟", "Open all"),
        onTap: () => openAll(tabs),
      },
      { icon: glyphs.trash2, label: removeLabel, onTap: () => remove(device) },
    ]);

  // Without a list, the state decides what fills the page: loading, an error that can be retried,
  // or the hint about other devices. `empty` stays false because the hint is a panel with a
  // message of its own, which the builder makes.
  if (devices.length === 0) {
    return (
      <NLoadStateView
        loading={state === "waiting"}
        error={state === "failed" ? texts.pick("加载失败", "載入失敗", "Couldn't load") : null}
        errorIcon={glyphs.cloudOff}
        retryHint={accountText(texts, "tapToRetry")}
        onRetry={refresh}
        empty={false}
        emptyIcon={glyphs.cloud}
        emptyText=""
        builder={() => (
          <NStatusPanel
            icon={glyphs.cloud}
            title={texts.pick(
              "其他设备上没有打开的标签",
              "其他裝置上沒有開啟的標籤",
              "No open tabs on your other devices",
            )}
            message={texts.pick(
              "在其他设备上登录同一账号, 那里打开的网页就会出现在这里",
              "在其他裝置上登入同一帳號, 那裡開啟的網頁就會出現在這裡",
              "Sign in with the same account on another device and the pages open there show up here",
            )}
          />
        )}
      />
    );
  }
  // With a list, "waiting" shows nothing extra, and a failure only adds the notice: old tabs are
  // still worth opening.
  return (
    <div className={pages.page}>
      {state === "failed" && (
        <div className={styles.notice}>
          <NNoticeBanner
            icon={glyphs.cloudOff}
            tone="danger"
            message={texts.pick(
              "刷新失败, 显示的是上次的列表",
              "重新整理失敗, 顯示的是上次的清單",
              "Couldn't refresh. Showing the last list.",
            )}
          />
        </div>
      )}
      {devices.map(({ device, tabs }) => (
        <RemoteDeviceTabsCard
          key={device.deviceId}
          device={device}
          tabs={tabs}
          openUrl={openUrl}
          onMore={() => showMenu(device, tabs)}
        />
      ))}
    </div>
  );
}

/** The open pages of a device, the last used first. */
function openTabsOf({ windows }: SyncedDevice): SyncedTab[] {
  // The windows are flattened into one list, so which window a tab was in is lost here. `flatMap`
  // and `filter` make new arrays, and the sort below leaves the device's own windows as they were.
  const tabs = windows.flatMap((window) => window.tabs).filter(isSyncableTab);
  return tabs.sort((a, b) => b.lastUsedAt - a.lastUsedAt);
}

/** Gets the list now, and anew whenever the app comes to the front. */
function useRefresh(service: TabSyncService) {
  const [state, setState] = useState<"waiting" | "fresh" | "failed">("waiting");
  // Catches its own failures and turns them into state, so callers may drop the promise. It
  // depends on the service alone: a new function at every render would make the effect below load
  // again and again.
  const load = useCallback(async () => {
    try {
      await service.refreshRemote();
      setState("fresh");
    } catch (error) {
      debugPrint(`tab sync: list not refreshed: ${error}`);
      setState("failed");
    }
  }, [service]);
  useEffect(() => {
    void load();
    // The release that `onResume` returns is the effect's cleanup, so the listener goes when the
    // view is unmounted or the service changes.
    return appLifecycle.onResume(load);
  }, [load]);
  // For a retry by hand. It goes back to "waiting" first, so that the error gives way to the
  // loading view; a load on resume skips this and leaves the page as it is until the answer is
  // there.
  const refresh = () => {
    setState("waiting");
    return load();
  };
  return { state, refresh };
}
