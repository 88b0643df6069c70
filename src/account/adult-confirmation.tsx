/*
 * Decides whether 18+ content may be shown and, where no valid attestation exists, asks for one in
 * a sheet. `ensureAdultConfirmed` is the way in: it consults the shared `AgeGate`, opens the sheet
 * if needed and consults the gate again afterwards. Inside the sheet, the person picks a date of
 * birth and ticks a statement, and the date then goes to the gate. The gate judges the age; the
 * sheet only reports its refusal.
 */
import { useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NCheckRow } from "../kit/content/controls/check-row.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { controlLabelsOf } from "../kit/control-labels.ts";
import { glyphs } from "../kit/glyphs.ts";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import pages from "./account-pages.module.css";
import { accountText } from "./account-texts.ts";
import styles from "./adult-confirmation.module.css";
import { AdultAttestException, AgeGate, isAgeAttestationValid } from "./age-gate.ts";
import { pickBirthday } from "./pick-birthday.tsx";

/** Whether 18+ content may be shown. Whoever hasn't confirmed their age lately is asked to. */
export async function ensureAdultConfirmed(
  context: UiContext,
  { confirmLabel }: { confirmLabel?: string } = {},
): Promise<boolean> {
  // A valid attestation answers at once, without any sheet.
  if (isAgeAttestationValid(AgeGate.instance)) return true;
  const title = pagesLocalizationsOf(context).pick(
    "确认年龄后查看 18+ 内容",
    "確認年齡後查看 18+ 內容",
    "Confirm your age to view 18+ content",
  );
  const confirmed = await showAdaptiveSheet<boolean>(
    context,
    (close) => <AgeAttestationPage confirmLabel={confirmLabel} close={close} />,
    title,
  );
  // Two things must hold: the sheet was closed by a successful confirmation, and the gate itself
  // now counts the attestation as valid. Cancelling, which closes with false, gives false here.
  return confirmed === true && isAgeAttestationValid(AgeGate.instance);
}

function AgeAttestationPage(props: { confirmLabel: string | undefined; close: (confirmed: boolean) => void }) {
  const { confirmLabel, close } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Only the starting value comes from the gate. A newly picked date stays in this sheet until
  // `confirm` passes it on, so cancelling drops it.
  const [birthday, setBirthday] = useState(AgeGate.instance.birthday);
  const [agreed, setAgreed] = useState(false);
  const [busy, setBusy] = useState(false);
  const [isTooYoung, setIsTooYoung] = useState(false);

  async function choose() {
    const chosen = await pickBirthday(context, birthday);
    // Undefined means that no date was chosen and keeps the previous one. The sheet may also have
    // gone while the picker was open.
    if (chosen === undefined || !context.mounted) return;
    setBirthday(chosen);
    // The refusal was about the previous date, so its banner goes as soon as another is chosen.
    setIsTooYoung(false);
  }

  // Closes with true only after `attest` has resolved. A refusal keeps the sheet open with the
  // entries as they were, so that a mistaken date can be corrected.
  async function confirm() {
    // The button is already disabled without a date; the check also narrows `birthday` to non-null
    // for `attest`.
    if (birthday === null || busy) return;
    setBusy(true);
    try {
      await AgeGate.instance.attest(birthday);
      close(true);
    } catch (error) {
      // Only the gate's own refusal turns into the banner. Any other error, such as a failed
      // request, is passed on to the caller, because telling the person they are too young would
      // be wrong.
      if (!(error instanceof AdultAttestException)) throw error;
      setIsTooYoung(true);
    } finally {
      // Runs after success, refusal and rethrown errors alike, so the controls can't stay locked.
      // After `close(true)` the sheet may already be gone, hence the check.
      if (context.mounted) setBusy(false);
    }
  }
  return (
    <div className={styles.sheet}>
      <div className={styles.warning}>
        <NBadge text="18+" tone="danger" />
        <p className={pages.text}>
          {texts.pick(
            "以下可能包含成人内容, 仅供年满 18 岁的用户查看。",
            "以下可能包含成人內容, 僅供年滿 18 歲的使用者查看。",
            "The following may contain adult content and is only for users aged 18 or over.",
          )}
        </p>
      </div>
      <div className={styles.birthday}>
        <NInfoRow
          title={texts.pick("出生日期 (来自个人资料)", "出生日期 (來自個人資料)", "Date of birth (from your profile)")}
          subtitle={birthday ?? accountText(texts, "notSet")}
          chevron
          onTap={busy ? null : choose}
        />
      </div>
      <NCheckRow label={promise(texts)} value={agreed} onChanged={busy ? null : setAgreed} />
      <div role="alert" className={styles.error}>
        {isTooYoung && (
          <NNoticeBanner
            icon={glyphs.alertCircle}
            tone="danger"
            message={texts.pick(
              "必须年满 18 岁才能查看 18+ 内容",
              "必須年滿 18 歲才能查看 18+ 內容",
              "You must be 18 or older to view 18+ content",
            )}
          />
        )}
      </div>
      <div className={styles.buttons}>
        <NActionButton label={controlLabelsOf(context).cancel} onPressed={() => close(false)} />
        <NActionButton
          label={confirmLabel ?? texts.pick("确认", "確認", "Confirm")}
          filled
          busy={busy}
          onPressed={birthday !== null && agreed ? confirm : null}
        />
      </div>
      <p className={pages.note}>
        {texts.pick(
          "确认记录 (时间和条款版本) 保存在个人资料中, 可以随时撤回。",
          "確認記錄 (時間和條款版本) 儲存在個人資料中, 可以隨時撤回。",
          "The confirmation (time and terms version) is saved in your profile. You can withdraw it at any time.",
        )}
      </p>
    </div>
  );
}

/**
 * Returns the statement beside the checkbox, not a JavaScript Promise. It speaks of the date shown
 * above it, and the confirm button stays disabled until it is ticked and a date is set.
 */
function promise(texts: NimbrelPagesLocalizations): string {
  return texts.pick(
    "我确认以上出生日期真实, 我已年满 18 岁, 自愿查看 18+ 内容, 并对虚假信息承担责任。",
    "我確認以上出生日期真實, 我已年滿 18 歲, 自願查看 18+ 內容, 並對虛假資訊承擔責任。",
    "I confirm that this date of birth is true, that I am 18 or older, that I choose to view 18+ content, " +
      "and that I am responsible for any false information.",
  );
}
