/*
 * Sets a new password with a code that was sent to the account's email or phone. The person first
 * requests the code, which needs a valid target, and then submits the code and the password typed
 * twice; the target is read from the form again at that point. The reset runs through `once`,
 * where a sign-in with the new password serves as confirmation when the code is refused. The value
 * the page closes with depends on whether somebody is signed in afterwards.
 */
import { useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { AccountField, CodeField, FieldGroup, FormError, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import type { AccountProfileApi } from "./account-profile-api.ts";
import { closePage, isPageOpen } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { NewPasswordFields, newPasswordErrors } from "./new-password-fields.tsx";
import { isValidEmailOrPhone } from "./sign-in-targets.ts";
import { useOnce } from "./use-once.tsx";

/** The way back to an account whose password is forgotten. Closes with true when one can sign in with a new one. */
export function ResetPasswordPage({ api }: { api: AccountProfileApi }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const form = useAccountForm(() => ({ target: "", code: "", password: "", again: "" }));
  // The target as the reply to the request names it, kept apart from the field so that the note
  // doesn't change while someone edits the input.
  const [codeSentTo, setCodeSentTo] = useState("");
  const manager = useAccountManager();
  const once = useOnce();
  const title = texts.pick("重置密码", "重設密碼", "Reset password");

  // Reads the field on every call, because both the request for a code and the final submit need
  // the current text checked.
  const targetError = () =>
    isValidEmailOrPhone(form.fields.target.value.trim()) ? null : accountText(texts, "countryCodeRule");

  // Null means that nothing was requested because the target is invalid; a number is how many
  // seconds to wait before another code can be sent.
  async function requestCode(): Promise<number | null> {
    if (!form.show({ target: targetError() })) return null;
    const ticket = await api.requestResetCode(form.fields.target.value.trim());
    // The reply may come after the page is gone. The note is then skipped, but the waiting time is
    // still returned.
    if (context.mounted) setCodeSentTo(ticket.target);
    return ticket.resendAfterSeconds;
  }

  async function reset() {
    const code = form.fields.code.value.trim();
    // The target is checked again because it can be edited after the code was sent. All errors go
    // into one call, so that they are reported together.
    const isRight = form.show({
      target: targetError(),
      code: code === "" ? accountText(texts, "enterCode") : null,
      ...newPasswordErrors(texts, form),
    });
    if (!isRight) return;
    const password = form.fields.password.value;
    const target = form.fields.target.value.trim();
    await form.run(
      async () => {
        // Any change to the target, the code or the password gives a new key and so a new attempt.
        await once(`${target} ${code} ${password}`, {
          // The arguments are all strings in the order code, password, target, which differs from
          // the key above; the compiler would not notice a swap.
          work: () => api.resetPassword(code, password, target),
          refusal: "invalid_code",
          // A code that an earlier attempt has used up can be refused although the password was
          // changed. A sign-in with the new password succeeds only if it is in force, and it
          // leaves the person signed in.
          confirm: () => manager.signInWithPassword(target, password, () => isPageOpen(context)),
        });
        // True when nobody is signed in, so the sign-in is still to be done after a plain reset.
        // It is false when the confirming sign-in has already set a current user.
        closePage(context, manager.currentUser.value === null);
      },
      (error) => ({ form: actionErrorText(texts, error) }),
    );
  }
  return (
    <NPageScaffold title={title}>
      <div className={pages.form}>
        <p className={pages.text}>
          {texts.pick(
            "输入账号绑定的邮箱或手机号, 我们会发送验证码。",
            "輸入帳號綁定的信箱或手機號碼, 我們會傳送驗證碼。",
            "Enter the email or phone number linked to your account and we will send a code.",
          )}
        </p>
        <FieldGroup>
          <AccountField
            form={form}
            name="target"
            label={accountText(texts, "emailOrPhone")}
            keyboard="email"
            autofill="email"
            inputAction="next"
          />
          <CodeField
            form={form}
            name="code"
            sentTo={form.fields.target}
            label={accountText(texts, "code")}
            note={
              codeSentTo &&
              texts.pick(`验证码已发送到 ${codeSentTo}`, `驗證碼已傳送到 ${codeSentTo}`, `Code sent to ${codeSentTo}`)
            }
            textInputAction="next"
            request={requestCode}
          />
          <NewPasswordFields form={form} onSubmitted={reset} />
          <FormError form={form} />
          <NActionButton label={title} filled busy={form.busy} onPressed={reset} />
        </FieldGroup>
        <p className={pages.note}>{accountText(texts, "otherDevicesSignOut")}</p>
      </div>
    </NPageScaffold>
  );
}
