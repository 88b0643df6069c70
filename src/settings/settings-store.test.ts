/*
 * Tests the settings store against a table in memory: how stored text is read, in which order
 * changes are written, what happens when a write fails, and what is passed on to sync. `openStore`
 * loads a fresh store for a test and records the names it reports as changed. Loading a second
 * store from the same table shows what was really stored, as opposed to what the first one holds
 * in memory.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { BrandPack } from "../brand/brand-pack.ts";
import { parseBrandPack } from "../brand/brand-pack-reader.ts";
import { SettingsStore } from "./settings-store.ts";
import { registerSyncedSettingKeys, type SettingsSyncKey } from "./synced-settings.ts";

/**
 * Stands in for the settings table. `written` lists the keys of successful writes in order, so a
 * test can tell which rows were touched and not only how they ended up.
 */
class MapTable {
  readonly rows: Map<string, string>;
  readonly written: string[] = [];
  /** Keys whose next write fails, once for each. */
  readonly failing: string[] = [];
  /** Lets a test hold back the first writes, to see whether later ones overtake them. */
  hold: Promise<void> = Promise.resolve();

  constructor(rows: Record<string, string> = {}) {
    this.rows = new Map(Object.entries(rows));
  }
  async getSetting(key: string) {
    return this.rows.get(key) ?? null;
  }
  async setSetting(key: string, value: string) {
    // The first write takes the pending promise and puts a resolved one in its place before it
    // waits. Only that write is held back; a later one that doesn't queue behind it would finish
    // first.
    const { hold } = this;
    this.hold = Promise.resolve();
    await hold;
    const failure = this.failing.indexOf(key);
    // `splice` takes the key off the list while it builds the message, so one entry fails one
    // write. A key pushed twice fails twice. The row keeps its old value.
    if (failure >= 0) throw new Error(`disk full: ${this.failing.splice(failure, 1)}`);
    this.rows.set(key, value);
    this.written.push(key);
  }
}

async function openStore(rows: Record<string, string> = {}) {
  const table = new MapTable(rows);
  const store = await SettingsStore.load(table);
  // Collects the names that the store reports as changed by the user; `registered` holds the sync
  // keys, through which a test plays the account's side.
  const synced: string[] = [];
  const registered = new Map<string, SettingsSyncKey>();
  registerSyncedSettingKeys(store, {
    onSettingChanged: (name) => synced.push(name),
    register: (key) => registered.set(key.name, key),
  });
  return { store, table, synced, registered };
}

/**
 * A valid form. Tests spread changes over it, so an issue that turns up comes from the changed
 * field.
 */
const draft = { name: "Mine", url: "https://mine.example/?q={q}", suggestUrl: "", keyword: "" };

// The installed brand is shared by the whole process, so it is set anew for each test. Its four
// engines have one-letter ids that double as names.
beforeEach(() => {
  const engines = ["a", "b", "c", "d"].map((id) => ({ id, name: id, url: `https://${id}.example/?q={q}` }));
  BrandPack.install(parseBrandPack(JSON.stringify({ search: { engines }, i18n: { languages: ["zh-Hans", "en"] } })));
});

/**
 * Each row gives a stored text, the field it feeds and the value expected there. Text that isn't
 * accepted gives the fallback: a zoom of 110 reads as 100, and a concurrency of 0, 6 or "many" as
 * 3.
 */
const readings: [row: [key: string, value: string], field: keyof SettingsStore, expected: unknown][] = [
  [["web_text_zoom", "110"], "textZoom", 100],
  [["web_text_zoom", " +125 "], "textZoom", 125],
  [["download_concurrency", "0"], "downloadConcurrency", 3],
  [["download_concurrency", "6"], "downloadConcurrency", 3],
  [["download_concurrency", "many"], "downloadConcurrency", 3],
  [["download_concurrency", "5"], "downloadConcurrency", 5],
  [["ui_style", "gold"], "skin", "gold"],
  [["ui_language", "zh_TW"], "uiLanguage", "zh-Hant"],
  // The brand doesn't offer this language: the choice stays stored, but has no effect.
  [["ui_language", "zh_TW"], "effectiveLanguage", null],
  [["theme_mode", "dusk"], "themeMode", "system"],
  [["load_images", "maybe"], "loadImages", true],
];
for (const [[key, value], field, expected] of readings) {
  test(`a stored ${key} of "${value}" reads as ${expected}`, async () => {
    assert.equal((await openStore({ [key]: value })).store[field], expected);
  });
}

test("two quick changes end with the newer one stored", async () => {
  const { store, table } = await openStore();
  let release = () => {};
  table.hold = new Promise((resolve) => {
    release = resolve;
  });
  // Both changes start before the held write is released. If the second overtook it, "dark" would
  // be written last.
  const saved = [store.setThemeMode("dark"), store.setThemeMode("light")];
  // The new value is visible at once, while nothing has been stored yet.
  assert.equal(store.themeMode, "light");
  release();
  await Promise.all(saved);
  assert.equal(table.rows.get("theme_mode"), "light");
});

test("what can't be stored goes back to what is stored, unless it was changed once more", async () => {
  const { store, table, synced } = await openStore({ theme_mode: "dark" });
  // Two entries, one for each of the two theme changes below. The zoom between them is stored
  // normally.
  table.failing.push("theme_mode", "theme_mode");
  const changes = [store.setThemeMode("light"), store.setTextZoom(125), store.setThemeMode("system")];
  assert.equal(store.themeMode, "system");
  assert.deepEqual(
    (await Promise.allSettled(changes)).map(({ status }) => status),
    ["rejected", "fulfilled", "rejected"],
  );
  // The theme returns to "dark", which is stored, and not to "light", which was only the value
  // before the last change and failed too. Nothing is reported to sync.
  assert.deepEqual([store.themeMode, store.textZoom, synced], ["dark", 125, []]);

  table.failing.push("theme_mode");
  // Only the first of these writes fails. Its failure must not undo the second, although both set
  // the same value.
  await Promise.allSettled([store.setThemeMode("light"), store.setThemeMode("light")]);
  assert.equal(store.themeMode, "light");

  // An engine and the choice of it are stored together or not at all.
  table.failing.push("search_engine");
  // Only the row with the choice fails. The store loaded afterwards shows that the row with the
  // engine didn't stay behind in the table either.
  await assert.rejects(store.addCustomEngine(draft, true));
  const reloaded = await SettingsStore.load(table);
  assert.deepEqual(
    [store, reloaded].map(({ searchConfig }) => searchConfig.customEngines.length),
    [0, 0],
  );
});

test("a change of engines writes and syncs only what it touched", async () => {
  const { store, table, synced } = await openStore();
  await store.hideEngine("b");
  assert.deepEqual([table.written, synced], [["search_hidden_engines"], ["search.hidden_engines"]]);
  await store.setDefaultEngine(store.searchConfig.engineById(BrandPack.current, "c")!);
  // The key from hiding b is still in the list, hence two. Sync has one name, so choosing a
  // default reports none. `splice(0)` empties both lists for the next step.
  assert.deepEqual([table.written.splice(0), synced.splice(0).length], [["search_hidden_engines", "search_engine"], 1]);
  // The hidden b keeps its place while d moves to the front.
  await store.moveEngine(2, 0);
  // The visible a, c, d become d, a, c and fill the places of a, c and d in the old order, while b
  // stays second.
  assert.deepEqual(store.searchConfig.order, ["d", "b", "a", "c"]);
  // Place 9 is outside the three visible engines, so this changes nothing, and the one key below
  // comes from the move before.
  await store.moveEngine(0, 9);
  assert.deepEqual(table.written, ["search_engine_order"]);
});

test("custom engines are checked, stored and gone with their default", async () => {
  // Starts with a hidden. It has to be visible again at the end, when the custom default is
  // deleted and the brand's own default takes over.
  const { store, table } = await openStore({ search_hidden_engines: '["a"]' });
  assert.equal((await store.addCustomEngine(draft, true)).ok, true);
  const reloaded = await SettingsStore.load(table);
  const engine = reloaded.searchConfig.defaultEngine(BrandPack.current)!;
  // New ids have exactly 12 characters after the prefix; loading accepts 4 to 32.
  assert.match(engine.id, /^u_[a-z0-9]{12}$/);
  await reloaded.deleteCustomEngine(engine.id);
  assert.deepEqual(
    reloaded.visibleSearchEngines.map(({ id }) => id),
    ["a", "b", "c", "d"],
  );
  assert.equal(table.rows.get("search_engine"), "");
});

/**
 * Each row changes one field and names only the results that matter. The name is measured in
 * characters, 30 at most, and " A " collides with a because spaces and case are ignored.
 */
const drafts: [change: Partial<typeof draft>, issues: Record<string, unknown>][] = [
  [{ name: "狐".repeat(30) }, { ok: true }],
  [{ name: "狐".repeat(31) }, { nameIssue: "tooLong" }],
  [{ name: " A " }, { nameIssue: "duplicate" }],
  [{ url: "https://x.example/search" }, { urlIssue: "missingQuery" }],
  [{ url: "ftp://x.example/{q}" }, { urlIssue: "notHttp" }],
  [{ url: "HTTP://x.example/{q}" }, { ok: true, insecureHttp: true }],
  [{ keyword: "a-b" }, { keywordIssue: "invalid" }],
  [{ suggestUrl: "x" }, { suggestIssue: "notHttp", ok: false }],
];
for (const [change, issues] of drafts) {
  test(`an engine with ${JSON.stringify(change)} gives ${JSON.stringify(issues)}`, async () => {
    const check = (await openStore()).store.validateEngineDraft({ ...draft, ...change });
    // Laying the expected results over the check must leave it unchanged. So the named fields are
    // compared and the others may be anything.
    assert.deepEqual({ ...check, ...issues }, check);
  });
}

test("what arrives from the account is applied and not sent back", async () => {
  const { store, synced, registered: settings } = await openStore();
  await settings.get("appearance")!.write({ theme: "dark", style: "mono" });
  // Neither value takes effect: the theme stays dark and the look stays mono.
  await settings.get("appearance")!.write({ theme: "dusk", skin: "arc" });
  // The look is given under two names, `skin` and `style`, though only `style` was written before.
  assert.deepEqual(settings.get("appearance")!.read(), { theme: "dark", skin: "mono", style: "mono" });
  // The repeated b, the empty entry and the number are dropped, and the order of the rest is kept.
  await settings.get("search.engine_order")!.write(["b", "a", "b", "", 3]);
  assert.deepEqual(store.searchConfig.order, ["b", "a"]);
  assert.deepEqual(synced, []);

  const own = (id: string, name: string) => ({ id: `u_${id}`, name, url: "https://x.example/{q}" });
  // The first list is the local one: its B wins over "other" for the same id. The new C is added
  // at the end, and the entry without name and address is dropped.
  const merged = settings.get("search.custom_engines")!.merge!(
    [own("aaaa", "A"), own("bbbb", "B")],
    [own("bbbb", "other"), own("cccc", "C"), { id: "u_dddd" }],
  );
  assert.deepEqual(merged, [own("aaaa", "A"), own("bbbb", "B"), own("cccc", "C")]);
});
