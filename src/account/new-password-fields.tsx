/*
 * Provides the two fields for a new password and the check that goes with them, shared by the
 * pages that change and set a password. The fields only edit the form; the page calls
 * `newPasswordErrors` itself when it saves.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { PasswordField } from "./account-fields.tsx";
import type { AccountForm } from "./account-form.ts";
import { isValidPasswordLength } from "./account-profile-api.ts";
import { accountText } from "./account-texts.ts";

/**
 * The form needs at least these two field names, which the inputs below use as their `name`.
 */
type NewPasswordForm = AccountForm<"password" | "again">;

/** A new password, typed twice. */
export function NewPasswordFields({ form, onSubmitted }: { form: NewPasswordForm; onSubmitted: () => unknown }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <>
      <PasswordField
        form={form}
        name="password"
        label={accountText(texts, "newPassword")}
        note={accountText(texts, "passwordRule")}
        autofill="new-password"
        inputAction="next"
      />
      <PasswordField
        form={form}
        name="again"
        label={texts.pick("确认新密码", "確認新密碼", "Confirm new password")}
        autofill="new-password"
        inputAction="done"
        onSubmitted={onSubmitted}
      />
    </>
  );
}

/**
 * Gives null for each field that is right. Nothing is trimmed, so "secret1 " and "secret1" count
 * as different, and a page may add its own errors to the result before showing it.
 */
export function newPasswordErrors(texts: NimbrelPagesLocalizations, { fields }: NewPasswordForm) {
  const password = fields.password.value;
  return {
    password: isValidPasswordLength(password) ? null : accountText(texts, "passwordRule"),
    again:
      fields.again.value === password
        ? null
        : texts.pick("两次输入的密码不一致", "兩次輸入的密碼不一致", "The two passwords don't match"),
  };
}
