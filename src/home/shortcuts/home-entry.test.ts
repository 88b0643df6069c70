/*
 * Checks how stored edits are read and then applied to the entries on offer. Unreadable parts are
 * dropped one by one instead of spoiling the rest, and what is left is written back in a stable
 * form.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HomeEntry, parseSpeedDialCustomisation } from "./home-entry.ts";

const written: [what: string, stored: unknown, again: unknown][] = [
  ["no object", [], { removed: [], order: [], added: [] }],
  [
    "wrong types, each alone",
    { removed: ["b", 3, "a"], order: "a", added: {}, renamed: { a: "A ", b: " ", c: 3 } },
    { removed: ["a", "b"], order: [], added: [], renamed: { a: "A " } },
  ],
  [
    "entries of any kind",
    {
      order: ["a", "a"],
      added: [null, { id: "", title: "x", target: "y" }, { id: "u", title: "", target: "t", origin: "no" }],
    },
    { removed: [], order: ["a", "a"], added: [{ id: "u", title: "", target: "t", origin: "user" }] },
  ],
];
for (const [what, stored, again] of written) {
  test(`the edits survive ${what}`, () => {
    assert.deepEqual(JSON.parse(JSON.stringify(parseSpeedDialCustomisation(stored).toJson())), again);
  });
}

test("a person's entries stand in their order and under their names, new ones behind them", () => {
  const entry = (id: string) => new HomeEntry({ id, title: id, target: `https://${id}.example/`, origin: "frequent" });
  // Places are c 0, lost 1, own 2 and a 3; "new" has none and gets 4, the size of the map. "lost"
  // matches no entry and leaves no gap. "own" is both offered and added, yet shows once.
  const edits = parseSpeedDialCustomisation({
    removed: ["gone"],
    order: ["c", "lost", "own", "a"],
    added: [entry("own").toJson()],
    renamed: { a: "First" },
  });
  const shown = edits.apply(["new", "a", "gone", "c", "own"].map(entry));
  assert.deepEqual(
    shown.map(({ title }) => title),
    ["c", "own", "First", "new"],
  );
});
