import { formatIsoDate } from "../formats/dates.ts";
import type { Booking, ClaimsPage, Hub, PageMeta, Task, Welfare } from "./activity-pages/bridge-methods.ts";
import type { ActivityRights } from "./entitlements.ts";
import type {
  ClaimResult,
  MemberHubState,
  MemberPage,
  MemberTask,
  WelfareClaim,
  WelfareItem,
} from "./member-records.ts";

// What the activity pages get to see. Rewards go there as they are.

const noRights: ActivityRights = { ai: null, diskGb: null, accelDays: null, vipDays: null };

/** Without an account it shows what everybody can earn. */
export function hubPageJson(hub: MemberHubState, signedIn: boolean, rights: ActivityRights | null): Hub {
  const { points, level, tier } = hub.level;
  // `signed` and `dayPoints` leave as a sorted array and a plain object, ready for JSON. The sort
  // needs its comparator: by default it compares text and puts day 10 before day 2.
  const { year, month, today, daysInMonth, firstWeekday, signed, dayPoints, makeupLeft, makeupCost } = hub.calendar;
  const tasks = (list: readonly MemberTask[]) => list.map((task) => taskPageJson(task, signedIn));
  return {
    loggedIn: signedIn,
    points: signedIn ? points : null,
    level: signedIn ? level : null,
    tier: signedIn ? tier : null,
    rights: rights ?? noRights,
    meta: metaOf("hub"),
    sign: {
      year,
      month,
      today,
      daysInMonth,
      firstWeekday,
      signed: signedIn ? [...signed].sort((a, b) => a - b) : [],
      dayPoints: Object.fromEntries(dayPoints),
      makeupLeft: signedIn ? makeupLeft : null,
      makeupCost,
      milestones: hub.calendar.milestones.map((stone) => ({ ...stone, reached: signedIn && stone.reached })),
    },
    tasks: { new: tasks(hub.newTasks), daily: tasks(hub.dailyTasks), grow: tasks(hub.growTasks) },
    limited: [],
  };
}

function taskPageJson({ state, progress, ...task }: MemberTask, signedIn: boolean): Task {
  return { ...task, state: signedIn ? state : "todo", ...(signedIn && progress && { progress }) };
}

/** `member` is null for people who aren't signed in. */
export function welfarePageJson(
  items: readonly WelfareItem[],
  member: { readonly points: number; readonly pendingKeys: ReadonlyMap<string, string> } | null,
): Welfare {
  // A sold-out item has stock 0 even with `monthlyLeft` 5, and -1 left gives 0 too. `pendingKey`
  // is null for a member without an open attempt, but absent when nobody is signed in.
  return {
    page: { title: "", note: "" },
    meta: metaOf("welfare"),
    loggedIn: member !== null,
    points: member?.points ?? null,
    items: items.map(({ id, reward, price, soldOut, monthlyLeft }) => ({
      id,
      reward,
      desc: "",
      cost: price,
      stock: soldOut ? 0 : Math.max(monthlyLeft, 0),
      soldOut,
      ...(member && { pendingKey: member.pendingKeys.get(id) ?? null }),
    })),
  };
}

export function claimResultPageJson({ reward, growth, milestone, levelUp }: ClaimResult): Booking {
  // Only null drops `levelUp`; another falsy value would still be sent.
  return { reward, growth, ...(milestone && { milestone }), ...(levelUp !== null && { levelUp }) };
}

export function claimsPageJson({ items, nextCursor }: MemberPage<WelfareClaim>): ClaimsPage {
  // The day is the one in UTC, which near midnight can differ from the person's own.
  return {
    items: items.map(({ id, itemId, reward, price, at }) => ({
      id,
      itemId,
      reward,
      cost: price,
      at: at === null ? null : formatIsoDate(at, "utc"),
    })),
    nextCursor,
  };
}

function metaOf(activityId: string): PageMeta {
  return { activityId, activityVersion: "", period: 0, group: "excluded" };
}
