import { type ReactNode, useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { NActionButton } from "../kit/content/action-button.tsx";
import { controlLabelsOf } from "../kit/control-labels.ts";
import { Dialog, showDialog } from "../kit/overlays/dialogs.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { accountText } from "./account-texts.ts";
import styles from "./pick-birthday.module.css";

const FIRST_YEAR = 1901;
const USUAL_AGE = 25;

type Part = "year" | "month" | "day";

/** Asks for a date of birth ("1990-07-04"); undefined when none was chosen. */
export function pickBirthday(context: UiContext, current: string | null): Promise<string | undefined> {
  return showDialog<string>(context, (close) => <BirthdayDialog current={current} close={close} />);
}

function BirthdayDialog({ current, close }: { current: string | null; close: (birthday?: string) => void }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const labels = controlLabelsOf(context);
  const [today] = useState(() => formatIsoDate(Date.now(), "date"));
  const thisYear = Number(today.slice(0, 4));
  const [chosen, setChosen] = useState(() => {
    const [year, month, day] = (current ?? `${thisYear - USUAL_AGE}-01-01`).split("-").map(Number);
    return { year: year!, month: month!, day: day! };
  });
  const lastDay = new Date(Date.UTC(chosen.year, chosen.month, 0)).getUTCDate();
  const day = Math.min(chosen.day, lastDay);
  const birthday = [chosen.year, twoDigits(chosen.month), twoDigits(day)].join("-");

  const { language } = context.read(appLocale);
  const monthName = new Intl.DateTimeFormat(language, { month: "long", timeZone: "UTC" });
  const nameOf = (part: Part, value: number) =>
    part === "month" ? monthName.format(Date.UTC(2000, value - 1)) : String(value);
  const years = Array.from({ length: thisYear - FIRST_YEAR + 1 }, (_, i) => thisYear - i);
  const choices: Record<Part, { label: string; value: number; values: readonly number[] }> = {
    year: { label: texts.pick("年", "年", "Year"), value: chosen.year, values: years },
    month: { label: texts.pick("月", "月", "Month"), value: chosen.month, values: upTo(12) },
    day: { label: texts.pick("日", "日", "Day"), value: day, values: upTo(lastDay) },
  };
  const order: readonly Part[] = texts.isChinese ? ["year", "month", "day"] : ["month", "day", "year"];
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
      <div className={styles.parts}>
        {order.map((part): ReactNode => {
          const { label, value, values } = choices[part];
          return (
            <label key={part} className={styles.part}>
              <span>{label}</span>
              <select
                value={value}
                autoComplete={`bday-${part}`}
                onChange={(event) => setChosen({ ...chosen, [part]: Number(event.target.value) })}
              >
                {values.map((option) => (
                  <option key={option} value={option}>
                    {nameOf(part, option)}
                  </option>
                ))}
              </select>
            </label>
          );
        })}
      </div>
    </Dialog>
  );
}

function upTo(last: number): number[] {
  return Array.from({ length: last }, (_, i) => i + 1);
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
