import { fromStoredTime } from "./stored-time.ts";

/** The columns of the table `history_entries`, in the order in which `HistoryRow` has their values. */
export const historyColumns = "id, url, title, last_visited_at, visit_count";

export type HistoryRow = [id: bigint, url: string, title: string, lastVisitedAt: bigint, visitCount: bigint];

/** A page that was visited: one entry for each address, which is kept exactly as it was opened. */
export class HistoryEntry {
  readonly id: bigint;
  readonly url: string;
  readonly title: string;
  /** Milliseconds since 1970, in whole seconds. */
  readonly lastVisitedAt: number;
  readonly visitCount: number;

  constructor(fields: HistoryEntry) {
    this.id = fields.id;
    this.url = fields.url;
    this.title = fields.title;
    this.lastVisitedAt = fields.lastVisitedAt;
    this.visitCount = fields.visitCount;
  }

  static fromRow([id, url, title, lastVisitedAt, visitCount]: HistoryRow): HistoryEntry {
    return new HistoryEntry({
      id,
      url,
      title,
      lastVisitedAt: fromStoredTime(lastVisitedAt),
      visitCount: Number(visitCount),
    });
  }
}
