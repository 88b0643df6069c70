import path from "node:path";
import { DatabaseSync } from "node:sqlite";

/**
 * Makes this process the only one that uses a folder; null when another one does.
 *
 * The lock is the system's own, taken through a database without content: it is gone with the process,
 * however that ends.
 */
export function lockFolder(folder: string): { release(): void } | null {
  const lock = new DatabaseSync(path.join(folder, "host.lock"));
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return { release: () => lock.close() };
  } catch {
    lock.close();
    return null;
  }
}
