/*
 * Lists the accounts kept on this device and lets the person switch to one or remove it. Both
 * actions share a busy flag that disables every row, so a second one can't start while the first
 * holds it. Switching reports through a toast presenter fetched beforehand, because the page may
 * be replaced on the way. Removing first finds out what would be lost, builds the question from
 * that and acts only after a confirmation.
 */
import { useState } from "react";
import { isSessionOver } from "../backend/api-exception.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast, toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import { AccountAvatar } from "./account-avatar.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { onlyWayBackText } from "./confirm-sign-out.tsx";
import { CredentialList } from "./credential-row.tsx";
import { QuietButton } from "./quiet-button.tsx";
import type { SavedAccount } from "./saved-account.ts";

/** The other accounts of this device: a tap makes one the current account. */
export function SavedAccountsList(props: {
  confirmBeforeSwitch: boolean;
  enabled?: boolean;
  /** Called when another account is the current one, while the list is still there. */
  onSwitched?: () => void;
}) {
  const { confirmBeforeSwitch, enabled = true, onSwitched } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const accounts = useValue(manager.savedAccounts);
  const [busy, setBusy] = useState(false);
  // Says which row shows the progress ring; `busy` alone would not tell, as it also covers
  // switching.
  const [removing, setRemoving] = useState<bigint | null>(null);
  const isIdle = enabled && !busy;

  async function switchTo(account: SavedAccount) {
    const name = savedAccountName(texts, account);
    const question = texts.pick(`切换到 ${name}?`, `切換到 ${name}?`, `Switch to ${name}?`);
    // Asked before the list is marked busy, so a refusal leaves nothing to undo.
    if (confirmBeforeSwitch && !(await showConfirmDialog(context, question))) return;
    // Switching the account may replace the page around the list.
    const toasts = toastPresenterOf(context);
    setBusy(true);
    try {
      await manager.switchTo(account);
      toasts.show(texts.pick(`已切换到 ${name}`, `已切換到 ${name}`, `Switched to ${name}`), { tone: "success" });
      // Reached only when the switch succeeded; an error skips it and goes to the catch below.
      if (context.mounted) onSwitched?.();
    } catch (error) {
      toasts.show(switchErrorText(texts, error), { tone: "error" });
    } finally {
      // Runs after success and failure alike, or the rows would stay disabled for as long as the
      // list is shown.
      if (context.mounted) setBusy(false);
    }
  }

  // Works in two stages: the lookups run with the list locked, then the lock is released before
  // the dialog opens. Nothing is removed until the dialog is confirmed.
  async function remove(account: SavedAccount) {
    setBusy(true);
    setRemoving(account.userId);
    // Both lookups run side by side, and one failure is enough to stop. The catch turns it into
    // its text, so a string in `asked` means an error and a pair means success.
    const asked = await Promise.all([manager.pendingBookmarkCount(account), manager.onlyWayBack(account)]).catch(
      (error: unknown) => actionErrorText(texts, error),
    );
    // Without the page there is nowhere to ask, so the removal ends here with the account
    // untouched.
    if (!context.mounted) return;
    setBusy(false);
    setRemoving(null);
    if (typeof asked === "string") return showToast(context, asked, { tone: "error" });
    const [unsynced, wayBack] = asked;
    const name = savedAccountName(texts, account);
    // A `wayBack` adds a paragraph to the question and, in the dialog's details, the credentials
    // themselves, so that they can be noted before the account goes.
    const question = removalQuestion(texts, name, unsynced) + (wayBack ? `\n\n${onlyWayBackText(texts)}` : "");
    const confirmed = await showConfirmDialog(context, question, {
      confirmLabel: accountText(texts, "remove"),
      details: wayBack && <CredentialList account={wayBack} secret={false} />,
      countdownSeconds: 5,
      countingLabel: (seconds) => texts.availableIn(seconds),
    });
    if (!confirmed) return;
    const toasts = toastPresenterOf(context);
    // False stands for an account that is gone from this device while its session on the server
    // may go on, so the person gets a warning. A full success shows no toast.
    if (!(await manager.removeSavedAccount(account))) toasts.show(stillSignedInText(texts, name), { tone: "warning" });
  }

  // Comes after all hooks, whose order must not change between renders. Without other accounts not
  // even the heading appears.
  if (accounts.length === 0) return null;
  return (
    <NListGroup title={texts.pick("本机的其他账号", "本機的其他帳號", "Other accounts on this device")}>
      {accounts.map((account) => {
        const name = savedAccountName(texts, account);
        return (
          <NInfoRow
            key={String(account.userId)}
            title={name}
            subtitle={account.username}
            leading={<AccountAvatar name={name} imageUrl={account.avatar} size={36} />}
            trailing={
              <QuietButton
                label={accountText(texts, "remove")}
                subject={name}
                busy={removing === account.userId}
                onPressed={isIdle ? () => remove(account) : null}
              />
            }
            onTap={isIdle ? () => switchTo(account) : null}
          />
        );
      })}
    </NListGroup>
  );
}

function savedAccountName(texts: NimbrelPagesLocalizations, { nickname, username, userId }: SavedAccount): string {
  // Uses `||` and not `??` because a missing text is stored as an empty string. Without a nickname
  // the username is shown, and without both the word for "account" with the id.
  return nickname || username || `${accountText(texts, "account")} ${userId}`;
}

/**
 * An ended session gets its own text because trying again won't help; the person has to sign in to
 * that account anew.
 */
function switchErrorText(texts: NimbrelPagesLocalizations, error: unknown): string {
  if (isSessionOver(error)) {
    return texts.pick(
      "这个账号的登录已过期, 请重新登录。",
      "這個帳號的登入已過期, 請重新登入。",
      "That account's sign-in has expired. Sign in to it again.",
    );
  }
  return actionErrorText(texts, error);
}

function removalQuestion(texts: NimbrelPagesLocalizations, name: string, unsynced: number): string {
  const question = texts.pick(
    `从本机移除 ${name}? 再次使用时需要重新登录。`,
    `從本機移除 ${name}? 再次使用時需要重新登入。`,
    `Remove ${name} from this device? You will need to sign in again to use it.`,
  );
  // With nothing unsynced the question stands alone. One bookmark gives "1 bookmark has not synced
  // yet" and three give "3 bookmarks have not synced yet"; only the English text needs this
  // distinction.
  if (unsynced < 1) return question;
  const count = unsynced === 1 ? "1 bookmark has" : `${unsynced} bookmarks have`;
  const warning = texts.pick(
    `有 ${unsynced} 条书签尚未同步, 移除后会丢失`,
    `有 ${unsynced} 條書籤尚未同步, 移除後會丟失`,
    `${count} not synced yet and will be lost if you remove this account`,
  );
  return `${question}\n\n${warning}`;
}

function stillSignedInText(texts: NimbrelPagesLocalizations, name: string): string {
  return texts.pick(
    `已从本机移除 ${name}, 但服务器未能将它退出登录。登录状态可能仍然有效, 可以在「登录设备」里移除本机`,
    `已從本機移除 ${name}, 但伺服器未能將它登出。登入狀態可能仍然有效, 可以在「登入裝置」裡移除本機`,
    `${name} was removed from this device, but the server could not sign it out. ` +
      "Its login on this device may still be valid; you can kick it out under signed-in devices",
  );
}
