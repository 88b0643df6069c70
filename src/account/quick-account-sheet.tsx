/*
 * Presents freshly created credentials in a sheet whose strictness depends on two facts: whether
 * this device is signed in and whether it saved the password. If both hold, the sheet can be
 * dismissed and the button works at once. Otherwise it can't be dismissed, and the button waits
 * for a ticked box. The outer function picks the title and turns a dismissal into an answer; the
 * inner component shows the credentials, the warning and the button.
 */
import { useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NCheckRow } from "../kit/content/controls/check-row.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { QuickAccount } from "./account-manager.ts";
import { accountText } from "./account-texts.ts";
import { CredentialList } from "./credential-row.tsx";
import styles from "./quick-account-sheet.module.css";

/**
 * Shows the name and the password of a new account. Where this is the only chance to see them, it stays until the
 * person says that they are written down. Answers whether they want to sign in with them.
 */
export async function showQuickAccountSheet(
  context: UiContext,
  account: QuickAccount,
  { signedIn }: { signedIn: boolean },
): Promise<boolean> {
  const texts = pagesLocalizationsOf(context);
  // Both facts are needed: being signed in without a saved password still makes this the last view
  // of the password. That case gets the title about writing it down, while a failed sign-in gets
  // its own title whether or not the password was saved.
  const isSafe = signedIn && account.passwordSaved;
  const title = isSafe
    ? accountText(texts, "accountCreated")
    : signedIn
      ? texts.pick("请立即记下密码", "請立即記下密碼", "Write down your password now")
      : texts.pick(
          "账号已创建, 但本机没能登录",
          "帳號已建立, 但本機沒能登入",
          "Account created, but this device couldn't sign in",
        );
  // `dismissible` is what holds the person here in the strict cases; the sheet then ends through
  // its button, which the tick unlocks.
  const answer = await showAdaptiveSheet<boolean>(
    context,
    (close) => <QuickAccountSheet account={account} signedIn={signedIn} close={close} />,
    title,
    { dismissible: isSafe },
  );
  // A dismissal gives no answer and counts as false. That matches the button in the only case that
  // can be dismissed, where `close(!signedIn)` also gives false.
  return answer ?? false;
}

function QuickAccountSheet(props: { account: QuickAccount; signedIn: boolean; close: (wantsIn: boolean) => void }) {
  const { account, signedIn, close } = props;
  const { passwordSaved } = account;
  const texts = pagesLocalizationsOf(useUiContext());
  // The exact opposite of `isSafe` above. Change the two together, or a sheet that can be
  // dismissed could demand the tick, or a strict one could go without it.
  const mustAcknowledge = !signedIn || !passwordSaved;
  const [acknowledged, setAcknowledged] = useState(false);
  // The label has to agree with what the button answers: only the signed-out wording asks for a
  // sign-in, and only then does `close` get true.
  const done = !signedIn
    ? texts.pick("用这个账号登录", "用這個帳號登入", "Sign in with this account")
    : passwordSaved
      ? texts.pick("知道了", "知道了", "Got it")
      : texts.pick("完成", "完成", "Done");
  return (
    <div className={styles.sheet}>
      <CredentialList account={account} secret={!mustAcknowledge} />
      {signedIn && passwordSaved && (
        <NNoticeBanner
          icon={glyphs.shieldCheck}
          tone="neutral"
          message={texts.pick(
            "密码已保存在本机, 之后可以在账号设置里查看。",
            "密碼已儲存在本機, 之後可以在帳號設定裡查看。",
            "The password is saved on this device. You can view it later in Account settings.",
          )}
        />
      )}
      <NNoticeBanner icon={glyphs.alertTriangle} tone="danger" message={texts.pick(...warningFor(props))} />
      {mustAcknowledge && (
        <NCheckRow
          label={texts.pick(
            "我已记下用户名和密码",
            "我已記下使用者名稱和密碼",
            "I have written down the username and password",
          )}
          value={acknowledged}
          onChanged={setAcknowledged}
        />
      )}
      <NActionButton label={done} filled onPressed={mustAcknowledge && !acknowledged ? null : () => close(!signedIn)} />
    </div>
  );
}

/**
 * Gives the three wordings in the order that `texts.pick` takes them, because the caller spreads
 * the tuple into its arguments. Being signed out is checked first, so `passwordSaved` makes no
 * difference there.
 */
function warningFor(props: { account: QuickAccount; signedIn: boolean }): [string, string, string] {
  if (!props.signedIn) {
    return [
      "请记下用户名和密码, 然后用这个账号登录。不要再点「一键创建账号」, 否则会再建一个账号。",
      "請記下使用者名稱和密碼, 然後用這個帳號登入。不要再點「一鍵建立帳號」, 否則會再建一個帳號。",
      'Write these down and sign in with the username. Don\'t tap "Create" again, or another account will be created.',
    ];
  }
  // A saved password still gets a warning, because the copy on this device doesn't help to recover
  // the account elsewhere.
  return props.account.passwordSaved
    ? [
        "这个账号还没有邮箱或手机号, 忘记密码后无法找回。请现在记下来。",
        "這個帳號還沒有信箱或手機號碼, 忘記密碼後無法找回。請現在記下來。",
        "This account has no email or phone yet, so a forgotten password can't be recovered. Write it down now.",
      ]
    : [
        "本机没能保存密码。密码只在这里显示这一次。",
        "本機沒能儲存密碼。密碼只在這裡顯示這一次。",
        "This device couldn't save the password. This is the only time it is shown.",
      ];
}
