/*
 * Checks how titles, pages of titles, episodes and requests to open a title are read from JSON,
 * and that a written title reads back unchanged. Tables pair a fragment of input with the one
 * field or id it affects, and longer tests cover whole objects. Many inputs pass through
 * parseTypedJson instead of being plain objects, because it keeps integers apart from numbers with
 * a fraction part, and some rules depend on that.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseTypedJson, stringifyJson } from "../formats/json.ts";
import { FeedItem } from "./feed-item.ts";
import { parseEpisodePage, parseFeedPage } from "./feed-page.ts";
import { parseOpenContentRequest } from "./open-content-request.ts";

/**
 * The least that makes a title; leaving out or spoiling one of the three gives null.
 */
const film = { id: "f", title: "Film", kind: "movie" };
const image = { url: "https://a.example/a.webp" };

/**
 * Numbers lose their fraction and are dropped when out of range. Tags and genres differ: a tag of
 * one blank stays, while genres are trimmed and dropped when nothing is left.
 */
const fields: [what: string, written: string, field: keyof FeedItem, expected: unknown][] = [
  ["keeps an id with its blanks", '"id": " f "', "id", " f "],
  ["trims a title", '"title": " Film "', "title", "Film"],
  ["cuts a duration to whole seconds", '"duration": 89.9', "duration", 89],
  ["takes no duration of nothing", '"duration": 0', "duration", null],
  ["takes no number from a text", '"duration": "90"', "duration", null],
  ["drops a year long ago", '"year": 1800', "year", null],
  ["keeps the last year of all", '"year": 2999.7', "year", 2999],
  ["keeps a tag of blanks", '"tags": ["sea", "", 3, " "]', "tags", ["sea", " "]],
  ["drops a genre of blanks", '"genres": [" sea ", "", " "]', "genres", ["sea"]],
  ["refuses a picture without encryption", '"image": {"url": "http://a.example/a.webp"}', "image", null],
  ["refuses a picture without a host", '"image": {"url": "https:///a.webp"}', "image", null],
  ["drops a banner without its height", `"banner": [{"url": "${image.url}", "width": 5}]`, "banner", []],
  ["takes only true for adult", '"adult": "true"', "adult", false],
  ["reads episodes without news", '"episodes": {"total": 12}', "episodesTotal", 12],
];
for (const [what, written, field, expected] of fields) {
  test(`reading a title ${what}`, () => {
    // The fragment comes last because it may repeat a key, and the later value has to win: the id
    // " f " replaces "f".
    const json = parseTypedJson(`{"id": "f", "title": "Film", "kind": "movie", ${written}}`);
    assert.deepEqual(FeedItem.fromJson(json)![field], expected);
  });
}

test("a title without an id, a name or a kind is none", () => {
  for (const broken of [{ id: "" }, { id: 3 }, { title: "  " }, { kind: null }]) {
    assert.equal(FeedItem.fromJson({ ...film, ...broken }), null);
  }
});

test("what is written of a title reads back to the same title", () => {
  // The keys stand in the order in which toJson writes them, since the last check compares that
  // order. The 23 digits of "big" are more than a double can hold exactly.
  const text = `{"id":"f","kind":"series","title":"Film","subtitle":"A","summary":"B","image":{"url":"${image.url}"},
    "banner":[{"url":"${image.url}","width":1280,"height":720}],"duration":60,"score":9.0,"badge":"New","tags":["a"],
    "source":"C","action":{"kind":"play","target":"https://a.example/f.mp4"},"episodes":{"total":3,"updated":true},
    "preview":{"url":"https://a.example/p.mp4","duration":9},"extra":{"big":12345678901234567890123,"real":3.5},
    "year":2026,"region":"D","genres":["b"],"adult":true}`;
  const item = FeedItem.fromJson(parseTypedJson(text))!;
  // Without this check, parts lost in the first reading would be missing on both sides and the
  // comparison below would still hold.
  assert.equal(item.extra !== null && item.episodesUpdated && item.adult, true);
  const written = stringifyJson(item.toJson());
  assert.deepEqual(FeedItem.fromJson(parseTypedJson(written)), item);
  assert.deepEqual(Object.keys(JSON.parse(written)), Object.keys(JSON.parse(text)));
});

test("a page needs a list of titles and leaves out those that it can't read", () => {
  assert.throws(() => parseFeedPage({ items: {} }), { kind: "bad items" });
  // An empty cursor counts as none, so it reads as null like the end of the list.
  const { items, nextCursor } = parseFeedPage({ items: [{}, film], next_cursor: "" });
  assert.deepEqual([items.map(({ id }) => id), nextCursor], [["f"], null]);
});

test("an episode needs a whole number, written as one", () => {
  // 1.0 is a real number by its spelling and 2 is no text for an id, so only "c" is left. Its
  // number comes out as a plain 3, not a bigint.
  const reply = parseTypedJson('{"items": [{"id": "a", "no": 1.0}, {"id": 2, "no": 2}, {"id": "c", "no": 3}]}');
  assert.deepEqual(parseEpisodePage(reply as Record<string, unknown>).episodes, [
    { id: "c", number: 3, title: null, badge: null },
  ]);
  // Unlike a page of titles, a page of episodes without a list is empty and doesn't throw.
  assert.deepEqual(parseEpisodePage({ items: null }).episodes, []);
});

const requests: [what: string, request: unknown, expected: unknown][] = [
  ["takes the longest id", { id: "a".repeat(256) }, "a".repeat(256)],
  ["refuses a longer id", { id: "a".repeat(257) }, null],
  ["refuses an id with a blank", { id: "a b" }, null],
  ["refuses an unknown mode", { id: "a", mode: "PLAY" }, null],
  ["refuses a list", ["a"], null],
];
for (const [what, request, id] of requests) {
  test(`a page's request to open a title ${what}`, () => {
    // A refused request is null as a whole, which the expected null stands for.
    assert.equal(parseOpenContentRequest(request)?.item.id ?? null, id);
  });
}

test("a page that asks for a title decides neither what opening it does nor how much room it takes", () => {
  // Each field tries something that must not get through, apart from the kind and the six genres
  // that fit. Of the genres, the long one and the number are dropped, and "0" to "7" are trimmed
  // and cut to six.
  const item = {
    ...film,
    title: " ",
    action: { kind: "url", target: "https://a.example" },
    adult: "no",
    preview: image,
    source: "x",
    extra: 1,
    region: "a".repeat(25),
    genres: ["far too long for it", 1, ...Array.from({ length: 8 }, (_, i) => ` ${i} `)],
  };
  const request = parseOpenContentRequest({ id: " f ", mode: "play", item })!;
  assert.equal(request.mode, "play");
  // The comparison with a title of four fields proves that action, preview, source, extra and
  // region were left out. The blank title gave way to the id, itself trimmed from " f ".
  assert.deepEqual(
    request.item,
    new FeedItem({ id: "f", title: "f", kind: "movie", genres: ["0", "1", "2", "3", "4", "5"] }),
  );
  // The page may mark a title as adult, but only with true; the "no" above left it unmarked.
  assert.equal(parseOpenContentRequest({ id: "f", item: { adult: true } })!.item.adult, true);
});
