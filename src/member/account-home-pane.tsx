import { useEffect, useMemo, useState } from "react";
import { AccountAvatar } from "../account/account-avatar.tsx";
import pages from "../account/account-pages.module.css";
import { AccountProfileApi } from "../account/account-profile-api.ts";
import { accountPage } from "../account/account-route.tsx";
import { useAccountManager } from "../account/account-scope.tsx";
import { AccountSwitchEntry } from "../account/account-switch-page.tsx";
import { accountText } from "../account/account-texts.ts";
import type { AccountUser } from "../account/account-user.ts";
import { AgeGate } from "../account/age-gate.ts";
import { confirmSignOut } from "../account/confirm-sign-out.tsx";
import { DevicesPage } from "../account/devices-page.tsx";
import { LinkedAccountsPage } from "../account/linked-accounts-page.tsx";
import { openProfilePage } from "../account/profile-page.tsx";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/action-button.tsx";
import { NInfoRow } from "../kit/content/info-row.tsx";
import { NListGroup } from "../kit/content/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { runAction } from "../kit/press.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { openRemoteTabsPage, RemoteTabsKey, remoteTabsTitle } from "../sync/remote-tabs-page.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useProvided, useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./account-home-pane.module.css";
import { MemberApi } from "./member-api.ts";

/** What a signed-in person finds under "Account". */
export function AccountHomePane({ user }: { user: AccountUser }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const { client } = manager;
  const remoteTabs = useProvided(RemoteTabsKey);
  const [leaving, setLeaving] = useState(false);
  const profileApi = useMemo(() => new AccountProfileApi(client), [client]);
  useEffect(() => {
    // Both may have changed on another device.
    logFailure(manager.refreshProfile(), "profile not read: ");
    logFailure(AgeGate.instance.reconcileWithServer(new MemberApi(client)), "age gate: ");
  }, [manager, client]);

  async function signOut() {
    if (!(await confirmSignOut(context, manager))) return;
    setLeaving(true);
    try {
      await manager.signOut();
    } finally {
      if (context.mounted) setLeaving(false);
    }
  }
  return (
    <div className={pages.page}>
      <div className={styles.head}>
        <button
          type="button"
          className={styles.avatar}
          aria-label={accountText(texts, "profile")}
          onClick={() => openProfilePage(context)}
        >
          <AccountAvatar name={user.displayName || "?"} size={72} />
        </button>
        <h2 className={styles.name}>{user.displayName || texts.pick("我的", "我的", "Account")}</h2>
      </div>
      <NListGroup>
        <NInfoRow
          title={accountText(texts, "profile")}
          subtitle={user.displayName}
          icon={glyphs.user}
          hue="purple"
          chevron
          onTap={() => openProfilePage(context)}
        />
        <NInfoRow
          title={accountText(texts, "security")}
          icon={glyphs.shield}
          hue="pink"
          chevron
          onTap={() => pushPage(context, accountPage("account/settings", <LinkedAccountsPage />, "requiresLogin"))}
        />
        <NInfoRow
          title={accountText(texts, "switchAccount")}
          icon={glyphs.arrowLeftRight}
          hue="blue"
          chevron
          onTap={() => pushPage(context, accountPage("account/switch", <AccountSwitchEntry />))}
        />
        <NInfoRow
          title={accountText(texts, "devices")}
          icon={glyphs.monitorSmartphone}
          hue="cyan"
          chevron
          onTap={() =>
            pushPage(context, accountPage("account/devices", <DevicesPage api={profileApi} />, "requiresLogin"))
          }
        />
        {remoteTabs && (
          <NInfoRow
            title={remoteTabsTitle(texts)}
            icon={glyphs.cloud}
            hue="blue"
            chevron
            onTap={() => openRemoteTabsPage(context, remoteTabs)}
          />
        )}
      </NListGroup>
      <div className={pages.action}>
        <NActionButton label={accountText(texts, "signOut")} busy={leaving} onPressed={() => runAction(signOut)} />
      </div>
    </div>
  );
}
