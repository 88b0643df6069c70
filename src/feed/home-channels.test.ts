/*
 * Checks how a person's stored choice, the channels on offer and the adult gate together decide
 * which channels are visible and in what order. A table held in memory takes the place of the
 * settings, so a second set of objects loaded from the same table acts as the app after a restart.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FeedChannel } from "./feed-channel.ts";
import { FeedCollections } from "./feed-collections.ts";
import { FeedItem } from "./feed-item.ts";
import { filterConfiguredChannels, HomeChannels } from "./home-channels.ts";

/** One letter a channel; "!" after it marks one for adults. */
const channelsOf = (text: string) =>
  text.split(" ").map((id) => FeedChannel.fromJson({ id: id[0], title: id, adult: id.endsWith("!") })!);
const idsOf = (channels: readonly FeedChannel[]) => channels.map(({ id }) => id).join(" ");

/**
 * Answers null for a key that was never set, which is how a first start looks.
 */
class FakeTable {
  readonly values = new Map<string, string>();
  getSetting = async (key: string) => this.values.get(key) ?? null;
  async setSetting(key: string, value: string) {
    this.values.set(key, value);
  }
}

/**
 * In the second case B leads as the first offered channel that isn't for adults, D follows as
 * chosen, X is dropped because it isn't offered, and C stays away because it is known but not
 * chosen.
 */
const cases: [what: string, stored: string | null, offered: string, adult: boolean, visible: string][] = [
  ["those for adults are hidden until they are chosen", null, "A! B C", true, "B C"],
  ["the chosen order counts", '{"mine": ["D", "X"], "known": ["B", "C", "D"]}', "B C D", false, "B D"],
  ["new ones come last", '{"mine": ["D"], "known": ["B", "C", "D"]}', "B C D E", false, "B D E"],
  ["chosen ones for adults need the gate", '{"mine": ["A", "C"], "known": ["A", "B", "C"]}', "A! B C", false, "B C"],
  ["with it they are there", '{"mine": ["A", "C"], "known": ["A", "B", "C"]}', "A! B C", true, "B A C"],
  ["none of them leads", '{"mine": ["A"], "known": []}', "A!", true, "A"],
  ["damaged settings count as none", "[]", "B C", false, "B C"],
  ["no settings at all are fine", "{", "B C", false, "B C"],
];
for (const [what, stored, offered, adult, visible] of cases) {
  test(`of the channels ${what}`, async () => {
    const [table, home] = [new FakeTable(), new HomeChannels()];
    if (stored !== null) table.values.set("home_channels", stored);
    await home.load(table);
    assert.equal(idsOf(home.visibleChannels(channelsOf(offered), adult)), visible);
  });
}

test("the home page's configuration narrows and orders the channels, not those for adults", () => {
  // X matches nothing, and A is skipped by name because it is for adults; it comes once, at the
  // end.
  assert.equal(idsOf(filterConfiguredChannels(channelsOf("B C A!"), ["C", "X", "B", "A"])), "C B A");
  assert.equal(idsOf(filterConfiguredChannels(channelsOf("B A!"), ["X"])), "A");
  assert.equal(idsOf(filterConfiguredChannels(channelsOf("B A!"), [])), "B A");
});

test("who arranges channels loses none, whichever the servers name and whichever leads", async () => {
  const home = new HomeChannels();
  await home.load(new FakeTable());
  const arrange = (all: string, chosen: string) => home.setChannels(channelsOf(all), chosen.split(" "));
  await arrange("A B C D", "A D B");
  // A isn't offered this time, so it is kept behind the new choice: `mine` becomes B, D, A. B then
  // leads and isn't repeated, and C, known but never chosen, stays away.
  await arrange("B D", "B D");
  assert.equal(idsOf(home.visibleChannels(channelsOf("B A C D"), false)), "B D A");
});

test("a choice of channels and kept titles are there after a restart, the newest title first", async () => {
  const table = new FakeTable();
  const [home, collections] = [new HomeChannels(), new FeedCollections()];
  await home.load(table);
  await home.setChannels(channelsOf("B C D"), ["D"]);
  const item = (id: string) => new FeedItem({ id, title: id, kind: "movie", year: 2026 });
  await collections.load(table);
  for (const id of ["a", "b", "c"]) await collections.add("favorite", item(id));
  await collections.remove("favorite", "b");

  const [homeAgain, collectionsAgain] = [new HomeChannels(), new FeedCollections()];
  // Added before the table is loaded, d must survive the join with the stored c and a, and stand
  // before them.
  await collectionsAgain.add("favorite", item("d"));
  await homeAgain.load(table);
  await collectionsAgain.load(table);
  assert.equal(idsOf(homeAgain.visibleChannels(channelsOf("B C D E"), false)), "B D E");
  assert.deepEqual(collectionsAgain.items("favorite"), ["d", "c", "a"].map(item));
  // Leaves a turn of the event loop for the joined list to be written back; the table held two
  // titles before.
  await new Promise(setImmediate);
  assert.equal(JSON.parse(table.values.get("feed_collection_favorite")!).length, 3);
  assert.deepEqual(collectionsAgain.items("later"), []);
});
