/*
 * Checks that a full database surfaces as "noSpace" and that the failed writes leave no row.
 */
import assert from "node:assert/strict";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { SqlConnection } from "./sql-connection.node.ts";

test("a write that finds no space says so, alone and in a transaction", () => {
  using database = new DatabaseSync(":memory:");
  // The cap of three pages plays the full disk: the 40,000 characters written below can't fit.
  database.exec("CREATE TABLE notes (text TEXT); PRAGMA max_page_count = 3;");
  const sql = new SqlConnection(database, () => {});
  const write = () => sql.write("bookmarks", "INSERT INTO notes VALUES (?)", "long".repeat(10_000));
  assert.throws(write, { code: "noSpace" });
  assert.throws(() => sql.transaction(write), { code: "noSpace" });
  assert.deepEqual(sql.all("SELECT * FROM notes"), []);
});
