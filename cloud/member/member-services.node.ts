import type { Entitlements } from "../accounts/entitlements.node.ts";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { CloudServices } from "../subject.node.ts";
import { memberLimits } from "./member-limits.ts";
import { levelOf, Points } from "./points.node.ts";
import { rewardJson } from "./rewards.ts";

/** What the parts of the member rewards share. */
export class MemberServices {
  readonly database: CloudDatabase;
  readonly now: () => number;
  readonly limits: typeof memberLimits;
  readonly entitlements: Entitlements;
  readonly points: Points;

  constructor(cloud: CloudServices) {
    this.database = cloud.database;
    this.now = cloud.now;
    this.limits = cloud.limits(memberLimits);
    this.entitlements = cloud.entitlements;
    this.points = new Points(cloud.database, cloud.now);
    cloud.database.create(`
      CREATE TABLE IF NOT EXISTS member_bookings (
        account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, key TEXT NOT NULL,
        action TEXT NOT NULL, answer TEXT NOT NULL,
        PRIMARY KEY (account, key)
      ) STRICT, WITHOUT ROWID;
    `);
  }

  /** The date where the cloud runs. */
  get today(): Temporal.PlainDate {
    const zone = Temporal.Now.timeZoneId();
    return Temporal.Instant.fromEpochMilliseconds(this.now()).toZonedDateTimeISO(zone).toPlainDate();
  }

  /**
   * Books something once for the key that the request brings, in one transaction. The app sends a request again when it
   * doesn't know what became of it, and gets the same answer then. What is refused leaves nothing behind, not even its key.
   */
  bookOnce(request: CloudRequest, action: string, book: (account: string) => object): object {
    const { account } = request.session;
    const key = keyOf(request);
    return this.database.transaction(() => {
      const known = this.database.one<{ action: string; answer: string }>`
        SELECT action, answer FROM member_bookings WHERE account = ${account} AND key = ${key}`;
      if (known && known.action !== action) throw new CloudError("idempotency_mismatch");
      if (known) return JSON.parse(known.answer);
      const answer = book(account);
      this.database.run`INSERT INTO member_bookings (account, key, action, answer)
        VALUES (${account}, ${key}, ${action}, ${JSON.stringify(answer)})`;
      return answer;
    });
  }

  /** What was answered to an action under the request's key; null when that has booked nothing. */
  findBooking(request: CloudRequest, action: string): object | null {
    const known = this.database.one<{ answer: string }>`
      SELECT answer FROM member_bookings
      WHERE account = ${request.session.account} AND key = ${keyOf(request)} AND action = ${action}`;
    return known && JSON.parse(known.answer);
  }

  /** Pays for something that was done, and tells the app what it has brought. */
  reward(
    request: CloudRequest,
    account: string,
    { points, growth, milestone = 0 }: { points: number; growth: number; milestone?: number },
  ): object {
    const level = levelOf(this.points.of(account).growth);
    this.points.add(account, points, growth);
    if (milestone > 0) this.points.add(account, milestone);
    const newLevel = levelOf(this.points.of(account).growth);
    return {
      reward: rewardJson({ kind: "points", amount: points }, request),
      growth,
      ...(milestone > 0 && { milestone: rewardJson({ kind: "points", amount: milestone }, request) }),
      ...(newLevel > level && { levelUp: newLevel }),
    };
  }

  /** A page of a list that begins with the newest: ids rise with time. */
  page<Row extends { readonly id: number }>(
    { query }: CloudRequest,
    read: (before: number, limit: number) => readonly Row[],
    show: (row: Row) => object,
  ): { items: object[]; next_cursor: string | null } {
    const cursor = query.get("cursor") || String(Number.MAX_SAFE_INTEGER);
    if (!/^\d{1,16}$/.test(cursor)) throw new CloudError("bad_request");
    const { listItems } = this.limits;
    const rows = read(Number(cursor), listItems + 1);
    const page = rows.slice(0, listItems);
    return { items: page.map(show), next_cursor: rows.length > listItems ? String(page.at(-1)!.id) : null };
  }
}

function keyOf({ headers }: CloudRequest): string {
  const key = headers["idempotency-key"];
  if (typeof key !== "string" || !/^[A-Za-z0-9_-]{8,128}$/.test(key)) throw new CloudError("bad_request");
  return key;
}
