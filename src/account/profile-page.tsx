/*
 * Builds a settings page from rows that each read one part of the person's profile and change it
 * on a tap. The nickname belongs to the signed-in user and goes to the backend, after which the
 * manager reloads the profile. The date of birth and the adult confirmation go through the shared
 * AgeGate instance, which the page observes once and hands down to its rows. Whether the
 * attestation is valid decides both what the adult row shows and whether the withdraw button is
 * there.
 */
import { ApiException } from "../backend/api-exception.ts";
import { counted } from "../base/counted.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { promptForText } from "../kit/overlays/prompts.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { runAction } from "../kit/press.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { authErrorMessage } from "./account-error-texts.ts";
import pages from "./account-pages.module.css";
import { AccountProfileApi } from "./account-profile-api.ts";
import { accountPage } from "./account-route.tsx";
import { useAccountManager } from "./account-scope.tsx";
import { accountText } from "./account-texts.ts";
import type { AccountUser } from "./account-user.ts";
import { ensureAdultConfirmed } from "./adult-confirmation.tsx";
import { AgeGate, isAgeAttestationValid } from "./age-gate.ts";
import { pickBirthday } from "./pick-birthday.tsx";

/**
 * Counts characters as a reader sees them, not UTF-16 units; `edit` cuts longer names to this
 * length.
 */
const LONGEST_NICKNAME = 32;

/** Opens the nickname, the date of birth and the 18+ confirmation. Signed out, the latter two stay on the device. */
export function openProfilePage(context: UiContext): Promise<void> {
  return pushPage(context, accountPage("account/profile", <ProfilePage />));
}

function ProfilePage() {
  const texts = pagesLocalizationsOf(useUiContext());
  // Without a user there is no nickname row, while the two rows that depend on the gate stay.
  const user = useValue(useAccountManager().currentUser);
  const gate = useNotifier(AgeGate.instance);
  return (
    <NPageScaffold title={accountText(texts, "profile")}>
      <div className={pages.page}>
        <NListGroup>
          {user && <NicknameRow user={user} />}
          <BirthdayRow gate={gate} />
          <AdultRow gate={gate} />
        </NListGroup>
        {isAgeAttestationValid(gate) && <WithdrawButton gate={gate} />}
        <div className={pages.action}>
          <p className={pages.note}>
            {texts.pick(
              "登录后, 出生日期和 18+ 确认会同步到账号; 未登录时保存在本机, 登录时合并。",
              "登入後, 出生日期和 18+ 確認會同步到帳號; 未登入時儲存在本機, 登入時合併。",
              "When signed in, your date of birth and confirmation sync to your account. " +
                "Otherwise they stay on this device and merge when you sign in.",
            )}
          </p>
        </div>
      </div>
    </NPageScaffold>
  );
}

function NicknameRow({ user: { displayName } }: { user: AccountUser }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  const label = accountText(texts, "nickname");

  // Asks for the name, saves it and then reloads the profile. A failure of either request that is
  // an ApiException ends in the same error toast.
  async function edit() {
    const title = texts.pick("修改昵称", "修改暱稱", "Edit nickname");
    const answer = (await promptForText(context, label, title, { initialText: displayName }))?.trim();
    // A dismissed prompt, an answer of spaces alone and an unchanged name all end here without a
    // request.
    if (!answer || answer === displayName) return;
    // The segmenter splits by grapheme, so an emoji built from several code points counts as one
    // and is not cut apart. Of 40 such characters the first 32 are kept, without a message.
    const characters = [...new Intl.Segmenter().segment(answer)].slice(0, LONGEST_NICKNAME);
    try {
      await new AccountProfileApi(manager.client).setDisplayName(characters.map(({ segment }) => segment).join(""));
      // Has to follow the save, because a profile loaded earlier would still carry the old name.
      await manager.refreshProfile();
    } catch (error) {
      // Other errors are passed on to whoever called `edit`, since `authErrorMessage` is used here
      // only for refusals from the API.
      if (!(error instanceof ApiException)) throw error;
      // The person may have left the page while the requests ran, so the toast needs a context
      // that is still mounted.
      if (context.mounted) showToast(context, authErrorMessage(texts, error), { tone: "error" });
    }
  }
  return <NInfoRow title={label} subtitle={displayName || accountText(texts, "notSet")} chevron onTap={edit} />;
}

function BirthdayRow({ gate }: { gate: AgeGate }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  async function change() {
    const birthday = await pickBirthday(context, gate.birthday);
    // Undefined means that the dialog was cancelled; the stored date must then stay as it is.
    if (birthday !== undefined) await gate.setBirthday(birthday);
  }
  const subtitle = gate.birthday ?? accountText(texts, "notSet");
  return <NInfoRow title={accountText(texts, "birthday")} subtitle={subtitle} chevron onTap={change} />;
}

function AdultRow({ gate }: { gate: AgeGate }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const title = texts.pick("18+ 内容", "18+ 內容", "18+ content");
  // Covers a missing confirmation as well as one that no longer counts. The row can be tapped only
  // in this state; a confirmed one has no `onTap` and is undone with the withdraw button.
  if (!isAgeAttestationValid(gate)) {
    const subtitle = texts.pick("未确认", "未確認", "Not confirmed");
    return <NInfoRow title={title} subtitle={subtitle} chevron onTap={() => ensureAdultConfirmed(context)} />;
  }
  // The non-null assertion relies on the validity check above, so this line has to stay below that
  // early return.
  const day = formatIsoDate(gate.attestation!.at, "date");
  const left = gate.daysUntilReconfirm;
  return (
    <NInfoRow
      title={title}
      subtitle={texts.pick(
        `${day} 已确认 · ${left} 天后需重新确认`,
        `${day} 已確認 · ${left} 天後需重新確認`,
        `Confirmed on ${day} · reconfirm in ${counted(left, "day")}`,
      )}
      trailing={<NBadge text={texts.pick("已确认", "已確認", "Confirmed")} tone="accent" />}
      trailingGap={12}
    />
  );
}

function WithdrawButton({ gate }: { gate: AgeGate }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const label = texts.pick("撤回 18+ 确认", "撤回 18+ 確認", "Withdraw 18+ confirmation");
  async function withdraw() {
    const message = texts.pick(
      "18+ 频道和相关入口会立即关闭。再次查看需要重新确认。",
      "18+ 頻道和相關入口會立即關閉。再次查看需要重新確認。",
      "18+ channels and related entries close right away. You will need to confirm again to view them.",
    );
    // The gate changes only after a yes in the dialog. Once the attestation is no longer valid,
    // the page drops this button and the adult row offers the confirmation again.
    if (await showConfirmDialog(context, message, { title: label, confirmLabel: label })) await gate.withdraw();
  }
  return (
    <div className={pages.action}>
      <NActionButton label={label} onPressed={() => runAction(withdraw)} />
    </div>
  );
}
