/*
 * Shows a dialog with year, month and day lists and resolves with the chosen date as ISO text, or
 * with undefined after Cancel. The dialog keeps the picked numbers in state; each render derives
 * from them the length of the month, a day that fits into it and the date text. OK is enabled only
 * while that text is not after today.
 */
import { useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { controlLabelsOf } from "../kit/control-labels.ts";
import { Dialog, showDialog } from "../kit/overlays/dialogs.tsx";
import { DateLists, numbersFrom } from "../toolkit/date-lists.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { accountText } from "./account-texts.ts";

const FIRST_YEAR = 1901;
const USUAL_AGE = 25;

/** Asks for a date of birth ("1990-07-04"); undefined when none was chosen. */
export function pickBirthday(context: UiContext, current: string | null): Promise<string | undefined> {
  return showDialog<string>(context, (close) => <BirthdayDialog current={current} close={close} />);
}

function BirthdayDialog({ current, close }: { current: string | null; close: (birthday?: string) => void }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const labels = controlLabelsOf(context);
  // Read once when the dialog opens, so the year list and the upper limit stay the same while it
  // is shown.
  const [today] = useState(() => formatIsoDate(Date.now(), "date"));
  const thisYear = Number(today.slice(0, 4));
  // "1990-07-04" becomes 1990, 7 and 4. With null the lists start 25 years back: in 2025 that is
  // 2000-01-01.
  const [chosen, setChosen] = useState(() => {
    const [year, month, day] = (current ?? `${thisYear - USUAL_AGE}-01-01`).split("-").map(Number);
    return { year: year!, month: month!, day: day! };
  });
  // Months count from 1 here but from 0 in Date.UTC, so day 0 of the "next" month is the last day
  // of the chosen one: 2024 and 2 give 29.
  const lastDay = new Date(Date.UTC(chosen.year, chosen.month, 0)).getUTCDate();
  // The limited day is not written back by a change of month, so going from 31 January through
  // February to March shows 31 again.
  const day = Math.min(chosen.day, lastDay);
  const years = numbersFrom(FIRST_YEAR, thisYear).reverse();
  // Padding keeps the order of the text the same as the order of the dates, which the comparison
  // with `today` needs.
  const birthday = [chosen.year, twoDigits(chosen.month), twoDigits(day)].join("-");

  return (
    <Dialog
      isForm
      title={accountText(texts, "birthday")}
      actions={
        <>
          <NActionButton label={labels.cancel} textOnly size="compact" onPressed={() => close()} />
          <NActionButton
            label={labels.ok}
            filled
            size="compact"
            onPressed={birthday <= today ? () => close(birthday) : null}
          />
        </>
      }
    >
      <DateLists
        language={context.read(appLocale).toString()}
        lists={{
          year: { label: texts.pick("年", "年", "Year"), value: chosen.year, values: years },
          month: { label: texts.pick("月", "月", "Month"), value: chosen.month, values: numbersFrom(1, 12) },
          day: { label: texts.pick("日", "日", "Day"), value: day, values: numbersFrom(1, lastDay) },
        }}
        onChosen={(part, value) => setChosen({ ...chosen, [part]: value })}
        autoComplete="bday"
      />
    </Dialog>
  );
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
