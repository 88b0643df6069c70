/*
 * Runs the brand pack parser on small JSON inputs and compares both what is kept and the exact
 * list of warnings, then tries single addresses against the update address check. The main table
 * drives one test per row; pictures, the byte-order mark and unreadable text have tests of their
 * own because they need special input. Wording and order of the warnings are part of what is
 * tested, so changing a message or the order of reading in the parser breaks rows here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeBase64 } from "../formats/base64.ts";
import { stringifyJson } from "../formats/json.ts";
import { encodeUtf8 } from "../formats/utf8.ts";
import { parseAllowedUpdateUrl } from "./allowed-update-url.ts";
import { BrandPack } from "./brand-pack.ts";
import { loadBrandPack, parseBrandPack } from "./brand-pack-reader.ts";

/**
 * Builds a data URI with the PNG signature followed by zeros. That is enough, since the parser
 * looks at the signature and the length and doesn't decode the picture. `bytes` must be at least
 * 8, or `set` throws a RangeError.
 */
function png(bytes: number): string {
  const data = new Uint8Array(bytes);
  data.set([137, 80, 78, 71, 13, 10, 26, 10]);
  return `data:image/png;base64,${encodeBase64(data)}`;
}

/**
 * A valid entry that the rows spread and then spoil in one place or another. The spaces around the
 * name show that it is trimmed to "One".
 */
const engine = { id: "one", name: " One ", url: "https://one.example/?q={q}" };
/**
 * The id of an extension is 32 letters from a to p, so 32 times "a" passes.
 */
const plugin = { id: "notes", crx_id: "a".repeat(32) };

/** What a pack says, what is kept of it, and the exact warnings in their order. */
const cases: [
  what: string,
  json: unknown,
  kept: (pack: BrandPack) => unknown,
  expected: unknown,
  warnings: string[],
][] = [
  ["a list", [], (pack) => pack.internalScheme, "nimbrel", ["brand pack is not a JSON object; using defaults"]],
  ["null", null, (pack) => pack.languages, ["zh-Hans", "en"], []],
  [
    "names and an id",
    { id: " Fox ", upstream: "yes", product: { name: " 狐狸 ", name_latin: "x".repeat(41), tagline: 5 } },
    (pack) => [pack.productName, pack.productNameLatin, pack.internalScheme, pack.upstream],
    ["狐狸", null, "fox", false],
    [
      "upstream is not true/false; ignored",
      "product.name_latin too long (41 > 40); ignored",
      "product.tagline is not a string; ignored",
    ],
  ],
  [
    "a foreign scheme",
    { internal_scheme: "https" },
    (pack) => pack.internalScheme,
    "nimbrel",
    ["internal_scheme invalid (https); falling back to nimbrel"],
  ],
  [
    "servers",
    {
      servers: {
        prod: { api: "https://api.example/v1", update: "ftp://x" },
        dev: { api: "http://api.example" },
        test: {},
        user: { api: "https://me@api.example" },
      },
    },
    (pack) => [...pack.servers],
    [["prod", { api: "https://api.example/v1" }]],
    [
      "servers.prod.update is not an https URL (ftp://x); ignored",
      "servers.dev.api is not an https URL (http://api.example); ignored",
      "servers.test.api missing; environment ignored",
      "servers.user.api is not an https URL (https://me@api.example); ignored",
    ],
  ],
  [
    "search engines",
    {
      search: {
        engines: [
          {
            ...engine,
            icon: png(60000),
            suggest_format: "sogou",
            suggest_url: "https://s.example/{q}",
            keyword: "One1",
          },
          engine,
          { ...engine, id: "two", suggest_format: "other", suggest_url: "https://s.example/{q}", icon: "http://x" },
          { ...engine, id: "Three" },
        ],
        default: "three",
        hot_url: "https://192.168.0.1/hot",
      },
    },
    (pack) => [pack.defaultEngineId, pack.engines.map((e) => [e.id, e.name, e.suggestUrl, e.keyword, e.iconBytes])],
    [
      "one",
      [
        ["one", "One", "https://s.example/{q}", "one1", null],
        ["two", "One", null, null, null],
      ],
    ],
    [
      "search.engines[0].icon too large (60000 bytes > 51200); ignored",
      "search.engines[1] duplicate id one; ignored",
      "search.engines[2].icon must be an https url or a PNG data URI; ignored",
      "search.engines[2].suggest_format must be opensearch or sogou; no suggestions for this engine",
      "search.engines[3] needs id / name / url with {q}; ignored",
      "search.hot_url must be an https URL with a host, no user info, not a local / private address (https://192.168.0.1/hot); ignored",
      "search.default (three) not in search.engines; using the first",
    ],
  ],
  [
    "feature switches",
    { features: { tab_sync: true, Armor: false, drive: "off" } },
    (pack) => [...pack.features],
    [
      ["tab_sync", true],
      ["Armor", false],
    ],
    [
      "features.Armor is not a registered feature flag (FeatureFlags); register it in the base package first",
      "features.drive is not true/false; ignored",
    ],
  ],
  [
    "languages",
    { i18n: { languages: ["zh_TW", "zh-tw", "fr"] } },
    (pack) => pack.languages,
    ["zh-Hant"],
    ["i18n.languages: fr is not supported (zh-Hans / zh-Hant / en); ignored"],
  ],
  [
    "shortcuts",
    {
      home: {
        template: "wide",
        shortcuts: [
          { name: "A", target: "page:" },
          { name: "B", target: "page:x", platforms: [] },
          { name: "C", target: "https://c.example", platforms: ["mobile"] },
        ],
      },
    },
    (pack) => pack.shortcuts.map(({ name, platforms }) => [name, ...platforms]),
    [
      ["B", "desktop", "mobile"],
      ["C", "mobile"],
    ],
    [
      "home.template is not one of standard / immersive; using standard",
      "home.shortcuts[0] needs name and a page:<id> or https target; ignored",
      "home.shortcuts[1].platforms must be a non-empty list of desktop / mobile; showing on both",
    ],
  ],
  [
    "a retired plugin that is also shipped",
    { plugins: [plugin], plugins_retired: ["b".repeat(32), plugin.crx_id] },
    (pack) => [pack.plugins.length, pack.retiredPlugins],
    [1, []],
    ["plugins_retired[1] is also listed in plugins; the whole list is ignored"],
  ],
  [
    "a feed snapshot outside the pack",
    { feed_snapshot: { dir: "a\\..\\b" } },
    (pack) => pack.feedSnapshot,
    null,
    ["feed_snapshot.dir must be a relative path inside the brand pack (a\\..\\b); ignored"],
  ],
];
for (const [what, json, kept, expected, warnings] of cases) {
  test(`a pack with ${what}`, () => {
    // Going through text exercises the JSON parsing too: the row with null becomes the text
    // "null", which gives the defaults without a warning, unlike an empty file.
    const pack = parseBrandPack(JSON.stringify(json));
    // Compared before the kept values, so an unexpected refusal shows up first as its warning.
    assert.deepEqual(pack.warnings, warnings);
    assert.deepEqual(kept(pack), expected);
  });
}

// Needs a Map and stringifyJson: a plain object would move keys like "48" and "192" to the front
// in ascending order, and the order of the file would be lost before the parser saw it.
test("pictures stay in the order of the file, sixteen at most", () => {
  // Eighteen keys: 192, 48, 064 and 300 to 314. The leading zero rules out 064, so 192, 48 and 300
  // to 313 fill the sixteen places and 314 is the one too many.
  const sizes = ["192", "48", "064", ...Array.from({ length: 15 }, (_, i) => String(300 + i))];
  const mark = new Map(sizes.map((size) => [size, png(8)]));
  const pack = parseBrandPack(stringifyJson({ logo: { mark } }));
  // 300 directly follows 48 because the refused 064 leaves no gap and uses up no place.
  assert.deepEqual([...pack.mark.keys()].slice(0, 3), [192, 48, 300]);
  assert.deepEqual(pack.warnings, [
    "logo.mark.064: size must be a positive integer; ignored",
    "logo.mark.314: more than 16 images; ignored",
  ]);
});

test("a byte-order mark at the start of the file does no harm", async () => {
  // A stand-alone object with readAsset is all that loading needs, so no real platform is set up.
  await loadBrandPack({ readAsset: async () => encodeUtf8('\uFEFF{"id": "fox"}') });
  assert.deepEqual([BrandPack.current.id, BrandPack.current.warnings], ["fox", []]);
  // The current pack is shared by the whole process, so the default is put back for whatever runs
  // afterwards.
  BrandPack.install(new BrandPack());
});

test("an unreadable file gives the defaults", () => {
  // Blank text counts as empty and isn't handed to the JSON parser.
  assert.deepEqual(parseBrandPack(" \n").warnings, ["brand pack is empty; using defaults"]);
  // Matches just the beginning, since the rest is the text of the parser's error.
  assert.match(parseBrandPack("{")!.warnings[0]!, /^brand pack parse failed: /);
});

/**
 * Refusals come from the port range (0), the characters (a fragment, a letter outside ASCII), the
 * exact lower-case scheme, user info, a host of one label, and a last label that is "localhost" or
 * starts with a digit, as in 127.0.0.1.
 */
const addresses: [address: string, allowed: boolean][] = [
  ["https://a.example/x?y", true],
  ["https://a.example:443", true],
  ["https://a.example:0", false],
  ["https://a.example:1:2", false],
  ["https://a.example/x#y", false],
  ["https://me@a.example", false],
  ["https://localhost", false],
  ["https://a.localhost", false],
  ["https://127.0.0.1", false],
  ["https://[::1]/", false],
  ["https://-a.example", false],
  ["HTTPS://a.example", false],
  ["https://ä.example", false],
];
for (const [address, allowed] of addresses) {
  test(`${address} is ${allowed ? "allowed" : "refused"} for updates`, () => {
    // An allowed address must come back exactly as written, including a port such as 443 that
    // https would use anyway.
    assert.equal(parseAllowedUpdateUrl(address), allowed ? address : null);
  });
}
