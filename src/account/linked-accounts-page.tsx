/*
 * Lists the account's username, email address, phone number and password, and opens the pages that
 * change them or delete the account. One load fetches the security profile and any stored
 * generated password, and the handlers work on the profile that was shown when a row was tapped.
 * Each handler that changes a credential pushes a page and waits for its result: success shows a
 * toast and reloads, while leaving without a result looks at the server's state again. Unlinking
 * takes more steps, with a local check, a confirmation and a choice of where the code goes before
 * its page opens.
 */
import { useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import {
  AccountProfileApi,
  type AccountSecurityProfile,
  canUnlink,
  type IdentityKind,
  verifierTargetOf,
} from "./account-profile-api.ts";
import { accountPage } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { CredentialRow } from "./credential-row.tsx";
import { DeleteAccountPage } from "./delete-account-page.tsx";
import {
  LinkIdentityPage,
  type UnbindOutcome,
  UnlinkIdentityPage,
  unlinkWarning,
  wordsFor,
} from "./link-identity-page.tsx";
import { LoadedPage } from "./loaded-page.tsx";
import { PasswordPage } from "./password-page.tsx";
import { maskTarget } from "./sign-in-targets.ts";
import { useLoad } from "./use-load.tsx";

/** The ways to sign in to the account, and its end. */
export function LinkedAccountsPage() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  // Created in a state initializer, so one object lasts for as long as the page does instead of a
  // new one being made on each render.
  const [api] = useState(() => new AccountProfileApi(manager.client));
  const load = useLoad(async () => {
    // Taken before the requests, so the password looked up below belongs to the account that this
    // load began with. Without tokens the id is 0.
    const userId = manager.tokens?.userId ?? 0n;
    // Other screens show the address, too, and a generated password that was changed is forgotten with this.
    const [profile] = await Promise.all([api.fetchSecurityProfile(), manager.refreshProfile()]);
    // Must come after the refresh above, which may forget the generated password. Read together
    // with it, this could still return a password that no longer works.
    return { profile, generatedPassword: await manager.storedGeneratedPassword(userId) };
  });

  // Runs after a pushed page has closed, when this page may be gone as well; then there is neither
  // a toast nor a reload.
  function succeed(text: string) {
    if (!context.mounted) return;
    showToast(context, text, { tone: "success" });
    load.reload();
  }

  /** Whoever leaves after a failure may have reached the server all the same: only its answer got lost. */
  async function lookAgain() {
    if (context.mounted) await load.refresh();
  }

  async function changePassword(profile: AccountSecurityProfile) {
    const { hasPassword } = profile;
    // Fixed before the page opens. `onChanged` may run after the person has left, and it must
    // still forget the password of the account that was changed, not of whichever is signed in by
    // then.
    const userId = manager.tokens?.userId ?? 0n;
    const name = hasPassword ? "account/change_password" : "account/set_password";
    const page = (
      <PasswordPage
        api={api}
        hasPassword={hasPassword}
        verifierTarget={verifierTargetOf(profile)}
        onChanged={() => manager.forgetGeneratedPassword(userId)}
      />
    );
    // `PasswordPage` closes with true only once the change is done. Going back gives no true, so
    // the profile is merely looked at again, without a toast.
    if (!(await context.navigator.push<boolean>(accountPage(name, page, "requiresLogin")))) return lookAgain();
    succeed(
      hasPassword
        ? texts.pick("密码已修改", "密碼已修改", "Password changed")
        : texts.pick("密码已设置", "密碼已設定", "Password set"),
    );
  }

  async function link(profile: AccountSecurityProfile, kind: IdentityKind, changeMode: boolean) {
    const page = (
      <LinkIdentityPage api={api} kind={kind} verifierTarget={verifierTargetOf(profile)} changeMode={changeMode} />
    );
    const linked = await context.navigator.push<boolean>(accountPage(`account/bind_${kind}`, page, "requiresLogin"));
    if (linked) succeed(wordsFor(texts, kind).linked);
    else await lookAgain();
  }

  async function manageIdentity(profile: AccountSecurityProfile, kind: IdentityKind) {
    const target = profile[kind];
    // An empty text means that nothing of this kind is linked. There is nothing to change or
    // unlink then, so the sheet is skipped and the link page opens at once.
    if (target === "") return link(profile, kind, false);
    const { change, unlink } = wordsFor(texts, kind);
    const options = [
      ["change", change],
      ["unbind", unlink],
    ] as const;
    const choice = await showChoiceSheet<"change" | "unbind" | null>(context, options, null, target);
    // The choice is null when the sheet is dismissed, and this page may have closed while the
    // sheet was open.
    if (!choice || !context.mounted) return;
    if (choice === "change") await link(profile, kind, true);
    else await unbind(profile, kind);
  }

  // Each step can end the process: the local check, the confirmation, the choice of a code target
  // and then the page. The server is asked to unlink only on that last page.
  async function unbind(profile: AccountSecurityProfile, kind: IdentityKind) {
    const target = profile[kind];
    const words = wordsFor(texts, kind);
    const fail = (text: string) => showToast(context, text, { tone: "error" });
    // Judged by the loaded profile, which spares the person the dialogs. The profile may be out of
    // date, so the server can still refuse, and that arrives below as "lastIdentity".
    if (!canUnlink(profile, kind)) return fail(accountText(texts, "lastWayToSignIn"));
    const options = { title: words.unlink, confirmLabel: texts.pick("解绑", "解除綁定", "Unlink") };
    if (!(await showConfirmDialog(context, unlinkWarning(texts, target), options)) || !context.mounted) return;
    const codeTarget = await chooseCodeTarget(profile);
    // Covers a dismissed sheet as well as an empty text, which is what `chooseCodeTarget` returns
    // when no address is linked.
    if (!codeTarget || !context.mounted) return;
    const page = <UnlinkIdentityPage api={api} kind={kind} target={target} codeTarget={codeTarget} />;
    const name = `account/unbind_${kind}`;
    const outcome = await context.navigator.push<UnbindOutcome>(accountPage(name, page, "requiresLogin"));
    // Without an outcome the person went back, perhaps after a request whose answer was lost.
    if (!outcome || !context.mounted) return lookAgain();
    if (outcome === "done") return succeed(words.unlinked);
    // Only "lastIdentity" and "notBound" get this far. Both are shown as errors, though "notBound"
    // means that the address was already gone.
    fail(
      outcome === "lastIdentity"
        ? accountText(texts, "lastWayToSignIn")
        : texts.pick(
            "这种登录方式已解绑, 列表已刷新",
            "這種登入方式已解除綁定, 清單已更新",
            "This sign-in method is no longer linked. Refreshed",
          ),
    );
    // Either outcome shows that the list on screen no longer matches the server, so it is loaded
    // again after the toast.
    load.reload();
  }

  async function chooseCodeTarget({ email, phone }: AccountSecurityProfile): Promise<string | null | undefined> {
    if (email === "" || phone === "") return email || phone;
    const options = [email, phone].map((target) => [target, maskTarget(target)] as const);
    const title = texts.pick("验证码发送到哪里", "驗證碼傳送到哪裡", "Where to send the code");
    return showChoiceSheet<string | null>(context, options, null, title);
  }

  const notLinked = texts.pick("未绑定", "未綁定", "Not linked");
  return (
    <LoadedPage title={accountText(texts, "security")} load={load}>
      {({ profile, generatedPassword }) => (
        <>
          <NListGroup>
            {profile.username && (
              <CredentialRow
                value={profile.username}
                label={accountText(texts, "username")}
                icon={glyphs.user}
                hue="pink"
              />
            )}
            <NInfoRow
              title={wordsFor(texts, "email").address}
              subtitle={profile.email || notLinked}
              icon={glyphs.mail}
              hue="purple"
              chevron
              onTap={() => manageIdentity(profile, "email")}
            />
            <NInfoRow
              title={wordsFor(texts, "phone").address}
              subtitle={profile.phone || notLinked}
              icon={glyphs.smartphone}
              hue="blue"
              chevron
              onTap={() => manageIdentity(profile, "phone")}
            />
            <NInfoRow
              title={accountText(texts, profile.hasPassword ? "changePassword" : "setPassword")}
              subtitle={
                profile.hasPassword
                  ? null
                  : texts.pick("设置后可以用密码登录", "設定後可以用密碼登入", "Lets you sign in with a password")
              }
              icon={glyphs.lock}
              hue="cyan"
              chevron
              onTap={() => changePassword(profile)}
            />
            {generatedPassword !== null && (
              <CredentialRow
                value={generatedPassword}
                label={accountText(texts, "password")}
                secret
                icon={glyphs.key}
                hue="cyan"
              />
            )}
          </NListGroup>
          <NListGroup>
            <NInfoRow
              title={accountText(texts, "deleteAccount")}
              icon={glyphs.trash2}
              hue="pink"
              chevron
              onTap={() => {
                // The proof target comes from the same profile as for the other pages. Nothing is
                // reloaded here when the deletion page closes.
                const page = <DeleteAccountPage verifierTarget={verifierTargetOf(profile)} />;
                return pushPage(context, accountPage("account/cancel", page, "requiresLogin"));
              }}
            />
          </NListGroup>
        </>
      )}
    </LoadedPage>
  );
}
