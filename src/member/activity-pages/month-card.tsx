/*
 * Draws the month as a calendar with milestones and a button for today's check-in. daysOf turns
 * the hub's numbers into cells, and past days without a check-in can open the make-up sheet.
 * Checking in and making up both end in `freshen`, which remembers the day locally until the page
 * is seen again, while the signed days themselves come from the hub.
 */
import { type CSSProperties, useEffect, useState } from "react";
import { appLocale, type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NProgressBar } from "../../kit/content/rows/progress-bar.tsx";
import { type NCalendarDay, NCalendarGrid } from "../../kit/content/tiles/calendar-grid.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { hasPoints, milestoneName, shortReward } from "../rewards.ts";
import type { ActivityCenter } from "./activity-center.ts";
import type { Hub, Month } from "./bridge-methods.ts";
import { showMakeUp } from "./make-up-sheet.tsx";
import styles from "./month-card.module.css";
import { onSeenAgain } from "./seen-again.tsx";

/** The month as a picture of what one has done, with today's check-in at the thumb. */
export function MonthCard({ center, hub }: { center: ActivityCenter; hub: Hub }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { sign, loggedIn } = hub;
  // Days checked in or made up during this visit. They only affect cells that the hub already
  // lists as signed.
  const [fresh, setFresh] = useState<readonly number[]>([]);
  // At the next visit they are days like the others.
  useEffect(() => onSeenAgain(() => setFresh([])), []);
  // Goes by the latest state, as it runs after an await or from a sheet, when the `fresh` of this
  // render may be old.
  const freshen = (day: number) => setFresh((days) => [...days, day]);

  const isSigned = sign.signed.includes(sign.today);
  const points = hasPoints() ? `+${sign.dayPoints[sign.today] ?? 0}` : null;
  async function checkIn() {
    if (!loggedIn && !(await center.signIn())) return;
    // Read again from the center, because `sign` belongs to the render before the sign-in. The
    // account may turn out to have checked in today, and then nothing more is asked.
    const { signed, today } = center.hub.value!.sign;
    if (signed.includes(today)) return;
    await center.checkIn();
    // Reached only if the check-in didn't throw, so a failed one marks nothing.
    freshen(today);
  }
  const days = daysOf(hub, fresh, (day) => ({
    icon: glyphs.rotateCcw,
    label: texts.pick(`补签 ${day} 日`, `補籤 ${day} 日`, `Make up day ${day}`),
    onTap: () => showMakeUp(context, center, day, () => freshen(day)),
  }));
  // Blank cells count too: 6 before the first and 31 days make 37, so 6 rows; none and 28 days
  // make 4.
  const weeks = Math.ceil((sign.firstWeekday + sign.daysInMonth) / 7);
  return (
    <section className={styles.card} style={{ "--weeks": weeks } as CSSProperties}>
      <header className={styles.heading}>
        <h2>{monthText(texts, sign)}</h2>
        {loggedIn && <span>{signedText(texts, sign.signed.length)}</span>}
      </header>
      <Weekdays month={sign} />
      <NCalendarGrid days={days} leading={sign.firstWeekday} />
      <Milestones month={sign} />
      <div className={isSigned ? styles.done : styles.open}>
        <div className={styles.ground} />
        <NActionButton
          filled={!isSigned}
          label={
            isSigned
              ? texts.pick("今日已签到", "今日已簽到", "Checked in today")
              : loggedIn
                ? texts.pick("签到", "簽到", "Check in")
                : texts.pick("登录并签到", "登入並簽到", "Sign in and check in")
          }
          trailingText={isSigned || !loggedIn ? null : points}
          onPressed={isSigned ? null : checkIn}
        />
      </div>
    </section>
  );
}

function daysOf(
  { sign, loggedIn }: Hub,
  fresh: readonly number[],
  offerOf: (day: number) => NCalendarDay["offer"],
): NCalendarDay[] {
  const { daysInMonth, today, signed, dayPoints, makeupLeft } = sign;
  const usual = mostCommon(Object.values(dayPoints));
  return Array.from({ length: daysInMonth }, (_, i) => {
    const day = i + 1;
    const label = String(day);
    // Signed comes before all else, so a day loses its reward and its offer once done.
    if (signed.includes(day)) return { label, state: "done", isFresh: fresh.includes(day) };
    // Making up costs points, and a brand may not speak of them.
    const canMakeUp = loggedIn && day < today && (makeupLeft ?? 0) > 0 && hasPoints();
    const points = dayPoints[day] ?? 0;
    // Today's points are shown even if they are the usual ones, a later day's only if they differ.
    // If most days give 5 and the 20th gives 30, the cells ahead stay bare except the 20th with
    // "+30".
    const names = hasPoints() && (day === today || (day > today && points !== usual));
    return {
      label,
      state: day === today ? "today" : "upcoming",
      reward: names ? `+${points}` : undefined,
      offer: canMakeUp ? offerOf(day) : null,
    };
  });
}

/**
 * On a tie the value met first wins, since sort keeps the order of equals and a Map that of
 * insertion. Without values the result is undefined, and daysOf then takes every later day for
 * unusual.
 */
function mostCommon(values: readonly number[]): number | undefined {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].sort(([, a], [, b]) => b - a)[0]?.[0];
}

/** Named after the days below them, whatever day the server's weeks begin with. */
function Weekdays({ month: { year, month, firstWeekday } }: { month: Month }) {
  const names = new Intl.DateTimeFormat(useUiContext().read(appLocale), { weekday: "narrow", timeZone: "UTC" });
  return (
    <div className={styles.weekdays} aria-hidden="true">
      {Array.from({ length: 7 }, (_, i) => {
        // Day numbers below 1 run back into the month before. With a firstWeekday of 3, i = 0
        // gives day -2, three days before the first, and i = 3 gives the first itself.
        const date = Date.UTC(year, month - 1, 1 - firstWeekday + i);
        return <span key={date}>{names.format(date)}</span>;
      })}
    </div>
  );
}

/** What there is for several check-ins. They count within the month, not in a row. */
function Milestones({ month: { milestones, signed, daysInMonth } }: { month: Month }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <div className={styles.milestones}>
      {milestones.map((milestone) => {
        // `reached` comes with the milestone and isn't worked out from the bar. With 12 days
        // signed, a goal of 20 gives 0.6, and a full month of 30 days gives 0.4.
        const { days, fullMonth, reward, reached } = milestone;
        const name = milestoneName(texts, milestone);
        return (
          <div key={name}>
            <NProgressBar value={signed.length / (fullMonth ? daysInMonth : days)} label={name} />
            <span>{name}</span>
            <strong className={reached ? styles.reached : undefined}>
              {reached && <NIcon glyph={glyphs.check} size={14} />} {shortReward(reward)}
            </strong>
          </div>
        );
      })}
    </div>
  );
}

function monthText(texts: NimbrelPagesLocalizations, { year, month }: Month): string {
  // UTC here and in Date.UTC below, or the first of the month could be formatted as the month
  // before.
  const english = new Intl.DateTimeFormat("en", { year: "numeric", month: "long", timeZone: "UTC" });
  const chinese = `${year} 年 ${month} 月`;
  return texts.pick(chinese, chinese, english.format(Date.UTC(year, month - 1, 1)));
}

function signedText(texts: NimbrelPagesLocalizations, count: number): string {
  return texts.pick(`已签 ${count} 天`, `已簽 ${count} 天`, count === 1 ? "1 day" : `${count} days`);
}
