/*
 * Lets a date, a time or both be set, and answers only when a button is pressed. Date and time are
 * kept as separate strings, one written by the calendar and the other by the time fields, and are
 * joined anew at each render. Clearing answers with an empty value, while cancelling answers with
 * null.
 */
import { useId, useState } from "react";
import { pageLanguage, pageTexts } from "../page-language.tsx";
import type { DatePicker } from "../view-messages.ts";
import { Calendar } from "./calendar.tsx";
import { type Day, digits, isWithin } from "./date-values.ts";
import type { Finish } from "./open-picker.tsx";
import styles from "./pickers.module.css";

/** Lets a person choose a day, a month, a week, a time, or a day with a time. */
export function DateTimePicker({ picker, finish }: { picker: DatePicker; finish: Finish }) {
  const { kind, min, max, required } = picker;
  const texts = pageTexts();
  const hasTime = kind === "time" || kind === "datetime-local";
  // Taken once, so that today's mark doesn't change while the picker is open.
  const [now] = useState(localNow);
  // In "2024-05-06T07:08" the first 10 characters are the day; for the other kinds `undefined`
  // keeps the whole value.
  const [date, setDate] = useState(
    kind === "time" ? "" : picker.value.slice(0, kind === "datetime-local" ? 10 : undefined),
  );
  // Finds the time within the value, with its seconds if it has them; without one, the present
  // time is the start.
  const [time, setTime] = useState((hasTime && /\d\d:\d\d(:\d\d)?/.exec(picker.value)?.[0]) || now.time);
  // Without a day the whole value stays "", which keeps the done button disabled even though a
  // time is set.
  const value = kind === "time" ? time : kind === "datetime-local" ? date && `${date}T${time}` : date;

  return (
    <>
      {kind !== "time" && <Calendar picker={picker} value={date} today={now.day} choose={setDate} />}
      {hasTime && <TimeFields value={time} step={picker.step} choose={setTime} />}
      <div className={styles.actions}>
        {!required && (
          <button type="button" onClick={() => finish({ kind: "value", value: "" })}>
            {texts.clear}
          </button>
        )}
        <span className={styles.gap} />
        <button type="button" onClick={() => finish(null)}>
          {texts.cancel}
        </button>
        <button
          type="button"
          disabled={value === "" || !isWithin(value, min, max)}
          onClick={() => finish({ kind: "value", value })}
        >
          {texts.done}
        </button>
      </div>
    </>
  );
}

function localNow(): { day: Day; time: string } {
  const now = new Date();
  return {
    day: { year: now.getFullYear(), month: now.getMonth() + 1, day: now.getDate() },
    time: `${digits(now.getHours())}:${digits(now.getMinutes())}`,
  };
}

/**
 * Keeps no state: each part that changes is put together with the other two and reported as a
 * whole time.
 */
function TimeFields({ value, step, choose }: { value: string; step: number; choose: (value: string) => void }) {
  const texts = pageTexts();
  // "07:08" has no seconds, so they count as "00".
  const [hour = "00", minute = "00", second = "00"] = value.split(":");
  // The step is in seconds: only one that isn't made of whole minutes needs a field for them.
  const hasSeconds = step % 60 !== 0;
  const set = (parts: string[]) => choose(parts.slice(0, hasSeconds ? 3 : 2).join(":"));
  const setHour = (next: number) => set([digits(next), minute, second]);
  // A step of 900 moves the minutes by 15. One of 7200 doesn't fit into an hour, so they move by
  // 1.
  const minuteStep = step >= 60 && 3600 % step === 0 ? step / 60 : 1;
  const clock = new Intl.DateTimeFormat(pageLanguage(), { hour: "numeric", timeZone: "UTC" });
  const isHalfDay = clock.resolvedOptions().hour12 === true;
  // Added to an hour from the 12-hour field to stay in the same half of the day: at 15, choosing
  // 12 gives 12 % 12 + 12, which is noon.
  const half = Number(hour) < 12 ? 0 : 12;
  // The hour as milliseconds since the epoch, read in UTC, yields the language's own word for this
  // half of the day.
  const halfName = clock.formatToParts(Number(hour) * 3_600_000).find(({ type }) => type === "dayPeriod")?.value;
  return (
    <div className={styles.time}>
      {isHalfDay ? (
        <TimePart
          label={texts.hour}
          value={digits(Number(hour) % 12 || 12)}
          first={1}
          count={12}
          choose={(part) => setHour((Number(part) % 12) + half)}
        />
      ) : (
        <TimePart label={texts.hour} value={hour} count={24} choose={(part) => setHour(Number(part))} />
      )}
      <TimePart
        label={texts.minute}
        value={minute}
        count={60}
        step={minuteStep}
        choose={(part) => set([hour, part, second])}
      />
      {hasSeconds && (
        <TimePart label={texts.second} value={second} count={60} choose={(part) => set([hour, minute, part])} />
      )}
      {isHalfDay && (
        <button type="button" className={styles.half} onClick={() => setHour((Number(hour) + 12) % 24)}>
          {halfName}
        </button>
      )}
    </div>
  );
}

function TimePart(props: {
  label: string;
  value: string;
  /** The values are `count` numbers from `first` on. */
  first?: number;
  count: number;
  step?: number;
  choose: (value: string) => void;
}) {
  const { label, value, first = 0, count, step = 1, choose } = props;
  const id = useId();
  const turn = (by: number) => {
    // Goes to the nearest step before moving on: with steps of 15, a 7 counts as 0 and turns up to
    // 15.
    const next = Math.round((Number(value) - first) / step) * step + by * step;
    // Wraps at both ends; adding `count` keeps the remainder from being negative. Down from 1 on a
    // 12-hour clock gives -1, then 11, and so 12.
    choose(digits(((next + count) % count) + first));
  };
  return (
    <div className={styles.timePart}>
      <button type="button" aria-label={`${label} +`} onClick={() => turn(1)}>
        +
      </button>
      <input
        id={id}
        inputMode="numeric"
        value={value}
        onFocus={(event) => event.target.select()}
        onChange={(event) => {
          // The last two digits count, so typing goes on at the end: "00" and a 4 make "04", and a
          // 5 then makes "45".
          const typed = Number(event.target.value.replace(/\D/g, "").slice(-2));
          // A number out of range is ignored, and the field keeps its former value.
          if (typed >= first && typed < first + count) choose(digits(typed));
        }}
      />
      <button type="button" aria-label={`${label} −`} onClick={() => turn(-1)}>
        −
      </button>
      <label htmlFor={id}>{label}</label>
    </div>
  );
}
