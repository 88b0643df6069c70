/*
 * Writes 100,000 visits and 10,000 bookmarks into the app's SQLite file through two prepared
 * statements. Every value is computed from the loop index, so each run gives the same rows. All
 * inserts share one transaction, which spares a commit for each row.
 */
import path from "node:path";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import type { AppDirectories } from "../src/platform/platform.ts";

const VISITS = 100_000;
const BOOKMARKS = 10_000;

/** Gives an app that hasn't started yet the database of somebody who has used it for years. */
export function fillDatabase({ support, temporary }: Pick<AppDirectories, "support" | "temporary">): void {
  const database = openDatabaseFile(path.join(support, "nimbrel.sqlite"), temporary);
  database.exec("BEGIN");
  const visit = database.prepare(
    "INSERT INTO history_entries (url, title, last_visited_at, visit_count) VALUES (?, ?, ?, ?)",
  );
  for (let i = 0; i < VISITS; i++) {
    const url = `https://www.site${i % 5000}.example/articles/${i}?from=home`;
    // A few pages get many visits: i = 0 gives 1001, i = 1 gives 1 + floor(1000 / 32) = 32, and
    // none gets fewer than 2.
    const count = 1 + Math.floor(1000 / (1 + ((i * 31) % 1000)));
    visit.run(url, `Article ${i}: what people read in the news today`, 1_700_000_000 + ((i * 7919) % 1_000_000), count);
  }
  const bookmark = database.prepare(
    "INSERT INTO bookmarks (uuid, url, title, created_at, updated_at) VALUES (?, ?, ?, ?, ?)",
  );
  for (let i = 0; i < BOOKMARKS; i++) bookmark.run(`b${i}`, `https://site${i}.example/`, `Bookmark ${i}`, i, i);
  database.exec("COMMIT");
  database.close();
}
