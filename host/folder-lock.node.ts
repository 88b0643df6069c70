import { rmSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";

/** SQLite's own numbers for errors. */
const BUSY = 5;
const NO_DATABASE = 26;

/**
 * Makes this process the only one that uses a folder; null when another one does.
 *
 * The lock is the system's own, taken through a database without content: it is gone with the process,
 * however that ends.
 */
export function lockFolder(folder: string): { release(): void } | null {
  const file = path.join(folder, "host.lock");
  const lock = new DatabaseSync(file);
  try {
    // Without a file of its own for the transaction, it also works on a full disk.
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE;");
    return { release: () => lock.close() };
  } catch (error) {
    lock.close();
    const { errcode } = error as { errcode?: number };
    if (errcode === BUSY) return null;
    if (errcode !== NO_DATABASE) throw error;
    // The lock's database never has content. A file with some is damaged, and no process can have locked it.
    rmSync(file);
    return lockFolder(folder);
  }
}
