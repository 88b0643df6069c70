/*
 * Offers tasks, works out how far a member has come with them, and gives the reward when it is
 * claimed. Progress isn't stored as such: `done` derives it each time from reported events, the
 * account, check-ins or invitations. Two tables stand behind this, one for events, each stored
 * once, and one for claims, each for a period. The lists and the claim both go by `done` and
 * `#periodOf`, so that a task shown as claimable can be claimed.
 */
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { CheckIns } from "./check-ins.node.ts";
import type { Invitations } from "./invitations.node.ts";
import type { MemberServices } from "./member-services.node.ts";
import { rewardJson } from "./rewards.ts";

/** In Chinese and English. */
type Texts = readonly [string, string];

interface Task {
  readonly id: string;
  /** Daily ones begin anew each day; the others are done once. */
  readonly list: "new" | "daily" | "grow";
  /** The activity pages choose picture and section by it. */
  readonly feature: "search" | "drive" | "player" | "account" | "invite" | "ai" | "checkin";
  readonly title: Texts;
  /** Where it is done, by the names that the menu has. */
  readonly place: Texts;
  /**
   * Points and growth are read from the task itself when it is handed to `reward` as a whole.
   */
  readonly points: number;
  readonly growth: number;
  /**
   * `done` may go beyond it; whoever shows or compares the two has to allow for that.
   */
  readonly total: number;
  /**
   * Only tasks with a unit show progress.
   */
  readonly unit?: Texts;
  /** How much of `total` is done. Without an account nothing is. */
  done(account: string | null): number;
}

/** What members do elsewhere in the app, as it reports it. It also reports what no task counts. */
const countedEvents: readonly string[] = ["drive_opened", "search_submitted", "media_played", "ai_asked"];

/** What members can do for points. A reward has to be taken; until then it stays, or until the day is over. */
export class Tasks {
  readonly #member: MemberServices;
  readonly #tasks: readonly Task[];

  constructor(member: MemberServices, checkIns: CheckIns, invitations: Invitations) {
    this.#member = member;
    const { database } = member;
    // The day isn't part of the key of an event. An id that is reported again on the next day is
    // therefore ignored and doesn't count twice.
    database.create(`
      CREATE TABLE IF NOT EXISTS member_events (
        account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, event TEXT NOT NULL, id TEXT NOT NULL,
        day TEXT NOT NULL, PRIMARY KEY (account, event, id)
      ) STRICT, WITHOUT ROWID;
      CREATE INDEX IF NOT EXISTS member_events_by_day ON member_events (day, account, event);
      CREATE TABLE IF NOT EXISTS member_tasks (
        account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, task TEXT NOT NULL, period TEXT NOT NULL,
        PRIMARY KEY (account, task, period)
      ) STRICT, WITHOUT ROWID;
    `);
    this.#forgetOldEvents();

    // `member.today` is read at each call. Taken once up here, it would keep the day on which the
    // cloud was started. A null account equals nothing in SQL, so the count is 0.
    const countToday = (account: string | null, event: string) =>
      database.one<{ count: number }>`SELECT count(*) AS count FROM member_events
        WHERE account = ${account} AND event = ${event} AND day = ${member.today.toString()}`!.count;
    this.#tasks = [
      {
        id: "open-drive",
        list: "new",
        feature: "drive",
        title: ["打开网盘", "Open Drive"],
        place: ["菜单 → 网盘", "Menu → Drive"],
        points: 10,
        growth: 2,
        total: 1,
        // Asks for no day, so an event from yesterday still counts.
        done: (account) =>
          database.one`SELECT 1 FROM member_events WHERE account = ${account} AND event = 'drive_opened'` ? 1 : 0,
      },
      {
        id: "add-contact",
        list: "new",
        feature: "account",
        title: ["绑定邮箱或手机号", "Link an email or phone"],
        place: ["菜单 → 我的 → 账号与安全", "Menu → Me → Account & security"],
        points: 20,
        growth: 2,
        total: 1,
        // Goes by what the account has now, not by what it once had.
        done: (account) =>
          database.one`SELECT 1 FROM accounts WHERE id = ${account} AND (email IS NOT NULL OR phone IS NOT NULL)`
            ? 1
            : 0,
      },
      {
        id: "search",
        list: "daily",
        feature: "search",
        title: ["搜索三次", "Search three times"],
        place: ["在地址栏或主页搜索框里", "In the address bar or on the home page"],
        points: 10,
        growth: 1,
        total: 3,
        unit: ["次", "times"],
        done: (account) => countToday(account, "search_submitted"),
      },
      {
        id: "watch",
        list: "daily",
        feature: "player",
        title: ["看一个视频", "Watch something"],
        place: ["播放主页上的影片或网盘里的视频", "A film on the home page, or a video in your drive"],
        points: 10,
        growth: 1,
        total: 1,
        done: (account) => countToday(account, "media_played"),
      },
      {
        id: "ask",
        list: "daily",
        feature: "ai",
        title: ["用一次 AI 搜片", "Find something with AI search"],
        place: ["菜单 → AI 搜片", "Menu → AI Search"],
        points: 10,
        growth: 1,
        total: 1,
        done: (account) => countToday(account, "ai_asked"),
      },
      {
        id: "week",
        list: "grow",
        feature: "checkin",
        title: ["连续签到七天", "Check in seven days in a row"],
        place: ["在活动中心签到", "In the activity center"],
        points: 50,
        growth: 5,
        total: 7,
        unit: ["天", "days"],
        // A method and not an arrow function, because `this` has to be the task.
        done(account) {
          const { current, longest } = checkIns.streaksOf(account);
          // Once seven days were reached the task stays done, even if the streak is back at 0.
          // Before that the current streak counts: with a longest of 5 and a current one of 2, it
          // shows 2.
          return longest >= this.total ? longest : current;
        },
      },
      {
        id: "friend",
        list: "grow",
        feature: "invite",
        title: ["邀请一位好友", "Invite a friend"],
        place: ["菜单 → 我的 → 邀请好友; 好友签到后算完成", "Menu → Me → Invite friends. Counts once they check in"],
        points: 50,
        growth: 5,
        total: 1,
        done: (account) => invitations.countsOf(account).activated,
      },
    ];
  }

  /** All tasks, with what an account has done of them. */
  listsFor(request: CloudRequest, account: string | null): Record<Task["list"], object[]> {
    const listOf = (list: Task["list"]) =>
      this.#tasks.filter((task) => task.list === list).map((task) => this.#taskJson(task, request, account));
    return { new: listOf("new"), daily: listOf("daily"), grow: listOf("grow") };
  }

  routes(): Routes {
    const { database } = this.#member;
    return {
      "GET /api/v1/member/public/tasks": (request) => this.listsFor(request, null),

      "POST /api/v1/member/tasks/:id/claim": (request) =>
        this.#member.bookOnce(request, `task ${request.params.id}`, (account) => {
          const task = this.#tasks.find(({ id }) => id === request.params.id);
          if (!task) throw new CloudError("not_found");
          // The row itself decides whether this is the first claim: if it is already there,
          // nothing is added and the count is 0.
          const added = database.run`INSERT OR IGNORE INTO member_tasks (account, task, period)
            VALUES (${account}, ${task.id}, ${this.#periodOf(task)})`;
          if (added === 0) throw new CloudError("already_claimed");
          // The claim is already written at this point. It relies on `bookOnce` to undo that when
          // this throws; otherwise a claim made too early would use up the reward.
          if (task.done(account) < task.total) throw new CloudError("task_not_done");
          return this.#member.reward(request, account, task);
        }),

      "POST /api/v1/member/events": async (request) => {
        const fields = await request.json();
        const { account } = request.session;
        const [event, id] = [fields.text("event"), fields.text("id")];
        // "drive-01" just passes with its 8 characters. The id is checked before the event, so an
        // event that nobody counts needs a proper one too.
        if (!/^[A-Za-z0-9_-]{8,64}$/.test(id)) throw new CloudError("bad_request");
        // An unknown event is accepted and dropped, so the app may report more than is counted
        // here.
        if (!countedEvents.includes(event)) return;
        this.#forgetOldEvents();
        // An event counts for today, whenever it was: the app may have been without a network.
        database.run`INSERT OR IGNORE INTO member_events (account, event, id, day)
          VALUES (${account}, ${event}, ${id}, ${this.#member.today.toString()})`;
      },
    };
  }

  #taskJson(task: Task, request: CloudRequest, account: string | null): object {
    const { id, feature, growth, total, unit } = task;
    // Five searches show as 3 of 3. Without the cap, the comparison with `total` below would miss
    // whoever did more than was asked.
    const done = Math.min(task.done(account), total);
    const isClaimed = this.#member.database.one`
      SELECT 1 FROM member_tasks WHERE account = ${account} AND task = ${id} AND period = ${this.#periodOf(task)}`;
    return {
      id,
      title: request.pick(...task.title),
      desc: request.pick(...task.place),
      reward: rewardJson({ kind: "points", amount: task.points }, request),
      growth,
      feature,
      state: isClaimed ? "claimed" : done === total ? "claimable" : "todo",
      ...(unit && { progress: { now: done, total, unit: request.pick(...unit) } }),
    };
  }

  /**
   * A daily task can be claimed once for each date. The others have one period for good, so their
   * first claim is the last.
   */
  #periodOf({ list }: Task): string {
    return list === "daily" ? this.#member.today.toString() : "";
  }

  #forgetOldEvents(): void {
    const { database, today, limits } = this.#member;
    // The dates are compared as text, which works because year, month and day stand in this order
    // with leading zeros. With 30 days to keep, on 2030-03-31 all before 2030-03-01 goes, and that
    // day itself stays.
    database.run`DELETE FROM member_events WHERE day < ${today.subtract({ days: limits.eventDays }).toString()}`;
  }
}
