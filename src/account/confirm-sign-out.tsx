import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { AccountManager } from "./account-manager.ts";
import { accountText } from "./account-texts.ts";
import { CredentialList } from "./credential-row.tsx";

/** Asks whether to sign out. Whoever could never come back sees now what leads there. */
export async function confirmSignOut(context: UiContext, manager: AccountManager): Promise<boolean> {
  const texts = pagesLocalizationsOf(context);
  const wayBack = await manager.onlyWayBack();
  const question = texts.pick("确定退出登录?", "確定退出登入?", "Sign out?");
  return showConfirmDialog(context, wayBack ? `${question}\n\n${onlyWayBackText(texts)}` : question, {
    confirmLabel: accountText(texts, "signOut"),
    details: wayBack && <CredentialList account={wayBack} secret={false} />,
  });
}

export function onlyWayBackText(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "这个账号没有绑定邮箱或手机号。只有这个用户名和密码能让你再次登录, 请先记下来:",
    "這個帳號沒有綁定信箱或手機號碼。只有這個使用者名稱和密碼能讓你再次登入, 請先記下來:",
    "This account has no email or phone number. This username and password are the only way back to it, " +
      "so write them down first:",
  );
}
