import { type ComponentProps, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { ApiException } from "../backend/api-exception.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NCodeField } from "../kit/content/controls/code-field.tsx";
import { NTextField } from "../kit/content/controls/text-field.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import { actionErrorText, resendDelayFromError } from "./account-error-texts.ts";
import styles from "./account-fields.module.css";
import { AccountForm, type FormErrors } from "./account-form.ts";

/** A form that belongs to the component, which is drawn again whenever the form changes. */
export function useAccountForm<Field extends string>(texts: () => Readonly<Record<Field, string>>): AccountForm<Field> {
  return useNotifier(useOwned(() => new AccountForm(texts())));
}

/**
 * Fields that belong together: a password manager fills them in and offers to keep them. `username` tells the
 * password manager whose password it is, where no field does.
 */
export function FieldGroup({ username, children }: { username?: string | undefined; children: ReactNode }) {
  return (
    <form className={styles.group} noValidate onSubmit={(event) => event.preventDefault()}>
      {username && <input hidden readOnly autoComplete="username" value={username} />}
      {children}
    </form>
  );
}

interface FieldOfForm<Field extends string> {
  readonly form: AccountForm<Field>;
  readonly name: Field;
}

/** An `error` takes the place of the one that the form has for this field. */
type FieldProps = Omit<ComponentProps<typeof NTextField>, "controller" | "ref">;

export function AccountField<Field extends string>({ form, name, ...field }: FieldOfForm<Field> & FieldProps) {
  const input = useFocusWhenWrong(form);
  return (
    <NTextField ref={input} controller={form.fields[name]} error={form.errorOf(name)} enabled={!form.busy} {...field} />
  );
}

/** Gives the first wrong field the focus whenever the form was refused. */
function useFocusWhenWrong({ refusals }: { readonly refusals: number }): RefObject<HTMLInputElement | null> {
  const input = useRef<HTMLInputElement>(null);
  const seen = useRef(refusals);
  useEffect(() => {
    if (refusals === seen.current) return;
    seen.current = refusals;
    const field = input.current!;
    const firstWrong = (field.form ?? document).querySelector('input[aria-invalid="true"]');
    if (field === firstWrong) field.focus();
  }, [refusals]);
  return input;
}

/** Hides what is typed, as long as the person doesn't want to see it. */
export function PasswordField<Field extends string>(
  props: FieldOfForm<Field> & Omit<FieldProps, "obscure" | "trailing"> & { autofill: `${"current" | "new"}-password` },
) {
  const texts = pagesLocalizationsOf(useUiContext());
  const [visible, setVisible] = useState(false);
  const label = visible
    ? texts.pick("隐藏密码", "隱藏密碼", "Hide password")
    : texts.pick("显示密码", "顯示密碼", "Show password");
  const toggle = () => setVisible(!visible);
  return (
    <AccountField
      {...props}
      obscure={!visible}
      trailing={<NToolbarButton icon={visible ? glyphs.eyeOff : glyphs.eye} label={label} onPressed={toggle} />}
    />
  );
}

/**
 * Takes a code, and has one sent with `request`: it answers after how many seconds one may ask again, or null when
 * there was nothing to send.
 */
export function CodeField<Field extends string>(
  props: FieldOfForm<Field> & { request: () => Promise<number | null> } & Pick<
      ComponentProps<typeof NCodeField>,
      "sentTo" | "label" | "note" | "errorText" | "onSubmitted" | "textInputAction"
    >,
) {
  const { form, name, request, ...field } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const input = useFocusWhenWrong(form);
  const [wasSent, setWasSent] = useState(false);

  async function requestCode(): Promise<number | null> {
    setWasSent(false);
    try {
      const seconds = await request();
      if (seconds === null || !context.mounted) return seconds;
      setWasSent(true);
      // Doesn't take the focus from another field, where the person may be typing already.
      if (!(document.activeElement instanceof HTMLInputElement)) input.current?.focus();
      return seconds;
    } catch (error) {
      form.show({ form: actionErrorText(texts, error) } as FormErrors<Field>);
      return error instanceof ApiException ? resendDelayFromError(error) : null;
    }
  }
  return (
    <div>
      <NCodeField
        ref={input}
        controller={form.fields[name]}
        errorText={form.errorOf(name)}
        enabled={!form.busy}
        requestLabel={texts.pick("获取验证码", "獲取驗證碼", "Get code")}
        resendLabel={(seconds) => texts.resendIn(seconds)}
        onRequestCode={requestCode}
        {...field}
      />
      <span role="status" className={styles.unseen}>
        {wasSent && texts.pick("验证码已发送", "驗證碼已傳送", "Code sent")}
      </span>
    </div>
  );
}

/** Shows the error that belongs to no single field. */
export function FormError<Field extends string>({ form }: { form: AccountForm<Field> }) {
  const error = form.errorOf("form");
  return (
    <div role="alert" className={styles.error}>
      {error && <NNoticeBanner message={error} icon={glyphs.alertCircle} tone="danger" />}
    </div>
  );
}
