import path from "node:path";
import { DatabaseSync, type SQLInputValue, type SQLTagStore } from "node:sqlite";

/**
 * What the cloud stores. Statements are written as templates, whose values never become part of the SQL:
 *
 *     database.one<{ name: string }>`SELECT name FROM people WHERE id = ${id}`
 */
export class CloudDatabase {
  readonly #database: DatabaseSync;
  readonly #statements: SQLTagStore;

  /** Fails while another cloud has the folder: it waits a little for one that is about to end. */
  constructor(folder: string) {
    this.#database = new DatabaseSync(path.join(folder, "cloud.sqlite"), { timeout: 5000 });
    // The lock stays until the process ends, however it does.
    this.#database.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; BEGIN EXCLUSIVE; COMMIT;");
    // Else what people have deleted can still be read in the file.
    this.#database.exec("PRAGMA secure_delete = ON;");
    this.#statements = this.#database.createTagStore();
  }

  /** For tables and indexes, which a subject creates when it starts. */
  create(sql: string): void {
    this.#database.exec(sql);
  }

  all<Row>(sql: TemplateStringsArray, ...values: SQLInputValue[]): Row[] {
    return this.#statements.all(sql, ...values) as Row[];
  }

  one<Row>(sql: TemplateStringsArray, ...values: SQLInputValue[]): Row | null {
    return (this.#statements.get(sql, ...values) as Row | undefined) ?? null;
  }

  /** Answers how many rows were written. */
  run(sql: TemplateStringsArray, ...values: SQLInputValue[]): number {
    return Number(this.#statements.run(sql, ...values).changes);
  }

  /** All of it or nothing. Nothing in it may wait. Inside of another one it is a part of that. */
  transaction<T>(action: () => T): T {
    if (this.#database.isTransaction) return action();
    this.#database.exec("BEGIN IMMEDIATE;");
    try {
      const result = action();
      this.#database.exec("COMMIT;");
      return result;
    } catch (error) {
      // Some failures, such as a full disk, have already rolled it back.
      if (this.#database.isTransaction) this.#database.exec("ROLLBACK;");
      throw error;
    }
  }

  close(): void {
    this.#database.close();
  }
}
