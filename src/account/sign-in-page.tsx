/*
 * Shows the ways to sign in and carries them out through the account manager. useLoginMethods
 * supplies the methods, first the remembered ones and then the server's; SignInForm derives from
 * them whether to ask for a username or an address, and for a code or a password. Code or password
 * sign-in, quick creation and registration report a new account through onNewAccount, while
 * signing in to an existing one ends without that call. Several steps can outlast the page, so
 * they check that it is still there before they touch it.
 */
import { useEffect, useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { NLoadStateView } from "../kit/shells/load-state-view.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NSegmentedTabs } from "../kit/shells/segmented-tabs.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { AccountAvatar } from "./account-avatar.tsx";
import { actionErrorText, loadErrorText } from "./account-error-texts.ts";
import { AccountField, CodeField, FieldGroup, PasswordField, useAccountForm } from "./account-fields.tsx";
import type { AccountForm } from "./account-form.ts";
import { type QuickAccount, QuickAccountNotSignedIn } from "./account-manager.ts";
import pages from "./account-pages.module.css";
import { AccountProfileApi } from "./account-profile-api.ts";
import { accountPage, isPageOpen } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import type { LoginMethods } from "./login-methods.ts";
import { openProfilePage } from "./profile-page.tsx";
import { showQuickAccountSheet } from "./quick-account-sheet.tsx";
import { RegisterPage } from "./register-page.tsx";
import { ResetPasswordPage } from "./reset-password-page.tsx";
import { SavedAccountsList } from "./saved-accounts-list.tsx";
import { SignInLynx } from "./sign-in-lynx.tsx";
import styles from "./sign-in-page.module.css";
import { isValidEmailOrPhone, isValidUsername } from "./sign-in-targets.ts";

/**
 * The ways into an account: by name, by address, by a new one. `onNewAccount` hears when this device is signed in
 * to an account that didn't exist before; by then the page has given way to the signed-in person's home.
 */
export function SignInPage({ onNewAccount }: { onNewAccount: () => void }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { methods, error, load } = useLoginMethods();
  // Held here rather than in SignInForm because the saved accounts below are disabled while this
  // form is busy.
  const form = useAccountForm(() => ({ target: "", password: "", code: "" }));
  // Methods win over an error: when the remembered ones are shown and the fetch fails, the form
  // stays usable and the failure isn't displayed. The error view needs both an error and no
  // methods.
  return (
    <div className={`${pages.page} ${styles.page}`}>
      {/* The error has a lynx of its own. */}
      {(methods || !error) && <SignInLynx />}
      {methods ? (
        <SignInForm methods={methods} form={form} onNewAccount={onNewAccount} />
      ) : (
        <div className={styles.card}>
          <NLoadStateView
            padded
            loading={!error}
            error={error ? loadErrorText(texts, error) : null}
            errorIcon={glyphs.cloudOff}
            retryHint={accountText(texts, "tapToRetry")}
            onRetry={load}
            empty={false}
            emptyIcon={glyphs.user}
            emptyText=""
            builder={() => null}
          />
        </div>
      )}
      <div className={styles.aside}>
        <SavedAccountsList confirmBeforeSwitch={false} enabled={!form.busy} />
        <NListGroup>
          <NInfoRow
            title={accountText(texts, "profile")}
            subtitle={texts.pick(
              "出生日期和 18+ 确认, 登录前保存在本机",
              "出生日期和 18+ 確認, 登入前儲存在本機",
              "Date of birth and 18+ confirmation, saved on this device until you sign in",
            )}
            leading={<AccountAvatar name="" size={36} />}
            onTap={() => openProfilePage(context)}
          />
        </NListGroup>
      </div>
    </div>
  );
}

/** The ways to sign in: those that the server offered last time, until it has answered. */
function useLoginMethods() {
  const context = useUiContext();
  const manager = useAccountManager();
  const [methods, setMethods] = useState<LoginMethods | null>(null);
  const [error, setError] = useState<unknown>(null);

  // Also serves as the retry. Clearing the error first brings back the loading state if there are
  // no methods yet.
  async function load() {
    setError(null);
    // A repeated load that already has methods skips the store.
    const cached = methods ?? (await manager.cachedLoginMethods());
    if (!context.mounted) return;
    // Keeps what is shown by now: another load may have brought the server's answer while this one
    // was reading the store, and older methods must not replace it.
    setMethods((shown) => shown ?? cached);
    try {
      // Unlike the remembered methods, the fetched ones replace whatever is shown, so the tabs and
      // fields can change under the person.
      const fetched = await manager.fetchLoginMethods();
      if (context.mounted) setMethods(fetched);
    } catch (failure) {
      if (context.mounted) setError(failure);
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and when the person asks for it.
  useEffect(() => logFailure(load(), "sign-in methods: "), []);
  return { methods, error, load };
}

/**
 * Keeps the choice of mode in its own state, while the typed texts live in the form that it is
 * given. Three flags decide what is drawn: usernameMode, useCode and idle.
 */
function SignInForm(props: {
  methods: LoginMethods;
  form: AccountForm<"target" | "password" | "code">;
  onNewAccount: () => void;
}) {
  const { form, onNewAccount } = props;
  const { methods } = props.methods;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const [usernameTab, setUsernameTab] = useState(true);
  const [codeMode, setCodeMode] = useState(true);
  const [quickBusy, setQuickBusy] = useState(false);
  const offersAddress = methods.has("email") || methods.has("phone");
  // The tab counts only when there is a choice. With just "username" offered this is true whatever
  // the tab says; with just "email" it is false, though usernameTab starts as true.
  const usernameMode = methods.has("username") && (usernameTab || !offersAddress);
  // A username goes with a password. codeMode itself is left alone, so going back to the address
  // tab restores the code or password choice made there.
  const useCode = codeMode && !usernameMode;
  const { busy } = form;
  // Signing in and quick creation exclude each other; either one running blocks the other.
  const idle = !busy && !quickBusy;
  // Files the failure under "form" instead of a field; secretError picks it up from there and
  // shows it at the code or password.
  const explain = (error: unknown) => ({ form: actionErrorText(texts, error) });

  /** The typed name or address; null when it isn't valid, and then the field says so. */
  function checkedTarget(): string | null {
    // The result is trimmed but otherwise as typed: " +49 170 1234567 " passes, since the check
    // ignores separators, and is returned with its inner spaces. As a username, "mira" passes and
    // "mia" doesn't, because four characters are the least.
    const target = form.fields.target.value.trim();
    const isValid = usernameMode ? isValidUsername(target) : isValidEmailOrPhone(target);
    const rule = usernameMode ? "usernameRule" : "countryCodeRule";
    return form.show({ target: isValid ? null : accountText(texts, rule) }) ? target : null;
  }

  function changeMode() {
    // The typed target and both secrets stay; the errors belong to the mode being left.
    setCodeMode(!codeMode);
    form.show({});
  }

  async function submit() {
    // A code loses surrounding spaces, but a password is sent exactly as typed, since spaces can
    // be part of it.
    const secret = useCode ? form.fields.code.value.trim() : form.fields.password.value;
    // Checked before the secret is looked at, so a wrong name gets its message even when the
    // secret is still empty. An empty secret alone just stops here without a message.
    const target = checkedTarget();
    if (target === null || secret === "" || !idle) return;
    // Taken before the sign-in, because the page may be gone when the toast is due.
    const toasts = toastPresenterOf(context);
    // Handed to the manager as a function, so that it can ask at any moment of the sign-in instead
    // of relying on the state at the start.
    const isWanted = () => isPageOpen(context);
    await form.run(async () => {
      // Both calls answer whether the account is new. An existing one needs neither the toast nor
      // onNewAccount.
      const isNew = await (useCode
        ? manager.signInWithCode(target, secret, isWanted)
        : manager.signInWithPassword(target, secret, isWanted));
      if (!isNew) return;
      toasts.show(accountText(texts, "accountCreated"), { tone: "success" });
      onNewAccount();
    }, explain);
  }

  // Null tells the code field that nothing was requested; the target field already shows why.
  async function requestCode(): Promise<number | null> {
    const target = checkedTarget();
    return target === null ? null : manager.requestLoginCode(target);
  }

  async function createQuickAccount() {
    if (!idle) return;
    setQuickBusy(true);
    form.show({});
    try {
      // The account is made before the sheet opens, so a failed registration shows no sheet.
      // onNewAccount waits until the sheet is closed, which leaves time to read the password.
      await showQuickAccountSheet(context, await manager.quickRegister(), { signedIn: true });
      onNewAccount();
    } catch (error) {
      // This error carries an account that exists although signing in to it failed. Treating it
      // like the others would lose its password; they only leave a message in the form.
      if (error instanceof QuickAccountNotSignedIn) await offerToSignIn(error.account);
      else form.show(explain(error));
    } finally {
      // After a successful sign-in the page may already have been replaced.
      if (context.mounted) setQuickBusy(false);
    }
  }

  async function offerToSignIn(account: QuickAccount) {
    // Creation is over at this point, so the form is released before the wait for the sheet
    // instead of after it.
    setQuickBusy(false);
    // Shown even when this page has gone: the password can't be read anywhere else.
    const wantsTo = await showQuickAccountSheet(context, account, { signedIn: false });
    if (!wantsTo || !isPageOpen(context)) return;
    // Prepares the form for the new account: the username tab, its name filled in, and no password
    // left over from an earlier attempt. The person types the one from the sheet.
    setUsernameTab(true);
    form.fields.target.value = account.username;
    form.fields.password.value = "";
  }

  async function openRegistration() {
    // Closing the registration page without an account gives no true result, and then nothing is
    // reported.
    if (await pushPage<boolean>(context, accountPage("account/register", <RegisterPage />))) onNewAccount();
  }

  async function openForgotPassword() {
    const toasts = toastPresenterOf(context);
    const page = <ResetPasswordPage api={new AccountProfileApi(manager.client)} />;
    // A reset doesn't sign anybody in, so onNewAccount isn't called and the person carries on with
    // this form.
    if (!(await pushPage<boolean>(context, accountPage("account/forgot_password", page)))) return;
    const done = texts.pick(
      "密码已重置, 请用新密码登录。",
      "密碼已重設, 請用新密碼登入。",
      "Password reset. Sign in with your new password.",
    );
    toasts.show(done, { tone: "success" });
  }

  // One message for the whole attempt, passed to whichever secret field is shown.
  const secretError = form.errorOf("form");
  // Used in two places: in username mode if the server also offers an address, and in address mode
  // once the password is chosen over the code.
  const forgotPassword = (
    <NActionButton
      label={texts.pick("忘记密码?", "忘記密碼?", "Forgot password?")}
      textOnly
      onPressed={idle ? openForgotPassword : null}
    />
  );
  // The tabs appear only if both a username and an address are offered. The sign-in button keeps
  // its handler while busy, as submit itself returns unless idle.
  return (
    <>
      <div className={styles.card}>
        <FieldGroup>
          {methods.has("username") && offersAddress && (
            <NSegmentedTabs
              height={42}
              labels={[accountText(texts, "username"), texts.pick("邮箱 / 手机", "信箱 / 手機", "Email / phone")]}
              selectedIndex={usernameTab ? 0 : 1}
              onChanged={(index) => {
                // Index 0 is the username, matching the order of the labels. Both tabs share the
                // target field, so its text survives the switch while its error is dropped.
                setUsernameTab(index === 0);
                form.show({});
              }}
            />
          )}
          <AccountField
            form={form}
            name="target"
            label={accountText(texts, usernameMode ? "username" : "emailOrPhone")}
            note={usernameMode ? null : accountText(texts, "countryCodeRule")}
            keyboard={usernameMode ? "text" : "email"}
            autofill="username"
            inputAction="next"
            enabled={idle}
          />
          {useCode ? (
            <CodeField
              form={form}
              name="code"
              sentTo={form.fields.target}
              label={accountText(texts, "code")}
              errorText={secretError}
              request={requestCode}
              onSubmitted={submit}
            />
          ) : (
            <PasswordField
              form={form}
              name="password"
              label={accountText(texts, "password")}
              error={secretError}
              autofill="current-password"
              inputAction="go"
              onSubmitted={submit}
            />
          )}
          <NActionButton
            label={texts.pick("登录", "登入", "Sign in")}
            filled
            busy={busy}
            onPressed={quickBusy ? null : submit}
          />
        </FieldGroup>
        {usernameMode ? (
          <>
            {offersAddress && forgotPassword}
            <NActionButton
              label={texts.pick(
                "没有账号? 通过用户名注册",
                "沒有帳號? 用使用者名稱註冊",
                "No account? Sign up with a username",
              )}
              textOnly
              onPressed={idle ? openRegistration : null}
            />
          </>
        ) : (
          <>
            <NActionButton
              label={
                codeMode
                  ? texts.pick("用密码登录", "用密碼登入", "Sign in with a password")
                  : texts.pick("用验证码登录", "用驗證碼登入", "Sign in with a code")
              }
              textOnly
              onPressed={busy ? null : changeMode}
            />
            {!codeMode && forgotPassword}
            <p className={pages.note}>
              {texts.pick(
                "首次用验证码登录会创建账号",
                "首次用驗證碼登入會建立帳號",
                "Signing in with a code for the first time creates an account",
              )}
            </p>
          </>
        )}
      </div>
      {usernameMode && (
        <div className={styles.aside}>
          <p className={styles.or}>{texts.pick("或", "或", "or")}</p>
          <div className={styles.quick}>
            <NActionButton
              label={texts.pick("一键创建账号", "一鍵建立帳號", "Create an account in one tap")}
              busy={quickBusy}
              onPressed={busy ? null : createQuickAccount}
            />
            <p className={pages.note}>
              {texts.pick(
                "我们会生成用户名和密码",
                "我們會產生使用者名稱和密碼",
                "We generate a username and password",
              )}
            </p>
          </div>
        </div>
      )}
    </>
  );
}
