/*
 * Holds two form pages, one that links or replaces an email address or phone number and one that
 * unlinks it, along with the wording for both kinds of address. Each page collects a proof of
 * identity, checks its fields locally through `form.show`, and calls the server inside `form.run`
 * only when nothing is wrong. Success closes the page with a result for the screen that opened it.
 * Failures are sorted by error code, so that the message lands on the field that caused it where
 * that can be known, and otherwise on the form as a whole.
 */
import { hasErrorCode } from "../backend/api-exception.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { AccountField, CodeField, FieldGroup, FormError, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import type { AccountProfileApi, IdentityKind } from "./account-profile-api.ts";
import { closePage } from "./account-route.tsx";
import { accountText } from "./account-texts.ts";
import { ReauthField, reauthError } from "./reauth-field.tsx";
import { reauthProofFrom } from "./reauth-proof.ts";
import { isValidEmailOrPhone } from "./sign-in-targets.ts";

/** How the unlinking of an address has ended: "notBound" when it wasn't linked any more. */
export type UnbindOutcome = "done" | "notBound" | "lastIdentity";

/** Links an email address or a phone number, in place of the linked one if there is one. Closes with true then. */
export function LinkIdentityPage(props: {
  api: AccountProfileApi;
  kind: IdentityKind;
  /**
   * Null when the proof is the current password. Otherwise it is the already linked address whose
   * code serves as the proof, and the page then asks for two codes. `explain` depends on this
   * difference.
   */
  verifierTarget: string | null;
  /**
   * Changes only the title and the field's label. The request is the same for a first address and
   * for a replacement.
   */
  changeMode: boolean;
}) {
  const { api, kind, verifierTarget, changeMode } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const form = useAccountForm(() => ({ target: "", code: "", proof: "" }));
  const words = wordsFor(texts, kind);

  // Checks the address alone, because the code and the proof can't be filled in yet. Null means
  // that no code was requested; otherwise the result is the number of seconds the server wants
  // between two sendings.
  async function requestCode(): Promise<number | null> {
    const target = form.fields.target.value.trim();
    if (!form.show({ target: linkTargetError(texts, kind, target) })) return null;
    return (await api.requestAccountCode("bind", target)).resendAfterSeconds;
  }

  async function link() {
    // Read again and trimmed just as in `requestCode`, so that spaces around the address can't
    // make it differ from the one that the code was sent to.
    const target = form.fields.target.value.trim();
    const code = form.fields.code.value.trim();
    const proof = reauthProofFrom(verifierTarget, form.fields.proof.value);
    // All three checks go into one call, so the person sees every mistake at once instead of one
    // for each press.
    const isRight = form.show({
      target: linkTargetError(texts, kind, target),
      code: code === "" ? accountText(texts, "enterCode") : null,
      proof: reauthError(texts, verifierTarget, proof),
    });
    // `linkIdentity` needs a real proof, so the second test also rules out null for the type
    // checker.
    if (!isRight || !proof) return;
    await form.run(async () => {
      await api.linkIdentity(code, proof, target);
      closePage(context, true);
    }, explain);
  }

  // Turns a failed request into messages keyed by field. The same code can mean different things:
  // "invalid_code" belongs to the code field when the proof is a password, but to the whole form
  // when the proof is a code as well.
  function explain(error: unknown) {
    const text = actionErrorText(texts, error);
    // Comes first because it concerns the new address, whichever kind of proof was given.
    if (hasErrorCode(error, "identity_taken")) return { target: text };
    if (verifierTarget === null) {
      if (hasErrorCode(error, "invalid_credentials")) return { proof: accountText(texts, "currentPasswordWrong") };
      // With a password as proof the page has just one code, so both of these errors must be about
      // that one.
      if (hasErrorCode(error, "invalid_code", "too_many_attempts")) return { code: text };
    } else if (hasErrorCode(error, "invalid_code")) {
      // The server doesn't say which of the two codes is wrong.
      return {
        form: texts.pick(
          "有一个验证码错误或已过期。请检查发送到新地址的验证码和身份验证码。",
          "有一個驗證碼錯誤或已過期。請檢查傳送到新地址的驗證碼和身分驗證碼。",
          "A code is wrong or has expired. Check the code sent to the new address and the confirmation code.",
        ),
      };
    }
    // Also reached by "too_many_attempts" when the proof is a code, since that error doesn't tell
    // which code it is about either.
    return { form: text };
  }
  return (
    <NPageScaffold title={changeMode ? words.change : words.link}>
      <div className={pages.form}>
        <FieldGroup>
          <AccountField
            form={form}
            name="target"
            label={changeMode ? words.newAddress : words.address}
            note={kind === "phone" ? words.rule : null}
            keyboard={kind}
            autofill={kind === "email" ? "email" : "tel"}
            inputAction="next"
          />
          <CodeField
            form={form}
            name="code"
            sentTo={form.fields.target}
            label={texts.pick("发送到新地址的验证码", "傳送到新地址的驗證碼", "Code sent to the new address")}
            textInputAction="next"
            request={requestCode}
          />
          <ReauthField api={api} verifierTarget={verifierTarget} form={form} purpose="reauth" onSubmitted={link} />
          <FormError form={form} />
          <NActionButton label={texts.pick("绑定", "綁定", "Link")} filled busy={form.busy} onPressed={link} />
        </FieldGroup>
        <p className={pages.note}>{accountText(texts, "otherDevicesSignOut")}</p>
      </div>
    </NPageScaffold>
  );
}

/** Takes an address from the account. Closes with an `UnbindOutcome`, or without one when the person leaves. */
export function UnlinkIdentityPage(props: {
  api: AccountProfileApi;
  kind: IdentityKind;
  target: string;
  /**
   * The address that receives the code for the proof. It may be the very address being unlinked,
   * or the other one that is linked.
   */
  codeTarget: string;
}) {
  const { api, kind, target, codeTarget } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const form = useAccountForm(() => ({ proof: "" }));
  // Narrows what the page may close with to `UnbindOutcome`, which is the type that the opener
  // expects from its `push`.
  const close = (outcome: UnbindOutcome) => closePage(context, outcome);

  async function unlink() {
    const proof = reauthProofFrom(codeTarget, form.fields.proof.value);
    if (!form.show({ proof: reauthError(texts, codeTarget, proof) }) || !proof) return;
    await form.run(
      async () => {
        await api.unlinkIdentity(kind, proof);
        close("done");
      },
      (error) => {
        // For this error and the next one there is nothing left to correct on this page, so it
        // closes and leaves the explanation to the opener. The code below still runs and returns a
        // message for the form.
        if (hasErrorCode(error, "not_found")) close("notBound");
        if (hasErrorCode(error, "last_identity")) close("lastIdentity");
        // After too many attempts the typed code is emptied, while a code that is merely wrong
        // stays in the field to be corrected.
        if (hasErrorCode(error, "too_many_attempts")) form.fields.proof.value = "";
        const isCodeWrong = hasErrorCode(error, "invalid_code", "too_many_attempts");
        // The computed key picks the place of the message: "invalid_code" gives `{ proof: … }`,
        // and a failure with neither of the two codes gives `{ form: … }`.
        return { [isCodeWrong ? "proof" : "form"]: actionErrorText(texts, error) };
      },
    );
  }
  return (
    <NPageScaffold title={wordsFor(texts, kind).unlink}>
      <div className={pages.form}>
        <NNoticeBanner icon={glyphs.info} tone="neutral" message={unlinkWarning(texts, target)} />
        <FieldGroup>
          <ReauthField api={api} verifierTarget={codeTarget} form={form} purpose="reauth" onSubmitted={unlink} />
          <FormError form={form} />
          <NActionButton label={texts.pick("解绑", "解除綁定", "Unlink")} filled busy={form.busy} onPressed={unlink} />
        </FieldGroup>
        <p className={pages.note}>{accountText(texts, "otherDevicesSignOut")}</p>
      </div>
    </NPageScaffold>
  );
}

/**
 * Exported because the warning appears twice: in the dialog before a code target is chosen, and
 * again as the banner on the unlink page.
 */
export function unlinkWarning(texts: NimbrelPagesLocalizations, target: string): string {
  return texts.pick(
    `解绑后不能再用 ${target} 登录或找回密码。`,
    `解除綁定後不能再用 ${target} 登入或找回密碼。`,
    `After unlinking you can't sign in or recover your password with ${target}.`,
  );
}

/** Stricter than the sign-in: a typing error here would lock the person out. */
function linkTargetError(texts: NimbrelPagesLocalizations, kind: IdentityKind, target: string): string | null {
  const isValid =
    kind === "email" ? /^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(target) : !target.includes("@") && isValidEmailOrPhone(target);
  return isValid ? null : wordsFor(texts, kind).rule;
}

/** What the account's screens call an address of this kind, and what can be done with it. */
export function wordsFor(texts: NimbrelPagesLocalizations, kind: IdentityKind) {
  // `rule` serves as the error text for both kinds, and for phone numbers also as the note under
  // the field. `linked` and `unlinked` are shown as toasts by the screen that opens these pages,
  // so both branches must keep the same keys.
  return kind === "email"
    ? {
        address: texts.pick("邮箱", "信箱", "Email"),
        newAddress: texts.pick("新邮箱", "新信箱", "New email"),
        rule: texts.pick("请输入有效的邮箱地址", "請輸入有效的信箱地址", "Enter a valid email address"),
        link: texts.pick("绑定邮箱", "綁定信箱", "Link email"),
        linked: texts.pick("邮箱已绑定", "信箱已綁定", "Email linked"),
        change: texts.pick("更换邮箱", "更換信箱", "Change email"),
        unlink: texts.pick("解绑邮箱", "解除綁定信箱", "Unlink email"),
        unlinked: texts.pick(
          "邮箱已解绑。其他设备已退出登录",
          "信箱已解除綁定。其他裝置已退出登入",
          "Email unlinked. Other devices have been signed out",
        ),
      }
    : {
        address: texts.pick("手机号", "手機號碼", "Phone number"),
        newAddress: texts.pick("新手机号", "新手機號碼", "New phone number"),
        rule: texts.pick(
          "请带上国家或地区代码, 例如 +8613800000000",
          "請帶上國家或地區代碼, 例如 +8613800000000",
          "Include the country code, e.g. +8613800000000",
        ),
        link: texts.pick("绑定手机", "綁定手機", "Link phone"),
        linked: texts.pick("手机已绑定", "手機已綁定", "Phone linked"),
        change: texts.pick("更换手机", "更換手機", "Change phone"),
        unlink: texts.pick("解绑手机", "解除綁定手機", "Unlink phone"),
        unlinked: texts.pick(
          "手机已解绑。其他设备已退出登录",
          "手機已解除綁定。其他裝置已退出登入",
          "Phone unlinked. Other devices have been signed out",
        ),
      };
}
