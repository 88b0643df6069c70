/*
 * Shows the devices where the account is signed in and lets the person sign out one of them or all
 * the others. The list comes through `useLoad`, and `LoadedPage` hands it to the function that
 * builds the rows. Both ways of signing out ask for confirmation first and then go through
 * `change`, which calls the server and loads the list again, so rows are never removed locally.
 * The current device gets a badge in place of the remove button, and the button for all the others
 * appears only when the list holds a device that isn't the current one.
 */
import { ApiException } from "../backend/api-exception.ts";
import { formatDate } from "../base/format-time.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { runAction } from "../kit/press.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { authErrorMessage } from "./account-error-texts.ts";
import pages from "./account-pages.module.css";
import type { AccountProfileApi, SignedInDevice } from "./account-profile-api.ts";
import { accountText } from "./account-texts.ts";
import { LoadedPage } from "./loaded-page.tsx";
import { QuietButton } from "./quiet-button.tsx";
import { useLoad } from "./use-load.tsx";

const phone = { icon: glyphs.smartphone, hue: "blue" } as const;
const computer = { icon: glyphs.laptop, hue: "purple" } as const;
/**
 * Keyed by the platform text exactly as the server sends it, in lower case. Both "mac" and "macos"
 * lead to the computer look.
 */
const looks: Readonly<Record<string, { icon: Glyph; hue: NHue }>> = {
  android: phone,
  ios: phone,
  windows: computer,
  mac: computer,
  macos: computer,
};

/** Where the account is signed in, and the way to end that. */
export function DevicesPage({ api }: { api: AccountProfileApi }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const load = useLoad(() => api.listDevices());
  const signOutOthers = texts.pick("退出所有其他设备", "退出所有其他裝置", "Sign out all other devices");

  /** Has the server do the work, then loads the list again. */
  async function change(work: () => Promise<void>, done?: string) {
    try {
      await work();
      // The person may have left the page while the server worked. The change stands, but there is
      // no page left to show a toast on or to reload.
      if (!context.mounted) return;
      if (done) showToast(context, done);
      load.reload();
    } catch (error) {
      // Only an answer from the API is turned into a toast. Anything else is thrown on to the
      // caller, so that a programming error isn't shown as a server problem.
      if (!(error instanceof ApiException)) throw error;
      if (context.mounted) showToast(context, authErrorMessage(texts, error), { tone: "error" });
    }
  }

  async function remove(device: SignedInDevice) {
    const name = deviceName(texts, device);
    const question = texts.pick(`让 ${name} 退出登录?`, `讓 ${name} 退出登入?`, `Sign out ${name}?`);
    const confirmed = await showConfirmDialog(context, question, { confirmLabel: accountText(texts, "remove") });
    // No `done` text is passed here, so the reloaded list without the device is the only sign of
    // success.
    if (confirmed) await change(() => api.removeDevice(device.id));
  }

  async function removeOthers() {
    const message = texts.pick(
      "其他设备需要重新登录",
      "其他裝置需要重新登入",
      "Other devices will need to sign in again",
    );
    // This affects several devices at once, so the dialog has a five-second countdown that the
    // removal of a single device doesn't have.
    const confirmed = await showConfirmDialog(context, message, {
      title: signOutOthers,
      confirmLabel: signOutOthers,
      countdownSeconds: 5,
      countingLabel: (seconds) => texts.availableIn(seconds),
    });
    if (!confirmed) return;
    const done = texts.pick("其他设备已退出登录", "其他裝置已退出登入", "Other devices have been signed out");
    await change(() => api.signOutOtherDevices(), done);
  }

  return (
    <LoadedPage title={accountText(texts, "devices")} load={load}>
      {(devices) => (
        <>
          <NListGroup>
            {devices.map((device) => {
              const name = deviceName(texts, device);
              const day = formatDate(context, device.lastSeenAt);
              // The own-key test keeps a platform such as "constructor" from finding a member that
              // plain objects inherit. An unlisted platform gives null, and the row then takes the
              // general device icon in cyan.
              const look = Object.hasOwn(looks, device.platform) ? looks[device.platform] : null;
              return (
                <NInfoRow
                  key={device.id}
                  title={name}
                  titleLines={2}
                  subtitle={texts.pick(`最近活动 ${day}`, `最近活動 ${day}`, `Last active ${day}`)}
                  icon={look?.icon ?? glyphs.monitorSmartphone}
                  hue={look?.hue ?? "cyan"}
                  trailing={
                    device.current ? (
                      <NBadge text={texts.pick("本机", "本機", "This device")} tone="accent" />
                    ) : (
                      <QuietButton
                        label={accountText(texts, "remove")}
                        subject={name}
                        onPressed={() => remove(device)}
                      />
                    )
                  }
                />
              );
            })}
          </NListGroup>
          {devices.some(({ current }) => !current) && (
            <div className={pages.action}>
              <NActionButton label={signOutOthers} onPressed={() => runAction(removeOthers)} />
            </div>
          )}
        </>
      )}
    </LoadedPage>
  );
}

function deviceName(texts: NimbrelPagesLocalizations, { name, platform }: SignedInDevice): string {
  // `||` also passes over empty texts: an empty name with the platform "ios" gives "ios", and only
  // when both are empty does the translated fallback appear.
  return name || platform || texts.pick("未知设备", "未知裝置", "Unknown device");
}
