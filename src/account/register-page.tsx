/*
 * Registers an account from a username and a password and closes the page once the device is
 * signed in. Input is checked locally first; the request then runs inside `form.run`, which gets a
 * second function that turns a failure into a message for one field or for the whole form. The
 * attempt goes through `once`, with a plain sign-in as the way to confirm a name that is reported
 * as taken.
 */
import { ApiException } from "../backend/api-exception.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { AccountField, FieldGroup, FormError, PasswordField, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import { closePage, isPageOpen } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import { isValidUsername } from "./sign-in-targets.ts";
import { useOnce } from "./use-once.tsx";

/** Which field the server's refusal is about. */
const fieldOf: Readonly<Record<string, "username" | "password">> = {
  username_taken: "username",
  invalid_username: "username",
  weak_password: "password",
};

/** Makes an account with a name and a password. Closes with true when this device is signed in to it. */
export function RegisterPage() {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const form = useAccountForm(() => ({ username: "", password: "" }));
  const once = useOnce();

  async function submit() {
    // Spaces around the name are dropped, but the password is taken exactly as typed, since a
    // space can be part of it.
    const username = form.fields.username.value.trim();
    const password = form.fields.password.value;
    // Spreading the password counts code points, so an emoji of one code point counts as one
    // although its `length` is 2. Seven are refused and eight pass.
    const isRight = form.show({
      username: isValidUsername(username) ? null : accountText(texts, "usernameRule"),
      password: [...password].length >= 8 ? null : accountText(texts, "passwordRule"),
    });
    if (!isRight) return;
    // Fetched before the first await, so that showing the success message doesn't depend on
    // looking up the context later.
    const toasts = toastPresenterOf(context);
    await form.run(
      async () => {
        // A function rather than a value, so that the manager learns whether the page is open at
        // the moment it asks.
        const isWanted = () => isPageOpen(context);
        // The key holds both values, so a changed password makes it a different attempt even under
        // the same name.
        await once(`${username} ${password}`, {
          work: () => manager.register(username, password, isWanted),
          refusal: "username_taken",
          // Signing in with the same pair can succeed only if the account exists with this
          // password. That tells an account made by an earlier attempt from a name that belongs to
          // somebody else.
          confirm: () => manager.signInWithPassword(username, password, isWanted),
        });
        toasts.show(accountText(texts, "accountCreated"), { tone: "success" });
        closePage(context, true);
      },
      (error) => {
        // "weak_password" puts the text under the password. An unlisted code, a missing one or
        // another kind of error finds no field, and the text goes to the form as a whole.
        const field = error instanceof ApiException ? fieldOf[error.errorCode ?? ""] : undefined;
        return { [field ?? "form"]: actionErrorText(texts, error) };
      },
    );
  }
  return (
    <NPageScaffold title={texts.pick("注册", "註冊", "Sign up")}>
      <div className={pages.form}>
        <FieldGroup>
          <AccountField
            form={form}
            name="username"
            label={accountText(texts, "username")}
            note={accountText(texts, "usernameRule")}
            autofill="username"
            inputAction="next"
          />
          <PasswordField
            form={form}
            name="password"
            label={accountText(texts, "password")}
            note={accountText(texts, "passwordRule")}
            autofill="new-password"
            inputAction="go"
            onSubmitted={submit}
          />
          <FormError form={form} />
          <NActionButton
            label={texts.pick("注册并登录", "註冊並登入", "Sign up and sign in")}
            filled
            busy={form.busy}
            onPressed={submit}
          />
        </FieldGroup>
      </div>
    </NPageScaffold>
  );
}
