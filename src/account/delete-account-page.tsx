/*
 * Leads a member through deleting their account. Step 1 lists what is lost and wants a tick; step
 * 2 counts the unsynced bookmarks, takes a proof of identity and offers the delete button after a
 * countdown. Both steps live in one page and share its state, so going back from step 2 changes
 * the step instead of leaving the page. The text functions at the end build the lists, and some of
 * their lines depend on the features that the brand has enabled.
 */
import { useState } from "react";
import { hasErrorCode } from "../backend/api-exception.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NCheckRow } from "../kit/content/controls/check-row.tsx";
import { NCountdownButton } from "../kit/content/controls/countdown-button.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { PopScope } from "../toolkit/navigator.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { actionErrorText } from "./account-error-texts.ts";
import { FieldGroup, FormError, useAccountForm } from "./account-fields.tsx";
import pages from "./account-pages.module.css";
import { AccountProfileApi } from "./account-profile-api.ts";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import styles from "./delete-account-page.module.css";
import { ReauthField, reauthError } from "./reauth-field.tsx";
import { reauthProofFrom } from "./reauth-proof.ts";

/** Deletes the account in two steps: what it means, then a proof and a last moment to think. */
export function DeleteAccountPage({ verifierTarget }: { verifierTarget: string | null }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  // The initializer runs once, so the page keeps one API object across renders.
  const [api] = useState(() => new AccountProfileApi(manager.client));
  const form = useAccountForm(() => ({ proof: "" }));
  const [step, setStep] = useState<1 | 2>(1);
  // Belongs to the page and not to the step, so the tick is still there when somebody comes back
  // from step 2.
  const [acknowledged, setAcknowledged] = useState(false);
  /** How many bookmarks aren't synced yet; null while they are being counted. */
  const [unsynced, setUnsynced] = useState<number | null>(null);
  const { busy } = form;

  async function goOn() {
    form.show({});
    setStep(2);
    // Each entry into step 2 counts afresh. Until the count is there, the delete button is held
    // busy: nobody can delete before the warning about lost bookmarks has had its chance to
    // appear.
    setUnsynced(null);
    const count = await manager.pendingBookmarkCount();
    // The page may have been closed during the count.
    if (context.mounted) setUnsynced(count);
  }

  function onPop(popped: boolean) {
    // `popped` means that the page has already gone. While a deletion runs, going back is ignored;
    // otherwise a blocked pop on step 2 leads to step 1.
    if (popped || busy || step === 1) return;
    form.show({});
    setStep(1);
  }

  async function deleteAccount() {
    const proof = reauthProofFrom(verifierTarget, form.fields.proof.value);
    // Shows the error at the proof field, or clears an old one. The second condition also assures
    // the compiler that `proof` isn't null below.
    if (!form.show({ proof: reauthError(texts, verifierTarget, proof) }) || !proof) return;
    // This page and those below it will be gone when there is something to say.
    const { rootNavigator } = context;
    // Taken before the deletion starts, like the navigator, because the context of this page is of
    // no use once the page has been removed.
    const toasts = toastPresenterOf(context);
    // If the deletion fails, the page stays open on step 2. Without a verifier target the proof is
    // the current password, so `invalid_credentials` is shown at that field. With a target, the
    // same code goes to the general message of the form, as every other error does.
    await form.run(
      async () => {
        // Must succeed before anything is closed or announced: a rejection skips the next two
        // lines.
        await manager.deleteAccount(proof);
        rootNavigator.popUntil((route) => route.isFirst);
        toasts.show(texts.pick("账号已注销", "帳號已註銷", "Account deleted"), { tone: "success" });
      },
      (error) =>
        verifierTarget === null && hasErrorCode(error, "invalid_credentials")
          ? { proof: accountText(texts, "currentPasswordWrong") }
          : { form: actionErrorText(texts, error) },
    );
  }
  // The page can be left directly only from step 1 and while nothing runs; every other attempt
  // ends up in `onPop`. "Next" has no handler until the box is ticked. The countdown button is
  // mounted with step 2, not with the page, so the time spent reading step 1 doesn't count towards
  // its 5 seconds.
  return (
    <PopScope canPop={step === 1 && !busy} onPop={onPop}>
      <NPageScaffold title={accountText(texts, "deleteAccount")}>
        <div className={pages.form}>
          <p className={styles.step}>
            {texts.pick(`第 ${step} 步, 共 2 步`, `第 ${step} 步, 共 2 步`, `Step ${step} of 2`)}
          </p>
          {step === 1 ? (
            <>
              <Losses heading={lossesHeading(texts)} items={losses(texts)} />
              <NCheckRow
                label={texts.pick(
                  "我已阅读并理解以上内容",
                  "我已閱讀並理解以上內容",
                  "I have read and understood the above",
                )}
                value={acknowledged}
                onChanged={setAcknowledged}
              />
              <NActionButton
                label={texts.pick("下一步", "下一步", "Next")}
                filled
                onPressed={acknowledged ? goOn : null}
              />
            </>
          ) : (
            <FieldGroup>
              <Losses heading={finalHeading(texts)} items={finalWarnings(texts)} />
              {unsynced !== null && unsynced > 0 && (
                <NNoticeBanner icon={glyphs.alertTriangle} tone="danger" message={unsyncedText(texts, unsynced)} />
              )}
              <ReauthField api={api} verifierTarget={verifierTarget} form={form} purpose="delete" />
              <FormError form={form} />
              <NCountdownButton
                label={texts.pick("注销我的账号", "註銷我的帳號", "Delete my account")}
                tone="danger"
                seconds={5}
                countingLabel={(seconds) => texts.availableIn(seconds)}
                busy={busy || unsynced === null}
                onPressed={deleteAccount}
              />
            </FieldGroup>
          )}
        </div>
      </NPageScaffold>
    </PopScope>
  );
}

/**
 * Used by both steps. The text of an item is also its key, so the items of one list must differ
 * from each other.
 */
function Losses({ heading, items }: { heading: string; items: readonly string[] }) {
  return (
    <>
      <h2 className={styles.heading}>{heading}</h2>
      <ul className={styles.list}>
        {items.map((item) => (
          <li key={item}>{item}</li>
        ))}
      </ul>
    </>
  );
}

/**
 * Ends in a colon because the list from `losses` completes the sentence.
 */
function lossesHeading(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "账号注销后无法再使用, 其中的内容也无法恢复, 包括:",
    "帳號註銷後無法再使用, 其中的內容也無法恢復, 包括:",
    "Once your account is deleted you can't use it again or recover anything in it, including:",
  );
}

/**
 * Built on each render for the current language and brand. The drive line is left out altogether
 * without that feature, while the last line only changes its wording: the note that order records
 * are kept has to appear either way.
 */
function losses(texts: NimbrelPagesLocalizations): string[] {
  return [
    texts.pick("你的资料、昵称和头像", "你的資料、暱稱和頭像", "Your profile, nickname and avatar"),
    texts.pick(
      "同步到账号的书签和其他数据",
      "同步到帳號的書籤和其他資料",
      "Bookmarks and other data synced to the account",
    ),
    ...(BrandPack.current.isFeatureEnabled(FeatureFlags.drive)
      ? [
          texts.pick(
            "网盘里的所有文件, 包括私密空间和回收站",
            "網盤裡的所有檔案, 包括私密空間和回收站",
            "All files in your drive, private space and trash included",
          ),
        ]
      : []),
    texts.pick(
      "绑定的邮箱、登录设备和应用授权",
      "綁定的信箱、登入裝置和應用授權",
      "Your linked email, signed-in devices and app authorizations",
    ),
    hasPoints()
      ? texts.pick(
          "积分、权益和未使用的奖励; 订单记录会留存备查",
          "積分、權益和未使用的獎勵; 訂單記錄會留存備查",
          "Your points, perks and unused rewards; order records are kept for audit",
        )
      : texts.pick(
          "权益和未使用的奖励; 订单记录会留存备查",
          "權益和未使用的獎勵; 訂單記錄會留存備查",
          "Your perks and unused rewards; order records are kept for audit",
        ),
  ];
}

function finalHeading(texts: NimbrelPagesLocalizations): string {
  return texts.pick("注销账号无法撤销", "註銷帳號無法復原", "Deleting an account can't be undone");
}

/**
 * The paid services line stands in both variants, and only the mention of points depends on the
 * brand. A brand without points must not tell its members that they lose some.
 */
function finalWarnings(texts: NimbrelPagesLocalizations): string[] {
  return [
    texts.pick(
      "立即生效, 没有冷静期, 本机会退出登录。",
      "立即生效, 沒有冷靜期, 本機會退出登入。",
      "It takes effect immediately with no cooling-off period, and this device is signed out.",
    ),
    hasPoints()
      ? texts.pick(
          "未到期的付费服务、未使用的积分和权益将作废。",
          "未到期的付費服務、未使用的積分和權益將作廢。",
          "Paid services that haven't expired, unused points and perks are forfeited.",
        )
      : texts.pick(
          "未到期的付费服务和未使用的权益将作废。",
          "未到期的付費服務和未使用的權益將作廢。",
          "Paid services that haven't expired and unused perks are forfeited.",
        ),
    texts.pick(
      "用户名会被释放。再次用它登录会创建全新的账号, 不会恢复任何内容。",
      "使用者名稱會被釋出。再次用它登入會建立全新的帳號, 不會恢復任何內容。",
      "The username is released. Signing in with it again creates a brand new account and nothing is restored.",
    ),
  ];
}

/**
 * Called with 1 or more, since the page shows no banner for 0. Only English needs two forms: 1
 * gives "1 bookmark has", 3 gives "3 bookmarks have".
 */
function unsyncedText(texts: NimbrelPagesLocalizations, count: number): string {
  return texts.pick(
    `有 ${count} 条书签尚未同步, 注销后会丢失`,
    `有 ${count} 條書籤尚未同步, 註銷後會丟失`,
    `${count === 1 ? "1 bookmark has" : `${count} bookmarks have`} not synced yet and will be lost when you delete this account`,
  );
}

/**
 * Asked by both `losses` and `finalWarnings`, so that the two steps agree on whether there are
 * points to lose.
 */
function hasPoints(): boolean {
  return BrandPack.current.isFeatureEnabled(FeatureFlags.activityPoints);
}
