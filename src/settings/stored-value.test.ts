/*
 * Takes one stored value through a change before loading, refused writes and quick successive
 * writes, against an in-memory table that can be told to fail.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { StoredValue } from "./stored-value.ts";

test("a value that can't be stored goes back to what is stored, unless a newer one has come", async () => {
  const value = new StoredValue({
    key: "name",
    empty: "",
    read: String,
    write: String,
    join: (kept, stored) => `${kept}+${stored}`,
  });
  let isFull = false;
  const rows = new Map([["name", "old"]]);
  await value.replace("early");
  await value.load({
    getSetting: async (key) => rows.get(key) ?? null,
    async setSetting(key, text) {
      // The delay keeps "b" unfinished while "c" is already set.
      await new Promise(setImmediate);
      if (isFull) throw new Error("disk full");
      rows.set(key, text);
    },
  });
  assert.equal(value.value, "early+old");
  await value.replace("a");

  isFull = true;
  const refused = assert.rejects(value.replace("b"), /disk full/);
  const newer = value.replace("c").catch(() => "refused");
  await refused;
  // "b" failed, but "c" is newer and stays shown; once "c" fails too, "a" is back, the last value
  // stored.
  assert.deepEqual([value.value, rows.get("name")], ["c", "a"]);
  assert.equal(await newer, "refused");
  assert.equal(value.value, "a");

  isFull = false;
  await Promise.all([value.replace("d"), value.replace("e")]);
  assert.deepEqual([value.value, rows.get("name")], ["e", "e"]);
});
