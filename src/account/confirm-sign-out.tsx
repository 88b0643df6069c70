import { useEffect, useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { AccountManager, Credentials } from "./account-manager.ts";
import pages from "./account-pages.module.css";
import { accountText } from "./account-texts.ts";
import { CredentialList } from "./credential-row.tsx";

/** Asks whether to sign out. Shows the name and password if they are the only way back to the account. */
export function confirmSignOut(context: UiContext, manager: AccountManager): Promise<boolean> {
  const texts = pagesLocalizationsOf(context);
  return showConfirmDialog(context, texts.pick("确定退出登录?", "確定退出登入?", "Sign out?"), {
    confirmLabel: accountText(texts, "signOut"),
    details: <WayBack manager={manager} />,
  });
}

/** Reads the password after the dialog has opened: while one waits for a dialog, a second press opens another. */
function WayBack({ manager }: { manager: AccountManager }) {
  const context = useUiContext();
  const [account, setAccount] = useState<Credentials | null>(null);
  useEffect(() => logFailure(manager.onlyWayBack().then(setAccount), "way back: "), [manager]);
  if (!account) return null;
  return (
    <>
      <p className={pages.text}>{onlyWayBackText(pagesLocalizationsOf(context))}</p>
      <CredentialList account={account} secret={false} />
    </>
  );
}

export function onlyWayBackText(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "这个账号没有绑定邮箱或手机号。只有这个用户名和密码能让你再次登录, 请先记下来:",
    "這個帳號沒有綁定信箱或手機號碼。只有這個使用者名稱和密碼能讓你再次登入, 請先記下來:",
    "This account has no email or phone number. This username and password are the only way back to it, " +
      "so write them down first:",
  );
}
