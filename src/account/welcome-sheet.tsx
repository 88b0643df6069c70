/*
 * Asks the owner of a new account for a nickname in a sheet and saves it to their profile. The
 * brand title and the current display name are read once, before the sheet opens, and the name
 * goes into the page together with the sheet's own `close`. Saving sends the name, refreshes the
 * profile and then closes; skipping closes at once. A failed save leaves the sheet open, with the
 * error turned into a text for the form.
 */
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { NMascotImage } from "../kit/art/mascot-image.tsx";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { AccountField, FieldGroup, FormError, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import { AccountProfileApi } from "./account-profile-api.ts";
import { accountManagerOf, useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";

/** Greets somebody who has just got an account, and asks how they want to be called. */
export function showWelcomeSheet(context: UiContext): Promise<void> {
  const appTitle = BrandPack.current.appTitleFor(context.read(appLocale).language);
  const title = pagesLocalizationsOf(context).pick(
    `欢迎使用 ${appTitle}`,
    `歡迎使用 ${appTitle}`,
    `Welcome to ${appTitle}`,
  );
  // Without a signed-in user or a display name the field starts empty, and an empty field counts
  // as nothing to save.
  const name = accountManagerOf(context).currentUser.value?.displayName ?? "";
  return showAdaptiveSheet(context, (close) => <NicknamePage currentName={name} close={close} />, title);
}

function NicknamePage({ currentName, close }: { currentName: string; close: () => void }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const manager = useAccountManager();
  const form = useAccountForm(() => ({ name: currentName }));

  async function save() {
    // Trimming comes before both checks: with "Ann" as the current name, " Ann " closes the sheet
    // without a request.
    const name = form.fields.name.value.trim();
    if (name === "" || name === currentName) return close();
    form.show({});
    await form.run(
      async () => {
        // The order matters: the profile is read again only after the new name has been set, and
        // the sheet closes only when both have worked. If just the refresh fails, pressing save
        // again sends the same name once more, since `currentName` still holds the one from the
        // opening.
        await new AccountProfileApi(manager.client).setDisplayName(name);
        await manager.refreshProfile();
        close();
      },
      (error) => ({ form: actionErrorText(texts, error) }),
    );
  }
  return (
    <FieldGroup>
      <div style={{ justifySelf: "center" }}>
        <NMascotImage mood="happy" size={96} />
      </div>
      <p className={pages.text}>
        {texts.pick(
          "取个昵称吧, 之后随时可以在个人资料里修改。",
          "取個暱稱吧, 之後隨時可以在個人資料裡修改。",
          "Pick a nickname. You can change it any time from your profile.",
        )}
      </p>
      <AccountField
        form={form}
        name="name"
        label={accountText(texts, "nickname")}
        maxLength={64}
        autofill="nickname"
        onSubmitted={save}
      />
      <FormError form={form} />
      <NActionButton
        label={texts.pick("保存并开始", "儲存並開始", "Save and start")}
        filled
        busy={form.busy}
        onPressed={save}
      />
      <NActionButton
        label={texts.pick("暂时跳过", "暫時跳過", "Skip for now")}
        textOnly
        onPressed={form.busy ? null : () => close()}
      />
    </FieldGroup>
  );
}
