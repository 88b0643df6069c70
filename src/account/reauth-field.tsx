/*
 * Renders the one field in which an account's owner confirms a sensitive change, and words the
 * error for when it is empty. Whether `verifierTarget` is null decides everything: the kind of
 * field, its note and the error text. Both kinds write to the form's "proof" field, so a form
 * needs no knowledge of which one is shown.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { CodeField, PasswordField } from "./account-fields.tsx";
import type { AccountForm } from "./account-form.ts";
import type { AccountProfileApi, CodePurpose } from "./account-profile-api.ts";
import { accountText } from "./account-texts.ts";
import type { ReauthProof } from "./reauth-proof.ts";
import { maskTarget } from "./sign-in-targets.ts";

/**
 * Takes what proves that it is the account's owner: a code that goes to `verifierTarget`, or without one the
 * password. `reauthProofFrom` makes the proof of it.
 */
export function ReauthField(props: {
  /**
   * Used only to request a code; the password variant makes no request from here.
   */
  api: AccountProfileApi;
  verifierTarget: string | null;
  form: AccountForm<"proof">;
  /**
   * Goes along with the request for a code, so it has no effect when a password is asked for.
   */
  purpose: Exclude<CodePurpose, "bind">;
  onSubmitted?: () => unknown;
}) {
  const { api, verifierTarget, form, purpose, onSubmitted } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  if (verifierTarget === null) {
    return (
      <PasswordField
        form={form}
        name="proof"
        label={accountText(texts, "currentPassword")}
        note={texts.pick(
          "验证身份: 请输入当前密码",
          "驗證身分: 請輸入目前的密碼",
          "Confirm it's you: enter your current password",
        )}
        autofill="current-password"
        inputAction="next"
        onSubmitted={onSubmitted}
      />
    );
  }
  // The masked form is for display only. The request below has to send the full `verifierTarget`.
  const target = maskTarget(verifierTarget);
  return (
    <CodeField
      form={form}
      name="proof"
      label={texts.pick("身份验证码", "身分驗證碼", "Confirmation code")}
      note={texts.pick(
        `验证身份: 验证码发送到 ${target}`,
        `驗證身分: 驗證碼傳送到 ${target}`,
        `Confirm it's you: the code goes to ${target}`,
      )}
      textInputAction="next"
      onSubmitted={onSubmitted}
      request={async () => (await api.requestAccountCode(purpose, verifierTarget)).resendAfterSeconds}
    />
  );
}

/** What to say when there is no proof. */
export function reauthError(
  texts: NimbrelPagesLocalizations,
  verifierTarget: string | null,
  proof: ReauthProof | null,
): string | null {
  // Makes the same null check as the field, so that the message names what the person was asked
  // for.
  return proof ? null : accountText(texts, verifierTarget === null ? "enterPassword" : "enterCode");
}
