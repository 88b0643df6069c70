/*
 * Records visits in `history_entries` and searches them. The changes go through `write` together
 * with the table's name, the subject that watched history queries list under `reads`. `search` is
 * synchronous and returns raw rows in the order of `historyColumns`, which `HistoryEntry.fromRow`
 * relies on.
 */
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { HistoryCalls } from "./database-calls.ts";
import { type HistoryRow, historyColumns } from "./history-entry.ts";
import { containsPattern, type SqlConnection } from "./sql-connection.node.ts";
import { toStoredTime } from "./stored-time.ts";

export class HistoryTable implements HistoryCalls {
  readonly #sql: SqlConnection;
  readonly #clock: Clock;

  constructor(sql: SqlConnection, clock: Clock) {
    this.#sql = sql;
    this.#clock = clock;
  }

  /** One entry for each address; an empty title never replaces a known one. */
  async recordVisit(url: string, title: string): Promise<void> {
    // Plain column names mean the stored row, `excluded` the new one. With "News" and a count of 3
    // stored, a visit with an empty title keeps "News" and makes the count 4.
    this.#sql.write(
      "history_entries",
      `INSERT INTO history_entries (url, title, last_visited_at) VALUES (?, ?, ?)
       ON CONFLICT (url) DO UPDATE SET
         title = CASE excluded.title WHEN '' THEN title ELSE excluded.title END,
         last_visited_at = excluded.last_visited_at,
         visit_count = visit_count + 1`,
      url,
      title,
      toStoredTime(this.#clock.now()),
    );
  }

  /**
   * Changes neither the time nor the count of visits, and does nothing for an address without an
   * entry.
   */
  async updateTitle(url: string, title: string): Promise<void> {
    if (title === "") return;
    this.#sql.write("history_entries", "UPDATE history_entries SET title = ? WHERE url = ?", title, url);
  }

  async deleteEntry(id: bigint): Promise<number> {
    return this.#sql.write("history_entries", "DELETE FROM history_entries WHERE id = ?", id);
  }

  async clear(): Promise<number> {
    const count = this.#sql.write("history_entries", "DELETE FROM history_entries");
    try {
      // A file from an older version may still hold what was deleted there.
      this.#sql.all("VACUUM");
    } catch (error) {
      // The rows are gone by now, so a failed `VACUUM` is only printed and the count is still
      // returned.
      debugPrint(`database not cleaned: ${errorText(error)}`);
    }
    return count;
  }

  /** The newest entries whose title or address contains the text. */
  search(text: string, limit: number): HistoryRow[] {
    const pattern = containsPattern(text);
    if (pattern === null) return [];
    // Both comparisons share the pattern in `?1`. The doubled backslash reaches SQL as a single
    // one. `BigInt` throws for a limit that is no whole number.
    return this.#sql.all(
      `SELECT ${historyColumns} FROM history_entries
       WHERE title LIKE ?1 ESCAPE '\\' OR url LIKE ?1 ESCAPE '\\' ORDER BY last_visited_at DESC LIMIT ?2`,
      pattern,
      BigInt(limit),
    );
  }
}
