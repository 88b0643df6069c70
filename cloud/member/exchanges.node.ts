import type { Benefit } from "../accounts/entitlements.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { MemberServices } from "./member-services.node.ts";
import type { Messages } from "./messages.node.ts";
import { type Reward, rewardJson } from "./rewards.ts";

interface Item {
  readonly id: string;
  readonly reward: Reward & { readonly kind: Benefit };
  readonly price: number;
  /** How often a member can have it each month. */
  readonly monthly: number;
  /** How often all members together can have it each day. */
  readonly daily: number;
}

interface ClaimRow {
  readonly id: number;
  readonly item: string;
  readonly kind: Benefit;
  readonly amount: number;
  readonly price: number;
  readonly at: number;
}

/** What members get for their points. Everything offered works at once, and is booked together with its price. */
export function exchangeRoutes(member: MemberServices, messages: Messages): Routes {
  const { database, limits, entitlements, points, now } = member;
  database.create(`
    CREATE TABLE IF NOT EXISTS member_exchanges (
      id INTEGER PRIMARY KEY AUTOINCREMENT, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      item TEXT NOT NULL, kind TEXT NOT NULL, amount INTEGER NOT NULL, price INTEGER NOT NULL,
      at INTEGER NOT NULL, day TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS member_exchanges_of ON member_exchanges (account, id);
    CREATE INDEX IF NOT EXISTS member_exchanges_by_day ON member_exchanges (item, day);
  `);

  const items: readonly Item[] = [
    {
      id: "no-ads-week",
      reward: { kind: "no_ads", amount: 7 },
      price: limits.noAdsPrice,
      monthly: limits.noAdsAMonth,
      daily: Number.POSITIVE_INFINITY,
    },
    {
      id: "drive-10",
      reward: { kind: "storage", amount: 10 },
      price: limits.storagePrice,
      monthly: limits.storageAMonth,
      daily: Number.POSITIVE_INFINITY,
    },
    {
      id: "vip-month",
      reward: { kind: "vip", amount: 30 },
      price: limits.vipPrice,
      monthly: limits.vipAMonth,
      daily: limits.vipADay,
    },
  ];

  const isSoldOut = ({ id, daily }: Item) =>
    database.one<{ count: number }>`
      SELECT count(*) AS count FROM member_exchanges WHERE item = ${id} AND day = ${member.today.toString()}`!.count >=
    daily;

  const monthlyLeft = ({ id, monthly }: Item, account: string) => {
    const { count } = database.one<{ count: number }>`
      SELECT count(*) AS count FROM member_exchanges
      WHERE account = ${account} AND item = ${id} AND day LIKE ${`${member.today.toPlainYearMonth()}-%`}`!;
    return Math.max(monthly - count, 0);
  };

  const itemJson = (item: Item, request: CloudRequest) => ({
    id: item.id,
    reward: rewardJson(item.reward, request),
    price: item.price,
    sold_out: isSoldOut(item),
  });

  const exchange = (item: Item, request: CloudRequest, account: string) => {
    if (monthlyLeft(item, account) === 0) throw new CloudError("limit_reached");
    if (isSoldOut(item)) throw new CloudError("sold_out");
    const { id, reward, price } = item;
    points.spend(account, price);
    const until = entitlements.give(account, reward.kind, reward.amount);
    messages.add(account, { kind: "exchange", reward, until });
    const row = database.one<ClaimRow>`
      INSERT INTO member_exchanges (account, item, kind, amount, price, at, day)
      VALUES (${account}, ${id}, ${reward.kind}, ${reward.amount}, ${price}, ${now()}, ${member.today.toString()})
      RETURNING id, item, kind, amount, price, at`!;
    return claimJson(row, request);
  };

  const actionOf = ({ params }: CloudRequest) => `exchange ${params.id}`;

  return {
    "GET /api/v1/member/public/welfare": (request) => ({
      items: items.map((item) => ({ ...itemJson(item, request), monthly_limit_per_user: item.monthly })),
    }),

    "GET /api/v1/member/welfare": (request) => {
      const { account } = request.session;
      return {
        items: items.map((item) => ({
          ...itemJson(item, request),
          // Another price is another version: nobody has to remember to raise a number.
          price_version: item.price,
          monthly_left: monthlyLeft(item, account),
        })),
      };
    },

    "POST /api/v1/member/welfare/:id/exchange": async (request) => {
      const version = (await request.json()).integer("price_version");
      return member.bookOnce(request, actionOf(request), (account) => {
        const item = items.find(({ id }) => id === request.params.id);
        if (!item) throw new CloudError("not_found");
        if (version !== item.price) throw new CloudError("price_changed");
        return exchange(item, request, account);
      });
    },

    "GET /api/v1/member/welfare/:id/exchange": (request) => {
      const claim = member.findBooking(request, actionOf(request));
      return claim ? { status: "done", claim } : { status: "none" };
    },

    "GET /api/v1/member/welfare/claims": (request) =>
      member.page(
        request,
        (before, limit) => database.all<ClaimRow>`
          SELECT id, item, kind, amount, price, at FROM member_exchanges
          WHERE account = ${request.session.account} AND id < ${before} ORDER BY id DESC LIMIT ${limit}`,
        (row) => claimJson(row, request),
      ),
  };
}

function claimJson({ id, item, kind, amount, price, at }: ClaimRow, request: CloudRequest) {
  const time = new Date(at).toISOString();
  return {
    // People read it as the number of their order.
    id: `${time.slice(0, 10).replaceAll("-", "")}${String(id).padStart(6, "0")}`,
    item_id: item,
    reward: rewardJson({ kind, amount }, request),
    price,
    at: time,
  };
}
