import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";

export interface Standing {
  readonly points: number;
  readonly growth: number;
}

interface PointsEntry {
  readonly id: number;
  readonly delta: number;
  readonly balance: number;
  readonly at: number;
}

/**
 * What members have earned and spent. There is no balance beside the entries that could differ from their sum.
 *
 * Growth only rises, and makes the level. It comes with points and stands in the same entries.
 */
export class Points {
  readonly #database: CloudDatabase;
  readonly #now: () => number;

  constructor(database: CloudDatabase, now: () => number) {
    this.#database = database;
    this.#now = now;
    database.create(`
      CREATE TABLE IF NOT EXISTS member_points (
        id INTEGER PRIMARY KEY AUTOINCREMENT, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
        delta INTEGER NOT NULL, growth INTEGER NOT NULL, at INTEGER NOT NULL
      ) STRICT;
      CREATE INDEX IF NOT EXISTS member_points_of ON member_points (account, id);
    `);
  }

  of(account: string): Standing {
    return this.#database.one<Standing>`
      SELECT coalesce(sum(delta), 0) AS points, coalesce(sum(growth), 0) AS growth
      FROM member_points WHERE account = ${account}`!;
  }

  add(account: string, points: number, growth = 0): void {
    this.#database.run`INSERT INTO member_points (account, delta, growth, at)
      VALUES (${account}, ${points}, ${growth}, ${this.#now()})`;
  }

  /** Refuses when there are too few. Only inside of the transaction that gives something for them. */
  spend(account: string, price: number): void {
    if (this.of(account).points < price) throw new CloudError("insufficient_points");
    this.add(account, -price);
  }

  /** The newest first. */
  entries(account: string, before: number, limit: number): PointsEntry[] {
    return this.#database.all`
      SELECT * FROM (
        SELECT id, delta, sum(delta) OVER (ORDER BY id) AS balance, at FROM member_points WHERE account = ${account}
      ) WHERE id < ${before} ORDER BY id DESC LIMIT ${limit}`;
  }
}

export function levelOf(growth: number): number {
  let level = 0;
  while (growthFor(level + 1) <= growth) level++;
  return level;
}

/** The growth with which a level begins. */
export function growthFor(level: number): number {
  return 10 * level * (level + 1);
}
