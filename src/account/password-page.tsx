/*
 * Offers one of two forms, depending on whether the account already has a password: one asks for
 * the current password, the other for a proof of identity. Both check all their fields first and
 * then save inside `form.run`. After the server has accepted the password they wait for
 * `onChanged` and only then close with true, so the opener's follow-up work starts from a finished
 * change.
 */
import { hasErrorCode } from "../backend/api-exception.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { FieldGroup, FormError, PasswordField, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import type { AccountProfileApi } from "./account-profile-api.ts";
import { closePage } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { NewPasswordFields, newPasswordErrors } from "./new-password-fields.tsx";
import { ReauthField, reauthError } from "./reauth-field.tsx";
import { reauthProofFrom } from "./reauth-proof.ts";
import { useOnce } from "./use-once.tsx";

interface PasswordPageProps {
  readonly api: AccountProfileApi;
  /**
   * Used only when setting a first password. A change is proved by the current password instead.
   */
  readonly verifierTarget: string | null;
  /** Runs once the server has the new password, also when the person has left by then. */
  readonly onChanged: () => Promise<void>;
}

/** Changes the account's password, or gives it its first. Closes with true when that is done. */
export function PasswordPage({ hasPassword, ...props }: PasswordPageProps & { hasPassword: boolean }) {
  return hasPassword ? <ChangePasswordPage {...props} /> : <SetPasswordPage {...props} />;
}

function ChangePasswordPage({ api, onChanged }: PasswordPageProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const username = useAccountManager().currentUser.value?.signInLabel;
  const form = useAccountForm(() => ({ current: "", password: "", again: "" }));
  const once = useOnce();

  async function save() {
    const { current, password } = form.fields;
    const errors = newPasswordErrors(texts, form);
    // The test for an empty text keeps two blank fields from being reported as the same password;
    // a blank current password gets its own message below.
    if (current.value !== "" && current.value === password.value) {
      errors.password = texts.pick(
        "新密码不能和当前密码相同",
        "新密碼不能和目前的密碼相同",
        "The new password must differ from the current one",
      );
    }
    const missing = current.value === "" ? accountText(texts, "enterPassword") : null;
    // `newPasswordErrors` doesn't know the current password field, so its message is added here
    // and all three are shown together.
    if (!form.show({ ...errors, current: missing })) return;
    await form.run(
      async () => {
        // A refusal has two possible causes: the current password is wrong, or an earlier try went
        // through and only its answer got lost. In the second case the account already has the new
        // password, so the old one no longer matches.
        await once(password.value, {
          work: () => api.changePassword(password.value, current.value),
          refusal: "invalid_credentials",
          // Gives the new password as the current one, too. The server can accept that only if the
          // change has already taken place, which tells the two causes apart.
          confirm: () => api.changePassword(password.value, password.value),
        });
        // Awaited before closing, because the opener loads its list again as soon as the page
        // closes and would otherwise still find the old generated password in storage.
        await onChanged();
        closePage(context, true);
      },
      (error) =>
        hasErrorCode(error, "invalid_credentials")
          ? { current: accountText(texts, "currentPasswordWrong") }
          : { form: actionErrorText(texts, error) },
    );
  }
  return (
    <NPageScaffold title={accountText(texts, "changePassword")}>
      <div className={pages.form}>
        <FieldGroup username={username}>
          <PasswordField
            form={form}
            name="current"
            label={accountText(texts, "currentPassword")}
            autofill="current-password"
            inputAction="next"
          />
          <NewPasswordFields form={form} onSubmitted={save} />
          <FormError form={form} />
          <NActionButton label={accountText(texts, "save")} filled busy={form.busy} onPressed={save} />
        </FieldGroup>
        <p className={pages.note}>{accountText(texts, "otherDevicesSignOut")}</p>
      </div>
    </NPageScaffold>
  );
}

/**
 * The proof field comes first and has no submit handler of its own; the form is sent from the last
 * password field or with the button.
 */
function SetPasswordPage({ api, verifierTarget, onChanged }: PasswordPageProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const username = useAccountManager().currentUser.value?.signInLabel;
  const form = useAccountForm(() => ({ proof: "", password: "", again: "" }));

  async function save() {
    const proof = reauthProofFrom(verifierTarget, form.fields.proof.value);
    // The proof is checked along with the two password fields, so that one press marks every field
    // that is wrong.
    const errors = { ...newPasswordErrors(texts, form), proof: reauthError(texts, verifierTarget, proof) };
    if (!form.show(errors) || !proof) return;
    await form.run(
      async () => {
        // The server refuses this with "invalid_credentials" when the account has a password by
        // now, perhaps set on another device. The handler below explains that at the proof field
        // and points to the other form.
        await api.setPassword(form.fields.password.value, proof);
        await onChanged();
        closePage(context, true);
      },
      (error) =>
        hasErrorCode(error, "invalid_credentials")
          ? {
              proof: texts.pick(
                "这个账号已有密码。请返回并使用「修改密码」。",
                "這個帳號已有密碼。請返回並使用「修改密碼」。",
                "This account already has a password. Go back and use Change password.",
              ),
            }
          : { form: actionErrorText(texts, error) },
    );
  }
  return (
    <NPageScaffold title={accountText(texts, "setPassword")}>
      <div className={pages.form}>
        <FieldGroup username={username}>
          <ReauthField api={api} verifierTarget={verifierTarget} form={form} purpose="reauth" />
          <NewPasswordFields form={form} onSubmitted={save} />
          <FormError form={form} />
          <NActionButton label={accountText(texts, "save")} filled busy={form.busy} onPressed={save} />
        </FieldGroup>
        <p className={pages.note}>{accountText(texts, "otherDevicesSignOut")}</p>
      </div>
    </NPageScaffold>
  );
}
