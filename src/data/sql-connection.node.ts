import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import { PlatformCallError } from "../platform/platform-call-error.ts";

/** What a write may have changed: a table, or one entry of the settings as `setting:KEY`. */
export type Subject = "history_entries" | "bookmarks" | `setting:${string}`;

/** Runs statements, each prepared once, and tells what the writes touch. */
export class SqlConnection {
  readonly #database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #onWrite: (subject: Subject) => void;

  constructor(database: DatabaseSync, onWrite: (subject: Subject) => void) {
    this.#database = database;
    this.#onWrite = onWrite;
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#prepare(sql).all(...values) as Row[];
  }

  first<Row>(sql: string, ...values: SQLInputValue[]): Row | null {
    return (this.#prepare(sql).get(...values) as Row | undefined) ?? null;
  }

  /** Answers how many rows were written. */
  write(subject: Subject, sql: string, ...values: SQLInputValue[]): number {
    const { changes } = writing(() => this.#prepare(sql).run(...values));
    if (changes > 0) this.#onWrite(subject);
    return Number(changes);
  }

  /** Runs `action` as one transaction: when it fails, none of its writes count. */
  transaction<T>(action: () => T): T {
    this.#database.exec("BEGIN IMMEDIATE;");
    try {
      const result = action();
      writing(() => this.#database.exec("COMMIT;"));
      return result;
    } catch (error) {
      // Some failures, such as a full disk, have already rolled it back.
      if (this.#database.isTransaction) this.#database.exec("ROLLBACK;");
      throw error;
    }
  }

  #prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#database.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}

const SQLITE_FULL = 13;

/** The person can do something about a full disk: that reason must reach them. */
function writing<T>(write: () => T): T {
  try {
    return write();
  } catch (error) {
    if ((error as { errcode?: number }).errcode !== SQLITE_FULL) throw error;
    throw new PlatformCallError("noSpace", (error as Error).message);
  }
}

/** For `LIKE … ESCAPE '\\'`: finds what contains the text. Null for a text that is too long to be found. */
export function containsPattern(text: string): string | null {
  const pattern = `%${escapeLikePattern(text)}%`;
  // SQLite refuses longer patterns.
  return Buffer.byteLength(pattern) > 50_000 ? null : pattern;
}

/** What the text says is no wildcard: "50%" must not find "500". */
function escapeLikePattern(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}
