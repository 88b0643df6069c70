/*
 * Keeps a list of news for each account and serves it as messages that can be paged, counted,
 * marked as read and deleted. `add` stores what happened as JSON, and a trigger in the database
 * stores the welcome. Title and body come into being only when the list is read, from `textOf`.
 * Deleting empties the news but not the row, so each query has to leave out rows without news.
 */
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { JsonFields } from "../json-fields.ts";
import type { Routes } from "../subject.node.ts";
import type { MemberServices } from "./member-services.node.ts";
import { type Reward, rewardJson } from "./rewards.ts";

/** What has happened to a member. */
export type News =
  | { readonly kind: "welcome" }
  /** Something was exchanged; null is for good. */
  | { readonly kind: "exchange"; readonly reward: Reward; readonly until: number | null }
  /** An invited friend is active, and has brought so many points. */
  | { readonly kind: "friend"; readonly points: number };

/**
 * A row as the list selects it. The table allows news to be null, but the query has already left
 * those rows out.
 */
interface MessageRow {
  readonly id: number;
  /** A `News` as JSON. */
  readonly news: string;
  readonly read: 0 | 1;
  readonly at: number;
}

/** Tells members what has happened. Only that is stored: the text is written for whoever reads it, in their language. */
export class Messages {
  readonly #member: MemberServices;

  /**
   * The trigger welcomes an account with its first session, without a call to `add`. Later
   * sessions find a row and add nothing.
   */
  constructor(member: MemberServices) {
    this.#member = member;
    // A deleted message loses its news and keeps its row: who had one before isn't welcomed again.
    member.database.create(`
      CREATE TABLE IF NOT EXISTS member_messages (
        id INTEGER PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
        news TEXT, read INTEGER NOT NULL DEFAULT 0, at INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX IF NOT EXISTS member_messages_of ON member_messages (account, id);
      CREATE TRIGGER IF NOT EXISTS member_welcome AFTER INSERT ON sessions
      WHEN NOT EXISTS (SELECT 1 FROM member_messages WHERE account = NEW.account) BEGIN
        INSERT INTO member_messages (account, news, at) VALUES (NEW.account, '{"kind":"welcome"}', NEW.seen_at);
      END;
    `);
  }

  add(account: string, news: News): void {
    const { database, now } = this.#member;
    // `now` is called apart from its object, so it must work without `this`. A new row is unread
    // by default.
    database.run`INSERT INTO member_messages (account, news, at) VALUES (${account}, ${JSON.stringify(news)}, ${now()})`;
  }

  /**
   * All statements ask for the account of the session, so somebody else's id matches nothing and
   * counts as 0.
   */
  routes(): Routes {
    const { database } = this.#member;
    return {
      "GET /api/v1/member/messages": (request) =>
        this.#member.page(
          request,
          (before, limit) => database.all<MessageRow>`
            SELECT id, news, read, at FROM member_messages
            WHERE account = ${request.session.account} AND news IS NOT NULL AND id < ${before}
            ORDER BY id DESC LIMIT ${limit}`,
          ({ id, news, read, at }) => {
            const { kind, ...text } = textOf(JSON.parse(news), request);
            // Ids go out as strings, and `idsOf` accepts them only as such.
            return { id: String(id), kind, ...text, read: read === 1, created_at: new Date(at).toISOString() };
          },
        ),

      "GET /api/v1/member/messages/unread-count": ({ session }) =>
        database.one`SELECT count(*) AS count FROM member_messages
          WHERE account = ${session.account} AND news IS NOT NULL AND read = 0`,

      "POST /api/v1/member/messages/read": async (request) => {
        const fields = await request.json();
        const { account } = request.session;
        // With `all` set the ids aren't looked at; if it is false or absent, they are required.
        const isForAll = fields.has("all") && fields.boolean("all");
        // Asking for unread rows makes the count say how many have changed. Repeating the request
        // gives 0.
        const count = isForAll
          ? database.run`UPDATE member_messages SET read = 1 WHERE account = ${account} AND news IS NOT NULL AND read = 0`
          : database.run`UPDATE member_messages SET read = 1 WHERE account = ${account} AND news IS NOT NULL AND read = 0
              AND id IN (SELECT value FROM json_each(${idsOf(fields)}))`;
        return { count };
      },

      "POST /api/v1/member/messages/delete": async (request) => {
        const ids = idsOf(await request.json());
        const count = database.run`UPDATE member_messages SET news = NULL
          WHERE account = ${request.session.account} AND news IS NOT NULL AND id IN (SELECT value FROM json_each(${ids}))`;
        return { count };
      },
    };
  }
}

/** The ids that a request names, as a JSON list. */
function idsOf(fields: JsonFields): string {
  const ids = fields.list("ids");
  if (!ids.every((id) => typeof id === "string")) throw new CloudError("bad_request");
  // One string serves as a single parameter for `json_each`, however many ids there are. SQLite
  // compares "12" with the integer 12 as equal, while a text that is no number matches no row.
  return JSON.stringify(ids);
}

/**
 * There is no default case, so a new kind of news doesn't compile until it has a text.
 */
function textOf(news: News, request: CloudRequest): { kind: string; title: string; body: string } {
  const { kind } = news;
  switch (kind) {
    case "welcome":
      return {
        kind,
        title: request.pick("积分有什么用", "What points are for"),
        body: request.pick(
          "每天签到、完成任务都能得积分。积分可以在活动中心兑换网盘空间和 VIP。",
          "Check in every day and finish tasks to earn points. In the activity center you can exchange them for more drive space and VIP.",
        ),
      };
    case "exchange": {
      const { label } = rewardJson(news.reward, request);
      // Null stays null here, to pick the sentence for what doesn't end.
      const day = news.until === null ? null : dayIn(request.pick("zh-CN", "en"), news.until);
      return {
        kind,
        title: request.pick(`已到账: ${label}`, `Delivered: ${label}`),
        body:
          day === null
            ? request.pick("长期有效。", "Yours for good.")
            : request.pick(`有效期至 ${day}。`, `Until ${day}.`),
      };
    }
    case "friend":
      return {
        kind,
        title: request.pick("你邀请的好友已激活", "A friend you invited is active"),
        body:
          news.points > 0
            ? request.pick(`你获得了 ${news.points} 积分。`, `You got ${news.points} points.`)
            : request.pick("谢谢你的邀请。", "Thank you for inviting them."),
      };
  }
}

/**
 * No time zone is given, so the day is that of the process. In English it reads like "April 9,
 * 2030".
 */
function dayIn(language: string, time: number): string {
  return new Intl.DateTimeFormat(language, { dateStyle: "long" }).format(time);
}
