import type { CSSProperties, ReactNode } from "react";
import { motionDuration } from "../../../theme/motion.ts";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { fillBehindTexts } from "../../text-fill.ts";
import { useTheme } from "../../use-theme.tsx";
import styles from "./calendar-grid.module.css";

/** A day of the check-in calendar. */
export type NDayState = "done" | "today" | "upcoming";

export interface NCalendarDay {
  readonly label: string;
  /** The reward of the day. Null leaves its place empty, so that all labels stand in line; undefined leaves it out. */
  readonly reward?: string | null;
  readonly state: NDayState;
  /** Whether the day has been done just now: the cell fills from its middle and stays filled. */
  readonly isFresh?: boolean;
  /** What can still be done about the day. */
  readonly offer?: { readonly icon: Glyph; readonly label: string; readonly onTap: PressAction } | null;
}

/**
 * The days of a month, seven in a row; `leading` cells stay free before the first one. Rows are 66 px high, unless
 * `--day-height` says otherwise.
 */
export function NCalendarGrid({ days, leading }: { days: readonly NCalendarDay[]; leading: number }) {
  return (
    <div className={styles.grid}>
      {days.map((day, i) => (
        <NCalendarDayCell key={day.label} day={day} column={i === 0 ? leading + 1 : undefined} />
      ))}
    </div>
  );
}

function NCalendarDayCell({ day, column }: { day: NCalendarDay; column: number | undefined }) {
  const { label, state, isFresh = false, offer } = day;
  const { actionGradient } = useTheme().tokens;
  const press = { ...usePress({ onTap: offer?.onTap }), "aria-label": offer?.label };
  const look = `${styles.cell} ${styles[offer ? "offered" : state]} ${isFresh ? styles.fresh : ""}`;
  const place = { gridColumnStart: column, "--filling": `${motionDuration("--d-m")}ms` } as CSSProperties;
  return (
    <div {...press} className={look} style={place}>
      {offer && <Ink />}
      {isFresh && (
        <div className={styles.fill}>
          {actionGradient && <GradientFill gradient={fillBehindTexts(actionGradient)} />}
        </div>
      )}
      <span className={styles.label}>{label}</span>
      <DaySign day={day} />
    </div>
  );
}

/** What stands below the number of a day. */
function DaySign({ day: { reward, state, offer } }: { day: NCalendarDay }): ReactNode {
  if (state === "done") return <NIcon glyph={glyphs.circleCheck} size={18} className={styles.check} />;
  if (offer) return <NIcon glyph={offer.icon} size={18} />;
  if (reward === null) return <span className={styles.noReward} />;
  return reward && <span className={styles.reward}>{reward}</span>;
}
