/*
 * Turns decoded JSON from the member replies into readonly records that the pages can use without
 * checking fields again. Each parser reads its fields through the helpers of `lenient-fields.ts`,
 * and nested rewards go through `parseMemberReward`. A whole hub reply and the three separate
 * replies meet in `hubStateOf`, so both give the same shape. Nothing here keeps state or calls the
 * server, so the parsers can run in any order.
 */
import { type JsonMembers, membersOf } from "../formats/json.ts";
import { integerOf, isNumber, objectsOf, optionalTextOf, textOf, timeOf } from "./lenient-fields.ts";

/** What there is to get: points, or whatever else the label says. */
export interface MemberReward {
  /** "points", "none" … */
  readonly kind: string;
  readonly amount: number;
  readonly label: string;
}

export interface MemberTask {
  readonly id: string;
  readonly title: string;
  readonly desc: string;
  readonly reward: MemberReward;
  readonly growth: number;
  readonly feature: string;
  /** "todo", "claimable", "claimed" … */
  readonly state: string;
  /**
   * Null when the reply has no progress object, which is different from a progress whose numbers
   * are 0.
   */
  readonly progress: { readonly now: number; readonly total: number; readonly unit: string } | null;
}

export interface CheckinMilestone {
  readonly days: number;
  readonly fullMonth: boolean;
  readonly reward: MemberReward;
  /**
   * True just for a literal `true` in the reply; 1 or "true" counts as not reached.
   */
  readonly reached: boolean;
}

/** The check-ins of the current month. */
export interface CheckinCalendar {
  /**
   * Year, month and today come from the reply and not from the device's clock, so a device in
   * another time zone still shows the server's day.
   */
  readonly year: number;
  readonly month: number;
  /** The day of the month. */
  readonly today: number;
  readonly daysInMonth: number;
  /** As the server numbers it. */
  readonly firstWeekday: number;
  /**
   * Being a set, it holds a day once even if the reply repeats it.
   */
  readonly signed: ReadonlySet<number>;
  /**
   * Keyed by numbers, although the reply has text keys: look up 3, not "3".
   */
  readonly dayPoints: ReadonlyMap<number, number>;
  readonly makeupLeft: number;
  /** In points. */
  readonly makeupCost: number;
  readonly milestones: readonly CheckinMilestone[];
  /**
   * Null when the reply gives no number or a negative one: -1 becomes null, while 0 stays a real
   * streak of 0.
   */
  readonly streak: number | null;
}

export interface MemberLevel {
  readonly points: number;
  readonly level: number;
  readonly tier: string;
  readonly tierExpiresAt: number | null;
}

export interface MemberHubState {
  readonly level: MemberLevel;
  readonly calendar: CheckinCalendar;
  readonly newTasks: readonly MemberTask[];
  readonly dailyTasks: readonly MemberTask[];
  readonly growTasks: readonly MemberTask[];
}

/** Something that points can be exchanged for. */
export interface WelfareItem {
  readonly id: string;
  readonly reward: MemberReward;
  /**
   * `PointsExchange` compares this strictly with the price that the page sends back, and refuses a
   * new exchange with "price_changed" if they differ.
   */
  readonly price: number;
  /** Goes back with the exchange: nobody pays a price that they haven't seen. */
  readonly priceVersion: number;
  readonly soldOut: boolean;
  /**
   * For an item from `parsePublicWelfareItem` this is the whole monthly limit per user, because
   * nobody's exchanges have been subtracted.
   */
  readonly monthlyLeft: number;
}

/** An exchange that was made. */
export interface WelfareClaim {
  readonly id: string;
  readonly itemId: string;
  readonly reward: MemberReward;
  readonly price: number;
  readonly at: number | null;
}

/** What a check-in or a task has given. */
export interface ClaimResult {
  readonly reward: MemberReward;
  readonly growth: number;
  /**
   * Null when the reply has no milestone object.
   */
  readonly milestone: MemberReward | null;
  /** The new level. */
  readonly levelUp: number | null;
}

/** A part of a longer list. */
export interface MemberPage<T> {
  readonly items: readonly T[];
  /** Null on the last page. */
  readonly nextCursor: string | null;
}

export interface MemberMessage {
  readonly id: string;
  readonly kind: string;
  readonly title: string;
  readonly body: string;
  readonly link: string | null;
  readonly read: boolean;
  readonly createdAt: number | null;
}

/** A change of the balance. */
export interface PointsEntry {
  /** "grant", "spend" … */
  readonly kind: string;
  readonly delta: number;
  readonly at: number | null;
}

export interface InviteInfo {
  readonly code: string;
  readonly invited: number;
  readonly activated: number;
  readonly rewarded: number;
}

/**
 * Takes anything, since a reward may be absent from the reply. What isn't an object is read as an
 * empty one, so callers get a complete reward of kind "none" and never null. Where the absence
 * itself matters, the caller has to test for it first, as `parseClaimResult` does.
 */
export function parseMemberReward(json: unknown): MemberReward {
  const { kind, amount, label } = membersOf(json) ?? {};
  return { kind: textOf(kind, "none"), amount: integerOf(amount), label: textOf(label) };
}

function parseMemberTask(json: JsonMembers): MemberTask {
  // Read before the record is built, so that a missing object makes the whole progress null
  // instead of a record filled with fallbacks.
  const progress = membersOf(json.progress);
  return {
    id: textOf(json.id),
    title: textOf(json.title),
    desc: textOf(json.desc),
    reward: parseMemberReward(json.reward),
    growth: integerOf(json.growth),
    feature: textOf(json.feature),
    state: textOf(json.state, "todo"),
    progress: progress && {
      now: integerOf(progress.now),
      total: integerOf(progress.total),
      unit: textOf(progress.unit),
    },
  };
}

/**
 * Drops single entries that make no sense and keeps the rest, so one bad day doesn't cost the
 * whole calendar.
 */
export function parseCheckinCalendar(json: JsonMembers): CheckinCalendar {
  // The filter has to come before `integerOf`: afterwards a wrong entry could no longer be told
  // from a real day.
  const signed = Array.isArray(json.signed) ? json.signed.filter(isNumber) : [];
  // JSON has text keys, so they are tested before `Number` converts them; otherwise "x" would
  // become the key NaN. From {"3": 10, "x": 5, "4": "many"} just the pair under "3" is left. If
  // two keys mean the same number, such as "3" and "+3", the later entry wins in the map.
  const dayPoints = Object.entries(membersOf(json.dayPoints) ?? {}).filter(
    ([day, points]) => /^[-+]?\d+$/.test(day) && isNumber(points),
  );
  return {
    year: integerOf(json.year),
    month: integerOf(json.month),
    today: integerOf(json.today),
    daysInMonth: integerOf(json.daysInMonth),
    firstWeekday: integerOf(json.firstWeekday),
    signed: new Set(signed.map(integerOf)),
    dayPoints: new Map(dayPoints.map(([day, points]) => [Number(day), integerOf(points)])),
    makeupLeft: integerOf(json.makeupLeft),
    makeupCost: integerOf(json.makeupCost),
    milestones: objectsOf(json.milestones).map(({ days, fullMonth, reward, reached }) => ({
      days: integerOf(days),
      fullMonth: fullMonth === true,
      reward: parseMemberReward(reward),
      reached: reached === true,
    })),
    streak: isNumber(json.streak) && json.streak >= 0 ? integerOf(json.streak) : null,
  };
}

export function parseMemberLevel(json: JsonMembers): MemberLevel {
  return {
    points: integerOf(json.points),
    level: integerOf(json.level),
    tier: textOf(json.tier, "free"),
    tierExpiresAt: timeOf(json.tier_expires_at),
  };
}

/**
 * The level has no object of its own: its fields lie at the top of the reply, beside `sign` and
 * `tasks`. If one of those two is missing, an empty object stands in, and its part is built from
 * fallbacks.
 */
export function parseMemberHubState(json: JsonMembers): MemberHubState {
  return hubStateOf(json, membersOf(json.sign) ?? {}, membersOf(json.tasks) ?? {});
}

/** Like `parseMemberHubState`, from three replies: people who aren't signed in get the parts one by one. */
export function hubStateOf(level: JsonMembers, calendar: JsonMembers, tasks: JsonMembers): MemberHubState {
  return {
    level: parseMemberLevel(level),
    calendar: parseCheckinCalendar(calendar),
    newTasks: objectsOf(tasks.new).map(parseMemberTask),
    dailyTasks: objectsOf(tasks.daily).map(parseMemberTask),
    growTasks: objectsOf(tasks.grow).map(parseMemberTask),
  };
}

/**
 * An item counts as sold out just for a literal `true`, so a reply without the field leaves it on
 * offer.
 */
export function parseWelfareItem(json: JsonMembers): WelfareItem {
  return {
    id: textOf(json.id),
    reward: parseMemberReward(json.reward),
    price: integerOf(json.price),
    priceVersion: integerOf(json.price_version),
    soldOut: json.sold_out === true,
    monthlyLeft: integerOf(json.monthly_left),
  };
}

/** As everybody sees it: nobody can exchange anything without an account. */
export function parsePublicWelfareItem(json: JsonMembers): WelfareItem {
  // The spread must come first, because the two fields after it replace what `parseWelfareItem`
  // has read. With a `monthly_limit_per_user` of 3, `monthlyLeft` is 3 whatever `monthly_left`
  // says.
  return { ...parseWelfareItem(json), priceVersion: 0, monthlyLeft: integerOf(json.monthly_limit_per_user) };
}

export function parseWelfareClaim(json: JsonMembers): WelfareClaim {
  return {
    id: textOf(json.id),
    itemId: textOf(json.item_id),
    reward: parseMemberReward(json.reward),
    price: integerOf(json.price),
    at: timeOf(json.at),
  };
}

/**
 * `parseMemberReward` never gives null, so the milestone is tested with `membersOf` first;
 * otherwise each claim would seem to have reached one. `levelUp` is tested in the same way, to
 * keep "no new level" apart from a level number.
 */
export function parseClaimResult(json: JsonMembers): ClaimResult {
  return {
    reward: parseMemberReward(json.reward),
    growth: integerOf(json.growth),
    milestone: membersOf(json.milestone) && parseMemberReward(json.milestone),
    levelUp: isNumber(json.levelUp) ? integerOf(json.levelUp) : null,
  };
}

/** Asks for the page behind the one that gave the cursor. The server decides how long pages are. */
export function pageQuery(cursor: string | null): Readonly<Record<string, string>> {
  // The null of a last page gives the same empty query as a first request, so a caller must stop
  // there or it starts over.
  return cursor === null ? {} : { cursor };
}

/**
 * `parseItem` is handed straight to `map`, which also passes the index and the array. A parser
 * with an optional second parameter would therefore receive the index; wrap it in that case.
 */
export function parseMemberPage<T>(json: JsonMembers, parseItem: (item: JsonMembers) => T): MemberPage<T> {
  return { items: objectsOf(json.items).map(parseItem), nextCursor: optionalTextOf(json.next_cursor) };
}

export function parseMemberMessage(json: JsonMembers): MemberMessage {
  return {
    id: textOf(json.id),
    kind: textOf(json.kind),
    title: textOf(json.title),
    body: textOf(json.body),
    link: optionalTextOf(json.link),
    read: json.read === true,
    createdAt: timeOf(json.created_at),
  };
}

export function parsePointsEntry(json: JsonMembers): PointsEntry {
  return { kind: textOf(json.kind), delta: integerOf(json.delta_minor), at: timeOf(json.at) };
}

export function parseInviteInfo(json: JsonMembers): InviteInfo {
  return {
    code: textOf(json.code),
    invited: integerOf(json.invited),
    activated: integerOf(json.activated),
    rewarded: integerOf(json.rewarded),
  };
}
