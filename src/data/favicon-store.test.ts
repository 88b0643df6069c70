/*
 * Runs the icon store on a real folder, with a fake clock and a fake network that answers from a
 * table of addresses. One long test follows a single store from its first icon to `clear`, so its
 * steps build on each other, and the lists of requests and files are checked for all steps before
 * it. A table of addresses then checks the file names of icons.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { faviconKeyForUrl, initFaviconStore } from "./favicon-store.ts";
import { dataWorkers } from "./workers.node.ts";

const day = 24 * 60 * 60 * 1000;

async function openStore(t: TestContext, site: Record<string, string>) {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const directory = `${platform.folder}/favicons`;
  const clock = new FakeClock();
  const asked: string[] = [];
  mkdirSync(directory);
  // The store takes a file's modification time as the time when the icon was stored, so `age` is
  // put there. `utimesSync` wants seconds, the clock has milliseconds.
  const addIcon = (host: string, age: number) => {
    writeFileSync(`${directory}/${host}`, "old picture");
    const stored = (clock.now() - age) / 1000;
    utimesSync(`${directory}/${host}`, stored, stored);
  };
  // Icons count as fresh for 30 days: the one of 29 days must cause no request, the one of 31 days
  // must be replaced.
  addIcon("fresh.example", 29 * day);
  addIcon("stale.example", 31 * day);
  addIcon("broken.example.tmp", 0);
  const store = await initFaviconStore(directory, {
    platform,
    clock,
    netWorker: {
      async fetchPublicBytesOrNull(url) {
        asked.push(url);
        return site[url] === undefined ? null : Buffer.from(site[url]);
      },
    },
    isDecodableImage: async (bytes) => Buffer.from(bytes).toString().includes("picture"),
  });
  return { store, asked, directory };
}

test("an icon is fetched once, from the first place that has a picture", async (t) => {
  const { store, asked, directory } = await openStore(t, {
    "https://Site.example:8443/favicon.ico": "a picture",
    "https://cdn.example/page.html": "<html>",
    "https://stale.example/favicon.ico": "a new picture",
    "https://late.example/favicon.ico": "a picture",
  });
  let told = 0;
  store.subscribe(() => told++);
  assert.equal(store.iconAddressFor("https://site.example/"), null);
  const page = "https://Site.example:8443/a";
  // Both addresses have the key "site.example", and the first call marks it as attempted before it
  // waits for anything, so the second returns at once. The HTML from the CDN is no picture, which
  // leads on to "/favicon.ico" with the page's own port.
  await Promise.all([store.fetchIcon(page, "https://cdn.example/page.html"), store.fetchIcon("http://site.example/")]);
  assert.match(store.iconAddressFor("http://site.example/other")!, /favicons\/site\.example/);
  assert.equal(readFileSync(`${directory}/site.example`, "utf8"), "a picture");

  const old = store.iconAddressFor("https://stale.example/");
  // The icon address in the local network is skipped without a request, and the usual place is
  // asked instead.
  await store.fetchIcon("https://stale.example/", "http://192.168.1.1/icon.png");
  assert.notEqual(store.iconAddressFor("https://stale.example/"), old);
  await store.fetchIcon("https://fresh.example/");
  for (let i = 0; i < 2; i++) await store.fetchIcon("https://none.example/");
  await store.fetchIcon("http://printer.local/");
  // An icon that the page itself has shown needs no request, so those of the local network are kept, too.
  for (const icon of ["no icon", "its own picture", "another picture"]) {
    // "no icon" fails the picture check, the second is stored, and the third comes too late
    // because the second is fresh by then.
    await store.keepIcon("http://router.local/", Buffer.from(icon));
  }
  assert.equal(readFileSync(`${directory}/router.local`, "utf8"), "its own picture");
  assert.deepEqual(asked, [
    "https://cdn.example/page.html",
    "https://Site.example:8443/favicon.ico",
    "https://stale.example/favicon.ico",
    "https://none.example/favicon.ico",
  ]);
  // One call for each stored icon: site.example, stale.example and router.local.
  assert.equal(told, 3);
  assert.deepEqual(readdirSync(directory).sort(), ["fresh.example", "router.local", "site.example", "stale.example"]);
  // An icon that is still being fetched would also tell where a person has been.
  const late = [
    store.fetchIcon("https://late.example/"),
    store.keepIcon("https://later.example/", Buffer.from("a picture")),
  ];
  // Both late calls hold the map from before `clear`, which puts a new one in its place before it
  // waits. They find the maps different and write nothing, so the folder isn't created again.
  await store.clear();
  await Promise.all(late);
  assert.deepEqual([store.iconAddressFor("http://router.local/"), existsSync(directory)], [null, false]);
});

/**
 * Ports are dropped, and each character outside a-z, 0-9, dot and hyphen becomes an underscore,
 * such as the colons of an IPv6 address.
 */
const keys: [url: string, key: string | null][] = [
  ["HTTPS://Example.COM:8443/x", "example.com"],
  ["http://[2001:db8::1]/", "2001_db8__1"],
  ["http://../", null],
  ["http://./", null],
  ["data:image/png;base64,", null],
  ["https:///x", null],
];
for (const [url, key] of keys) {
  test(`the icon of ${url} has the key ${key}`, () => assert.equal(faviconKeyForUrl(url), key));
}
