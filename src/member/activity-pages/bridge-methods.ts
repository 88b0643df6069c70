import type { ActivityRights } from "../entitlements.ts";
import type { CheckinMilestone, MemberReward } from "../member-records.ts";

/** What these pages may ask of the app, and what they hear. */
export interface BridgeMethods {
  env(): AppLook;
  login(): { readonly loggedIn: boolean };
  getHub(): Hub;
  checkin(key: string): Booking;
  makeup(day: number, key: string): Booking;
  claimTask(taskId: string, key: string): Booking;
  getWelfare(): Welfare;
  redeem(itemId: string, key: string, isRetry: boolean, price: number): { readonly reward: MemberReward };
  getPendingRedeem(itemId: string): { readonly key: string } | null;
  ackRedeem(key: string): null;
  getWelfareClaims(cursor: string | null): ClaimsPage;
}

export interface AppLook {
  readonly theme: "light" | "dark";
  readonly reducedMotion: boolean;
  readonly brandName: string;
  /** "zh-Hans", "zh-Hant" or "en". */
  readonly locale: string;
  readonly skin: string;
  readonly deviceTier: string;
}

/** Which activity a page is. */
export interface PageMeta {
  readonly activityId: string;
  readonly activityVersion: string;
  readonly period: number;
  readonly group: string;
}

/** What belongs to a member is null for people who aren't signed in. */
export interface Hub {
  readonly loggedIn: boolean;
  readonly points: number | null;
  readonly level: number | null;
  readonly tier: string | null;
  readonly rights: ActivityRights;
  readonly sign: Month;
  readonly tasks: Readonly<Record<"new" | "daily" | "grow", readonly Task[]>>;
  readonly meta: PageMeta;
  /** Activities for a limited time. */
  readonly limited: readonly unknown[];
  readonly rules?: Rules;
}

export interface Month {
  readonly year: number;
  readonly month: number;
  /** The day of the month, as the server counts it. */
  readonly today: number;
  readonly daysInMonth: number;
  /** How many cells are free before the first day. */
  readonly firstWeekday: number;
  readonly signed: readonly number[];
  readonly dayPoints: Readonly<Record<string, number>>;
  readonly makeupLeft: number | null;
  readonly makeupCost: number;
  readonly milestones: readonly CheckinMilestone[];
}

export interface Task {
  readonly id: string;
  readonly title: string;
  readonly desc: string;
  readonly reward: MemberReward;
  readonly feature: string;
  /** "todo", "claimable" or "claimed". */
  readonly state: string;
  readonly progress?: { readonly now: number; readonly total: number };
}

/** What a check-in or a task has given. */
export interface Booking {
  readonly reward: MemberReward;
  readonly growth: number;
  readonly milestone?: MemberReward;
  /** The new level. */
  readonly levelUp?: number;
}

export interface Welfare {
  readonly loggedIn: boolean;
  readonly points: number | null;
  readonly items: readonly WelfareOffer[];
  readonly page: { readonly title: string; readonly note: string };
  readonly meta: PageMeta;
  readonly rules?: Rules;
}

export interface WelfareOffer {
  readonly id: string;
  readonly reward: MemberReward;
  readonly cost: number;
  /** How often this member can still have it this month. */
  readonly stock: number;
  readonly soldOut: boolean;
  /** The key of an exchange whose outcome the person hasn't been told. */
  readonly pendingKey?: string | null;
}

export interface ClaimsPage {
  readonly items: readonly {
    readonly id: string;
    readonly reward: MemberReward;
    readonly cost: number;
    readonly at: string | null;
  }[];
  readonly nextCursor: string | null;
}

/** The server may write whatever it likes there; `sentencesOf` reads it. */
export type Rules = Readonly<Record<string, unknown>>;

export function sentencesOf(rules: Rules | undefined, about: string): string[] {
  const sentences = rules?.[about];
  return Array.isArray(sentences) ? sentences.filter((sentence) => typeof sentence === "string") : [];
}
