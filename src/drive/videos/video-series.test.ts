/*
 * Checks how names are gathered into series, first with plain strings as the items and then with
 * files loaded through a `DriveApi` on a test backend. `describe` writes a grouping as short
 * lines, so the table can state what is expected as text. The load tests need the backend because
 * folder names, paging and the limit on films come into play only there.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestBackend, type Reply, refusal } from "../../backend/test-backend.node.ts";
import { DriveApi } from "../drive-api.ts";
import { groupVideosIntoSeries, loadVideoSeries, type SeriesGrouping } from "./video-series.ts";

/** "Show S1: 1 2 trailer1", "?" behind the title of a series that no name confirms; then what is left over. */
function describe<T>({ series, ungrouped }: SeriesGrouping<T>): (string | T)[] {
  const lines = series.map(({ title, season, episodes, unconfirmed }) => {
    // An extra puts its kind before the number and a part stands behind a dot, so 1.3 is the third
    // part of episode 1.
    const numbers = episodes.map(
      ({ number, part, extra }) => `${extra ?? ""}${number}${part === null ? "" : `.${part}`}`,
    );
    return `${title}${unconfirmed ? "?" : ""}${season === null ? "" : ` S${season}`}: ${numbers.join(" ")}`;
  });
  return [...lines, ...ungrouped];
}

/**
 * Both ends count: `upTo(5, write, 4)` has a length of 2 and writes "04" and "05".
 */
const upTo = (last: number, write: (number: string) => string, first = 1) =>
  Array.from({ length: last - first + 1 }, (_, index) => write(String(first + index).padStart(2, "0")));

const cases: [what: string, names: string[], expected: string[]][] = [
  ["two numbers make a series", ["Movie 2", "Movie 1"], ["Movie?: 1 2"]],
  ["one number makes none", ["Movie 2"], ["Movie 2"]],
  ["one clear episode does", ["Show S01E05"], ["Show S1: 5"]],
  ["the same number twice makes none", ["Show 01", "Show 01"], ["Show 01", "Show 01"]],
  ["a trailer joins its series", ["Show Trailer", "Show 01", "Show 02"], ["Show?: 1 2 trailer1"]],
  ["a trailer alone stays alone", ["Show Trailer"], ["Show Trailer"]],
  [
    "episodes without a season belong to the first",
    [...upTo(3, (n) => `Show ${n}`), ...upTo(5, (n) => `Show S01E${n}`, 4)],
    ["Show S1: 1 2 3 4 5"],
  ],
  [
    "unless it has the same episodes itself",
    [...upTo(4, (n) => `Show ${n}`), ...upTo(5, (n) => `Show S01E${n}`, 4)],
    ["Show?: 1 2 3 4", "Show S1: 4 5"],
  ],
  [
    "series stand by title and season",
    ["Zeta E01", "Beta S02E01", "Beta S01E01", "alpha E01", "Beta E01"],
    ["alpha: 1", "Beta: 1", "Beta S1: 1", "Beta S2: 1", "Zeta: 1"],
  ],
  [
    "parts stand in their order, extras at the end",
    ["Show E02", "Show E01 (下)", "Show E01 (上)", "Show Trailer"],
    ["Show: 1.1 1.3 2 trailer1"],
  ],
];
for (const [what, names, expected] of cases) {
  // No item has a folder name here, so its own name alone decides.
  test(what, () => {
    assert.deepEqual(
      describe(
        groupVideosIntoSeries(
          (name) => name,
          () => null,
          names,
        ),
      ),
      expected,
    );
  });
}

const file = (name: string, parent: string | null) => ({
  id: `${parent}-${name}`,
  kind: "file",
  parent_id: parent,
  name,
  size: 1,
  content_type: "video/mp4",
  added_at: "2024-03-07T12:00:00Z",
  starred: false,
  thumb_url: null,
});

test("mere numbers are named by their folder, if only one is called so", async (t) => {
  const folders: Readonly<Record<string, string>> = { a: "My Show", b: "Season 1", c: "Season 1" };
  const items = ["a", "b", "c", "gone"].flatMap((folder) => [file("01.mp4", folder), file("02.mp4", folder)]);
  const { client } = await openTestBackend(t, ({ line }): Reply => {
    // A request for a folder's path carries the folder's id. Whatever else is asked gets the one
    // page of films, whose null cursor ends the load.
    const [, id] = /files\/(\w+)\/path/.exec(line) ?? [];
    if (id === undefined) return { body: { items, next_cursor: null } };
    return id === "gone" ? refusal(404, "not_found") : { body: { items: [file(folders[id]!, null)] } };
  });
  const found = await loadVideoSeries(new DriveApi(client));
  // Two folders share a name and one can't be found, so their six files stay without a title. Only
  // the two in "a" get one.
  assert.deepEqual([found.series.map(({ title }) => title), found.ungrouped.length], [["My Show"], 6]);
  assert.equal(found.truncated, false);
});

test("of an enormous drive the newest films are looked at", async (t) => {
  const items = Array.from({ length: 200 }, (_, index) => file(`Show E${index}`, null));
  const { client, received } = await openTestBackend(t, () => ({ body: { items, next_cursor: "more" } }));
  const found = await loadVideoSeries(new DriveApi(client));
  // The cursor never becomes null, so the limit stops the load: 25 pages of 200 are 5000. The
  // files have no parent, which is why no folder request is added. Each page repeats the same 200
  // names, and clear episodes with equal numbers are kept side by side.
  assert.deepEqual([received.length, found.truncated, found.series[0]!.episodes.length], [25, true, 5000]);
});
