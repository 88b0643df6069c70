/*
 * Runs the shortcuts against a real database on a test platform, from visits and pins through to
 * the titles that the home page would show. Opening a second instance on the same database plays a
 * restart: edits and sites come back from storage, while the list of recently removed entries
 * starts empty. The last two tests cover a removal that fails and the filter for pages that can't
 * be opened.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrandPack } from "../../brand/brand-pack.ts";
import { AppDatabase } from "../../data/app-database.ts";
import { openAppDatabaseConnection } from "../../data/database-connection.ts";
import { dataWorkers } from "../../data/workers.node.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { HomeShortcuts, visibleHomeEntries } from "./home-shortcuts.ts";

/**
 * The tests ask for "mobile", so the two entries with this set are offered and "Desk" stays out.
 */
const platforms = new Set(["mobile"] as const);
const brand = new BrandPack({
  shortcuts: [
    { name: "下载", nameLatin: "Downloads", target: "page:downloads", platforms },
    { name: "站", nameLatin: "Site", target: "https://www.site.example/", platforms },
    { name: "桌面", nameLatin: "Desk", target: "https://desk.example/", platforms: new Set(["desktop"]) },
  ],
});

/** As after a start. */
async function open(database: AppDatabase) {
  // A new instance has nothing but what load reads, so whatever lived in the fields of an earlier
  // one is gone.
  const shortcuts = new HomeShortcuts(database);
  await shortcuts.load(database);
  // Worked out again at each call, because every edit gives a new list.
  const entries = () => shortcuts.entries(brand, "en", "mobile");
  return { shortcuts, entries, named: (name: string) => entries().find(({ title }) => title === name)! };
}

const titles = (entries: readonly { title: string }[]) => entries.map(({ title }) => title).join(" ");

test("what a person does to their shortcuts is there again after a restart", async (t) => {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  for (const host of ["site", "often", "seldom"]) await database.recordVisit(`https://${host}.example/`, host);
  await database.recordVisit("https://often.example/", "often");
  await database.pinSpeedDialSite("https://pinned.example/", "pinned");
  const { shortcuts, entries, named } = await open(database);
  assert.equal(titles(entries()), "Downloads Site pinned often seldom");
  // "Downloads" can't be seen for now.
  const shown = entries().filter(({ title }) => title !== "Downloads");
  const others = shown.filter(({ title }) => title !== "often");
  // "Downloads" isn't among the shown ones and keeps the first place; the other four places are
  // filled in the order given. Because "often" is the one that moved, it is also stored among the
  // added entries.
  await shortcuts.arrange(entries(), [named("often"), ...others], named("often"));
  assert.equal(titles(entries()), "Downloads often Site pinned seldom");
  // Renaming a site that is merely visited makes it the person's own too, which is why "Rare"
  // outlives the cleared history below.
  await shortcuts.rename(named("seldom"), "Rare");
  await shortcuts.add("Mine", "https://mine.example/");
  for (const name of ["Downloads", "pinned"]) await shortcuts.remove(named(name));
  assert.equal(titles(entries()), "often Site Rare Mine");

  // A site that is theirs stays, however seldom they go there.
  await database.clearHistory();
  const again = await open(database);
  assert.equal(titles(again.entries()), "often Site Rare Mine");
  // "pinned" was removed as well, but that was remembered in memory alone. The brand's entry is
  // found through the stored edits.
  assert.equal(titles(again.shortcuts.removedEntries(brand, "en", "mobile")), "Downloads");
  await again.shortcuts.restore(again.shortcuts.removedEntries(brand, "en", "mobile")[0]!);
  assert.equal(titles(again.entries()), "often Site Rare Mine Downloads");
});

test("what was removed doesn't come back by itself, and where one often goes is private", async (t) => {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  for (const host of ["mine", "often", "pinned"]) await database.recordVisit(`https://${host}.example/`, host);
  await database.pinSpeedDialSite("https://pinned.example/", "pinned");
  const { shortcuts, entries, named } = await open(database);
  // Another page of mine.example is enough to hide the visited site of that name, so "Mine" stands
  // there alone.
  await shortcuts.add("Mine", "https://mine.example/page");
  await shortcuts.add("Twin", "https://pinned.example/");
  // Removing "Mine" also takes away the visited mine.example, which would otherwise move up in its
  // place. Removing "Twin" leaves the pinned site with the same address, since the entry itself
  // wasn't a pinned one.
  for (const name of ["Mine", "Twin"]) await shortcuts.remove(named(name));
  const again = await open(database);
  assert.deepEqual([entries(), again.entries()].map(titles), Array(2).fill("Downloads Site pinned often"));
  assert.equal(titles(shortcuts.entries(brand, "en", "mobile", true)), "Downloads Site pinned");

  for (const name of ["pinned", "often"]) await shortcuts.remove(named(name));
  const removed = (incognito = false) => titles(shortcuts.removedEntries(brand, "en", "mobile", incognito));
  // The latest removal comes first. In incognito "often" is missing here too, as its origin is
  // "frequent".
  assert.deepEqual([removed(), removed(true)], ["often pinned Twin Mine", "pinned Twin Mine"]);
  await shortcuts.forgetVisited();
  assert.equal(removed(), "");
  assert.equal(titles((await open(database)).entries()), "Downloads Site");
});

test("a shortcut that couldn't be removed is back in its place", async (t) => {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  for (const host of ["site", "often"]) await database.recordVisit(`https://${host}.example/`, host);
  // Stands in for the database with the two methods that the class uses; watching works, removing
  // fails.
  const shortcuts = new HomeShortcuts({
    watchTableChanges: () => database.watchTableChanges(),
    removeSpeedDialSite: () => Promise.reject(new Error("disk full")),
  });
  await shortcuts.load(database);
  const before = shortcuts.entries(brand, "en", "mobile");
  // The last entry is "often", a visited site. The error must reach the caller after the site
  // list, the removed list and the number of filled places have been put back.
  await assert.rejects(shortcuts.remove(before.at(-1)!), /disk full/);
  assert.deepEqual(shortcuts.entries(brand, "en", "mobile"), before);
  assert.deepEqual(shortcuts.removedEntries(brand, "en", "mobile"), []);
});

test("pages that the brand has switched off, or that the app hasn't got, aren't offered", () => {
  const entry = (target: string) => ({ id: target, title: "", target, origin: "brand" }) as never;
  const entries = ["page:armor", "page:history", "page:drive/photos", "https://a.example/"].map(entry);
  const off = new BrandPack({ features: new Map([["armor", false]]) });
  // "armor" falls to the brand's switch and "drive/photos" to the page check, which is asked about
  // "drive" without the rest of the path. A web address is no internal page and passes both.
  const shown = visibleHomeEntries(entries, off, (id) => id !== "drive").map(({ target }) => target);
  assert.deepEqual(shown, ["page:history", "https://a.example/"]);
});
