import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { Invitations } from "./invitations.node.ts";
import type { MemberServices } from "./member-services.node.ts";
import { rewardJson } from "./rewards.ts";

/** The days on which members have checked in. A missed one of this month can be made up for points. */
export class CheckIns {
  readonly #member: MemberServices;
  readonly #invitations: Invitations;

  constructor(member: MemberServices, invitations: Invitations) {
    this.#member = member;
    this.#invitations = invitations;
    member.database.create(`
      CREATE TABLE IF NOT EXISTS member_check_ins (
        account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, day TEXT NOT NULL, made_up INTEGER NOT NULL,
        PRIMARY KEY (account, day)
      ) STRICT, WITHOUT ROWID;
    `);
  }

  routes(): Routes {
    return {
      "GET /api/v1/member/public/checkin": (request) => this.calendarFor(request, null),

      "POST /api/v1/member/checkin": (request) =>
        this.#member.bookOnce(request, "checkin", (account) => this.#sign(request, account, this.#member.today, false)),

      "POST /api/v1/member/checkin/makeup/:day": (request) => {
        const day = request.params.day!;
        return this.#member.bookOnce(request, `makeup ${day}`, (account) => {
          const { today } = this.#member;
          if (!/^[1-9]\d?$/.test(day) || Number(day) >= today.day) throw new CloudError("bad_request");
          return this.#sign(request, account, today.with({ day: Number(day) }), true);
        });
      },
    };
  }

  /** The current month of an account. Without one it shows what everybody can earn. */
  calendarFor(request: CloudRequest, account: string | null): object {
    const { today, limits } = this.#member;
    const { year, month, daysInMonth } = today;
    const { days, madeUp } = this.#monthOf(account, today);
    return {
      year,
      month,
      today: today.day,
      daysInMonth,
      firstWeekday: today.with({ day: 1 }).dayOfWeek - 1,
      signed: days,
      dayPoints: Object.fromEntries(Array.from({ length: daysInMonth }, (_, index) => [index + 1, limits.dayPoints])),
      makeupLeft: Math.max(limits.makeupsAMonth - madeUp, 0),
      makeupCost: limits.makeupPrice,
      milestones: this.#milestonesOf(today).map(([count, points]) => ({
        days: count,
        fullMonth: count === daysInMonth,
        reward: rewardJson({ kind: "points", amount: points }, request),
        reached: days.length >= count,
      })),
      streak: this.streaksOf(account).current,
    };
  }

  /** How many days in a row somebody has checked in: up to now, and at best. Today may still be open. */
  streaksOf(account: string | null): { current: number; longest: number } {
    // Days that follow each other are equally far from their place in the list.
    const streaks = this.#member.database.all<{ last: string; days: number }>`
      SELECT max(day) AS last, count(*) AS days FROM (
        SELECT day, julianday(day) - row_number() OVER (ORDER BY day) AS streak
        FROM member_check_ins WHERE account = ${account}
      ) GROUP BY streak ORDER BY last`;
    // On a journey to the west the last check-in may be one of tomorrow.
    const recent = [-1, 0, 1].map((days) => String(this.#member.today.add({ days })));
    return {
      current: streaks.findLast(({ last }) => recent.includes(last))?.days ?? 0,
      longest: Math.max(0, ...streaks.map(({ days }) => days)),
    };
  }

  #sign(request: CloudRequest, account: string, day: Temporal.PlainDate, isMadeUp: boolean): object {
    const { database, limits, points } = this.#member;
    const added = database.run`INSERT OR IGNORE INTO member_check_ins (account, day, made_up)
      VALUES (${account}, ${day.toString()}, ${isMadeUp ? 1 : 0})`;
    if (added === 0) throw new CloudError("already_checked_in");
    const { days, madeUp } = this.#monthOf(account, day);
    if (isMadeUp) {
      if (madeUp > limits.makeupsAMonth) throw new CloudError("no_attempts");
      points.spend(account, limits.makeupPrice);
    }
    this.#invitations.activate(account);
    const [, milestone = 0] = this.#milestonesOf(day).find(([count]) => count === days.length) ?? [];
    return this.#member.reward(request, account, { points: limits.dayPoints, growth: limits.dayGrowth, milestone });
  }

  #monthOf(account: string | null, day: Temporal.PlainDate): { days: number[]; madeUp: number } {
    const rows = this.#member.database.all<{ day: string; made_up: 0 | 1 }>`
      SELECT day, made_up FROM member_check_ins
      WHERE account = ${account} AND day LIKE ${`${day.toPlainYearMonth()}-%`} ORDER BY day`;
    return {
      days: rows.map((row) => Number(row.day.slice(-2))),
      madeUp: rows.filter((row) => row.made_up === 1).length,
    };
  }

  /** How many days of a month bring how many points more. */
  #milestonesOf({ daysInMonth }: Temporal.PlainDate): [days: number, points: number][] {
    const { weekPoints, halfMonthPoints, fullMonthPoints } = this.#member.limits;
    return [
      [7, weekPoints],
      [15, halfMonthPoints],
      [daysInMonth, fullMonthPoints],
    ];
  }
}
