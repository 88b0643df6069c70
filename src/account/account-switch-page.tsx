/*
 * Renders the page on which a person moves between accounts: the current one on top, the saved
 * ones below, and a button that starts adding another. Both ways out end in `closePage`, either
 * once the list reports a switch or once the manager has signed the current account out. The page
 * holds no state of its own; who is signed in comes from the account manager.
 */
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { runAction } from "../kit/press.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import { AccountAvatar } from "./account-avatar.tsx";
import { networkErrorText } from "./account-error-texts.ts";
import pages from "./account-pages.module.css";
import { closePage } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { nameOf } from "./account-user.ts";
import { SavedAccountsList } from "./saved-accounts-list.tsx";

/** Leads from one account of this device to another, or to a new sign-in. */
export function AccountSwitchEntry() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const addAccount = texts.pick("添加账号", "新增帳號", "Add account");

  // Asks first, because going on ends the current session on this device. Where
  // `signOutToAddAccount` resolves to false, the page stays open and no toast appears.
  async function add() {
    const question = texts.pick(
      "添加账号会让当前账号在本机退出登录 (不会删除)。随时可以切换回来。",
      "新增帳號會讓目前的帳號在本機退出登入 (不會刪除)。隨時可以切換回來。",
      "Adding an account signs this one out on this device (it is not deleted). You can switch back any time.",
    );
    // The dialog can stay open for any length of time, so `context.mounted` is read after the
    // await: without it, a page that has gone meanwhile would still sign the account out.
    if (!(await showConfirmDialog(context, question, { confirmLabel: addAccount })) || !context.mounted) return;
    try {
      if (await manager.signOutToAddAccount()) closePage(context);
    } catch {
      // Whatever was thrown, the person reads the same network text, and the error itself goes no
      // further.
      showToast(context, networkErrorText(texts), { tone: "error" });
    }
  }
  return (
    <NPageScaffold title={accountText(texts, "switchAccount")}>
      <div className={pages.page}>
        <CurrentAccount />
        <SavedAccountsList confirmBeforeSwitch onSwitched={() => closePage(context)} />
        <div className={pages.action}>
          <NActionButton label={addAccount} onPressed={() => runAction(add)} />
        </div>
      </div>
    </NPageScaffold>
  );
}

function CurrentAccount() {
  const texts = pagesLocalizationsOf(useUiContext());
  const user = useValue(useAccountManager().currentUser);
  // With nobody signed in the group is left out, while the saved accounts and the button are still
  // shown.
  if (user === null) return null;
  // `nameOf` gives "" rather than null while the profile is not there, hence `||` and not `??`. A
  // placeholder user with id 42n is then shown as "Account 42" in English.
  const name = nameOf(user) || `${accountText(texts, "account")} ${user.id}`;
  return (
    <NListGroup>
      <NInfoRow
        title={name}
        subtitle={user.signInLabel}
        leading={<AccountAvatar name={name} imageUrl={user.avatarUrl} size={36} />}
        trailing={<NBadge text={texts.pick("当前", "目前", "Current")} tone="accent" />}
        trailingGap={12}
      />
    </NListGroup>
  );
}
