/*
 * Takes `BrandPlugins` through whole starts of the app, with signed packages in a real temporary
 * folder, a fake clock and a fake page engine. A `Device` keeps the folder, the shipped files and
 * the brand between starts, while `start` makes a new `BrandPlugins`, so one start knows of an
 * earlier one only what is on disk. Tests change something between two starts, then compare the
 * folder, what the engine saw and the log. The log is shared and emptied by `start`, so it must be
 * read before the next one. The update tests add a local server.
 */
import assert from "node:assert/strict";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import { NodeHttpClient } from "../../platform/http.node.ts";
import { packZip } from "../../platform/zip-archive.node.ts";
import { setLineSink } from "../../toolkit/error-reporter.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { type PackedPlugin, type PluginKeys, packCrx } from "../packages/pack-plugin.node.ts";
import type { PluginBrand } from "../packages/plugin-brand.ts";
import { sha256Of } from "../packages/plugin-verifier.node.ts";
import { anchorOf, newPluginKeys, packTestPlugin } from "../packages/test-plugins.node.ts";
import { BrandPlugins } from "./brand-plugins.node.ts";

const lines: string[] = [];
setLineSink((line) => lines.push(line));

const keys = newPluginKeys();
/**
 * A package's id follows from its package key, so whatever is packed with `keys` later, in any
 * version, has this same `crxId`.
 */
const plugin = packTestPlugin(keys, "1.2");
const searchPage = {
  "search.html": "",
  "ovplugin.json": '{"surfaces": [{"id": "page", "page_id": "ai-search", "page": "search.html?mode=ai"}]}',
};

/** A device with the app on it, which is started again and again. */
class Device {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), "nimbrel-plugins-"));
  readonly clock = new FakeClock();
  /** What the installed version of the app brings along. */
  readonly assets = new Map<string, Uint8Array>();
  brand: PluginBrand = { pluginIds: [plugin.crxId], retiredIds: [], anchors: [anchorOf(keys)], updateUrl: null };
  /** The folders that the page engine has read, at each look, and whose storage it has cleared. */
  readonly scans: string[][] = [];
  readonly cleared: string[] = [];
  /** What the page engine fails to run. */
  refused: string | null = null;
  /** Whether it ends at the next look. */
  crashes = false;
  readonly http: NodeHttpClient;

  constructor(t: TestContext, cloud?: TestCloud) {
    this.http = new NodeHttpClient(cloud && { cloud: cloud.place });
    // Closes the connections first, then removes the folder with all that the starts have left in
    // it.
    t.after(async () => {
      await this.http.close();
      rmSync(this.folder, { recursive: true });
    });
  }

  /**
   * Without a ticket, one that was shipped earlier under the same name is taken away; otherwise it
   * would still lie beside the new package.
   */
  ship(name: string, { crx, ticket }: Pick<PackedPlugin, "crx"> & Partial<PackedPlugin>): void {
    this.assets.set(`plugins/${name}.crx`, crx);
    if (ticket) this.assets.set(`plugins/${name}.ticket.json`, ticket);
    else this.assets.delete(`plugins/${name}.ticket.json`);
  }

  /**
   * Stands for a new process: nothing in memory is carried over, but folder, clock, assets and
   * brand are. Passing a signal lets a test close the app in the middle of its work.
   */
  start(signal = new AbortController().signal): BrandPlugins {
    lines.length = 0;
    return new BrandPlugins(
      { appDirectory: this.folder, brand: this.brand },
      {
        assets: { list: async () => [...this.assets.keys()], read: async (name) => this.assets.get(name) ?? null },
        engine: {
          scanExtensions: async () => {
            // Recorded before anything can fail, so `scans` shows what was in the folder at the
            // moment the engine looked.
            this.scans.push(this.installed());
            if (this.crashes) {
              // Reset before the throw, so just one look fails and the next finds the engine
              // running again.
              this.crashes = false;
              throw new Error("the page engine has ended");
            }
            // Whatever lies in the folder counts as running, trusted or not, apart from the one id
            // in `refused`.
            const running = this.installed().filter((id) => id !== this.refused);
            return JSON.stringify(running.map((id) => ({ id, dir: this.at("plugins", id), retired: false })));
          },
          clearExtensionStorage: async (id) => {
            this.cleared.push(id);
            return true;
          },
        },
        http: this.http,
        clock: this.clock,
        signal,
      },
    );
  }

  /**
   * Sorted, because the order of a directory listing isn't fixed. It fails when the folder doesn't
   * exist, so it can be used only after something has created it.
   */
  installed(): string[] {
    return readdirSync(this.at("plugins")).sort();
  }

  /**
   * Read from the unpacked manifest, so it tells which version is really in place, not which one
   * was shipped or fetched.
   */
  version(id = plugin.crxId): string {
    return JSON.parse(this.read("plugins", id, "manifest.json")).version;
  }

  at(...parts: readonly string[]): string {
    return path.join(this.folder, ...parts);
  }

  read(...parts: readonly string[]): string {
    return readFileSync(this.at(...parts), "utf8");
  }

  write(file: string, content: string | Uint8Array): void {
    // Lets a test put a file where no start has made the folder yet.
    mkdirSync(path.dirname(this.at(file)), { recursive: true });
    writeFileSync(this.at(file), content);
  }

  /** As an earlier run of the app would have fetched it. */
  stage({ crxId, crx, ticket }: PackedPlugin): void {
    this.write(`extensions-updates/${crxId}.crx`, crx);
    this.write(`extensions-updates/${crxId}.ticket.json`, ticket);
  }
}

test("a plugin is there before the engine looks, and the next start changes nothing", async (t) => {
  const device = new Device(t);
  const own = packTestPlugin(keys, "1.2", searchPage);
  device.ship("search", own);
  const expected = { trustedIds: [own.crxId], aiSearchPageUrl: `chrome-extension://${own.crxId}/search.html?mode=ai` };
  assert.deepEqual(await device.start().install(), expected);
  assert.deepEqual(device.scans, [[own.crxId]]);

  // A mark inside the unpacked plugin: if the second start unpacked the same package again, this
  // text would be overwritten.
  device.write(`plugins/${own.crxId}/search.html`, "as it was unpacked");
  const index = device.read("preinstalled-index.json");
  assert.deepEqual(await device.start().install(), expected);
  assert.deepEqual([device.read("plugins", own.crxId, "search.html"), lines], ["as it was unpacked", []]);
  assert.equal(device.read("preinstalled-index.json"), index);
});

test("only the brand's own packages are trusted; others are extensions like any other", async (t) => {
  const strangers = newPluginKeys();
  // Each row spoils one thing about a good plugin, either in the brand or in what is shipped, and
  // names the log line that must follow. In the first row the explicit `undefined` overwrites the
  // plugin's ticket when the two are spread together, so `ship` removes the ticket file.
  const forgeries: [what: string, brand: Partial<PluginBrand>, shipped: Partial<PackedPlugin>, log: RegExp][] = [
    ["no ticket", {}, { ticket: undefined }, /none trusted/],
    [
      "a ticket of another key",
      {},
      { ticket: packTestPlugin({ ...keys, tickets: strangers.tickets }, "1.2").ticket },
      /KEY_UNKNOWN/,
    ],
    ["a ticket for other bytes", {}, { crx: packTestPlugin(keys, "1.2", { "evil.js": "" }).crx }, /PKG_SHA_MISMATCH/],
    ["an id that isn't listed", { pluginIds: ["a".repeat(32)] }, {}, /not a brand plugin/],
    ["no anchors", { anchors: [] }, {}, /no brand anchors/],
  ];
  for (const [what, brand, shipped, log] of forgeries) {
    const device = new Device(t);
    // It was trusted before: that mustn't help what comes after it.
    device.ship("test", plugin);
    assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
    device.brand = { ...device.brand, ...brand };
    device.ship("test", { ...plugin, ...shipped } as PackedPlugin);
    const { trustedIds } = await device.start().install();
    // Losing trust doesn't uninstall: the plugin stays in the folder, but its id is no longer
    // among the trusted ones.
    assert.deepEqual([trustedIds, device.installed()], [[], [plugin.crxId]], what);
    assert.match(lines.join("\n"), log);
  }
});

test("versions are compared as numbers, and the newest that was ever there stays", async (t) => {
  const device = new Device(t);
  // The marker is a file that only this package has, so its presence tells whether the package was
  // really unpacked. The result is the installed version, whether the marker is there, and how
  // many plugins are trusted.
  const ship = async (version: unknown, marker: string) => {
    device.ship("test", packTestPlugin(keys, version as string, { [marker]: "" }));
    const { trustedIds } = await device.start().install();
    return [device.version(), existsSync(device.at("plugins", plugin.crxId, marker)), trustedIds.length];
  };
  assert.deepEqual(await ship("01.2", "a"), ["01.2", true, 1], "there is nothing better");
  // As text "1.10" would sort before "1.2"; as numbers 10 is more than 2, so the third package is
  // the older one and is left out.
  assert.deepEqual(await ship("1.10", "b"), ["1.10", true, 1]);
  assert.deepEqual(await ship("1.2", "c"), ["1.10", false, 0]);
  // 99999 is more than 10, yet this doesn't replace 1.10: a part of an extension's version may be
  // 65535 at most.
  assert.deepEqual(await ship("1.99999", "d"), ["1.10", false, 0]);
  // Missing parts count as zero, so this equals 1.10. An equal version with other content does
  // replace what is there, and is trusted again.
  assert.deepEqual(await ship("1.10.0.0", "e"), ["1.10.0.0", true, 1], "the same with other content");
});

test("one package that fails keeps everybody's marks and stops withdrawals, but not the others", async (t) => {
  const device = new Device(t);
  const other = packTestPlugin(newPluginKeys(), "1");
  device.ship("other", other);
  device.ship("test", plugin);
  await device.start().install();

  device.brand = { ...device.brand, retiredIds: [other.crxId] };
  device.assets.delete("plugins/other.crx");
  // The backslash matters: on Windows this name would lead out of the plugin's folder, so it must
  // be refused on every system.
  const escaping = packCrx(packZip({ "..\\evil.txt": "", "manifest.json": "{}" }), newPluginKeys().package);
  device.ship("broken", { crx: escaping });
  const index = device.read("preinstalled-index.json");
  assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
  assert.match(lines.join("\n"), /unsafe path in crx: \.\.\\evil\.txt/);
  // `other` is retired and no longer shipped, yet it stays and keeps its storage, because a start
  // in which a package failed withdraws nothing.
  assert.deepEqual([device.installed(), device.cleared], [[other.crxId, plugin.crxId].sort(), []]);
  assert.deepEqual(JSON.parse(device.read("preinstalled-index.json")), JSON.parse(index));

  // With the broken package gone, the withdrawal that was held back is made up for at the next
  // start.
  device.assets.delete("plugins/broken.crx");
  await device.start().install();
  assert.deepEqual([device.installed(), device.cleared], [[plugin.crxId], [other.crxId]]);
});

test("a package without a ticket can't fill the disk", async (t) => {
  const device = new Device(t);
  const large = Buffer.from(packZip({ "manifest.json": '{"version": "1"}', zeros: "x" }));
  // Offset 24 in a ZIP central directory header is the unpacked size. The last entry now claims
  // 501 MiB, or 525,336,576 bytes, while it holds next to nothing, so only the claimed size can be
  // what gets the package refused.
  large.writeUInt32LE(501 * 1024 * 1024, large.lastIndexOf("PK\x01\x02", large.length, "latin1") + 24);
  device.ship("large", { crx: packCrx(large, keys.package) });
  await device.start().install();
  assert.match(lines.join("\n"), /more in the crx than a plugin may have/);
  assert.deepEqual(device.installed(), []);
});

test("a withdrawn plugin is gone before the engine looks, then all that it has stored, each once", async (t) => {
  const device = new Device(t);
  const other = packTestPlugin(newPluginKeys(), "1");
  device.ship("test", plugin);
  await device.start().install();
  device.assets.clear();
  device.ship("other", other);
  // The name must not show up in the next scan either, or the engine would be offered half a
  // plugin.
  device.write(`plugins/${plugin.crxId}.new/half.js`, "of an update that was being unpacked when the app ended");
  // The id is listed twice and both entries must go, while the other id and the unrelated field
  // survive.
  device.write("extensions-state.json", `{"disabled": ["${plugin.crxId}", "x", "${plugin.crxId}"], "more": 1}`);
  device.brand = { ...device.brand, pluginIds: [other.crxId], retiredIds: [plugin.crxId] };
  device.scans.length = 0;
  await device.start().install();
  assert.deepEqual([device.scans, device.cleared], [[[other.crxId]], [plugin.crxId]]);
  assert.deepEqual(JSON.parse(device.read("extensions-state.json")), { disabled: ["x"], more: 1 });
  // A withdrawal that is done is remembered on disk, so the storage isn't cleared at each start.
  await device.start().install();
  assert.equal(device.cleared.length, 1);

  // The plugin comes back with a later brand and is then withdrawn a second time. Its storage has
  // to be cleared again, so the memory of the first withdrawal mustn't outlive the return.
  const withdrawing = device.brand;
  device.ship("test", plugin);
  device.brand = { ...withdrawing, pluginIds: [plugin.crxId, other.crxId], retiredIds: [] };
  await device.start().install();
  assert.deepEqual(device.installed(), [other.crxId, plugin.crxId].sort());
  device.assets.delete("plugins/test.crx");
  device.assets.delete("plugins/test.ticket.json");
  device.brand = withdrawing;
  await device.start().install();
  assert.deepEqual([device.installed(), device.cleared], [[other.crxId], [plugin.crxId, plugin.crxId]]);
  // Leaves one old entry in `cleared`, which `slice(1)` skips further down.
  device.cleared.shift();

  // Three retired ids in three states: the first has a real folder, the second is a link to
  // another plugin's folder, the third isn't there at all.
  const gone = ["a", "b", "c"].map((letter) => letter.repeat(32)) as [string, string, string];
  device.brand = { ...device.brand, retiredIds: gone };
  device.write(`plugins/${gone[0]}/manifest.json`, "{}");
  symlinkSync(device.at("plugins", other.crxId), device.at("plugins", gone[1]));
  await device.start().install();
  assert.match(lines.join("\n"), /not a plain directory, left alone/);
  // The link is neither followed nor cleared, but the id without a folder is: storage can be left
  // over when the plugin itself has gone.
  assert.deepEqual(device.cleared.slice(1), [gone[0], gone[2]]);

  // A number where an id belongs makes the record unusable. The folder then stays although its id
  // is retired, since the record can't tell whether it was dealt with before.
  device.write("retired-done.json", '{"dirs": [1], "storage": []}');
  device.write(`plugins/${gone[0]}/manifest.json`, "{}");
  await device.start().install();
  assert.match(lines.join("\n"), /unexpected content/);
  assert.ok(device.installed().includes(gone[0]), "nobody knows whose it is");
});

test("an update that was fetched is there at the next start, unless something newer is", async (t) => {
  const device = new Device(t);
  device.ship("test", plugin);
  await device.start().install();
  device.stage(packTestPlugin(keys, "1.3"));
  // Neither a stray file nor a package without its ticket can be installed; the start has to sweep
  // both out and keep the complete pair.
  device.write("extensions-updates/stray.txt", "");
  device.write(`extensions-updates/${"b".repeat(32)}.crx`, "half");
  assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
  const pair = [`${plugin.crxId}.crx`, `${plugin.crxId}.ticket.json`];
  assert.deepEqual([device.version(), readdirSync(device.at("extensions-updates"))], ["1.3", pair]);
  // The shipped package is still 1.2, so the fetched pair has to stay on disk: it is what vouches
  // for the installed 1.3 at later starts.
  assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);

  device.ship("test", packTestPlugin(keys, "1.4"));
  await device.start().install();
  assert.deepEqual([device.version(), readdirSync(device.at("extensions-updates"))], ["1.4", []]);
  const strangers = newPluginKeys();
  // Its ticket is signed with the brand's own key and its id is listed below, so nothing is wrong
  // with it except that it is staged under another plugin's name.
  const other = packTestPlugin({ ...strangers, tickets: keys.tickets }, "9");
  device.brand = { ...device.brand, pluginIds: [plugin.crxId, other.crxId] };
  for (const lie of [packTestPlugin({ ...keys, tickets: strangers.tickets }, "9"), other]) {
    device.stage({ ...lie, crxId: plugin.crxId });
    assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
    // Both packages claim version 9 and would win by number, but they are thrown away and the
    // shipped 1.4 stays trusted.
    assert.deepEqual([device.version(), readdirSync(device.at("extensions-updates"))], ["1.4", []]);
  }
});

test("a plugin that the engine doesn't run holds the start up for 20 s, one without a page not at all", async (t) => {
  const device = new Device(t);
  device.ship("test", plugin);
  // No time passes here: once all trusted plugins are running, a missing page is final and isn't
  // waited for.
  assert.equal((await device.start().install()).aiSearchPageUrl, null);
  device.refused = plugin.crxId;
  const installing = device.start().install();
  let isOver = false;
  void installing.then(() => (isOver = true));
  // Reading and unpacking take real turns of the event loop. Moving the clock before the code has
  // set its timer would wake nobody, so this waits until a timer is there.
  while (device.clock.pendingTimers === 0) await new Promise(setImmediate);
  // Twenty looks have 19 pauses of a second between them. This loop passes 18, after which the
  // start is still waiting, and the one further second below ends it.
  for (let second = 1; second < 19; second++) {
    await device.clock.advance(1000);
    while (device.clock.pendingTimers === 0) await new Promise(setImmediate);
  }
  assert.equal(isOver, false);
  await device.clock.advance(1000);
  await installing;
});

test("the AI search is found when the page engine has to start again meanwhile", async (t) => {
  const device = new Device(t);
  device.ship("search", packTestPlugin(keys, "1.2", searchPage));
  device.crashes = true;
  // The first look fails and leaves no plugin running, though the plugin is already trusted, so
  // one pause and a second look find the page.
  const installing = device.start().install();
  while (device.clock.pendingTimers === 0) await new Promise(setImmediate);
  await device.clock.advance(1000);
  const { trustedIds, aiSearchPageUrl } = await installing;
  assert.deepEqual([trustedIds, aiSearchPageUrl !== null], [[plugin.crxId], true]);
});

test("the page for the AI search can't lie outside of its plugin, and the plugin installed first has it", async (t) => {
  const device = new Device(t);
  const search = async (page: unknown, ownKeys: PluginKeys = keys) => {
    // The useful entry comes after one without a page and a null, so both must be passed over
    // without giving up on the list.
    const surfaces = [{ id: "tool" }, null, { id: "page", page_id: "ai-search", page }];
    const own = packTestPlugin(ownKeys, "1", { "x.html": "", "ovplugin.json": JSON.stringify({ surfaces }) });
    device.ship(own.crxId, own);
    return (await device.start().install()).aiSearchPageUrl;
  };
  // In turn: out of the folder, from the root, with a drive, a file that isn't in the package,
  // nothing, and no string at all.
  for (const page of ["../x.html", "/x.html", "c:/x.html", "y.html", "", 1]) assert.equal(await search(page), null);
  const url = `chrome-extension://${plugin.crxId}/x.html#top`;
  assert.equal(await search("x.html#top"), url);
  const others = { ...newPluginKeys(), tickets: keys.tickets };
  device.brand = { ...device.brand, pluginIds: [plugin.crxId, packTestPlugin(others, "1").crxId] };
  // Both plugins now offer a page, and the one that had it first keeps it.
  assert.equal(await search("x.html", others), url);
  device.write("extensions-state.json", JSON.stringify({ disabled: [plugin.crxId] }));
  // A disabled plugin isn't considered, so the page can't be the first plugin's any more.
  assert.notEqual(await search("x.html", others), url);
});

const updateUrl = "https://media.nimbrel.example/media/plugins/updates.json";
const DAY = 86_400_000;

/** A device that knows where updates are, and a server that publishes them. */
async function openUpdates(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const device = new Device(t, cloud);
  device.brand = { ...device.brand, updateUrl };
  device.ship("test", plugin);
  // Replaces what the server had for this id; the package and its ticket belong together and are
  // written as a pair.
  const publish = ({ crxId, crx, ticket }: PackedPlugin) => {
    writeFileSync(path.join(cloud.place.folder, "plugins", `${crxId}.crx`), crx);
    writeFileSync(path.join(cloud.place.folder, "plugins", `${crxId}.ticket.json`), ticket);
  };
  // One whole start: installing comes first, so an update fetched by the previous run is in place
  // before the server is asked. The result is the endings of the requested paths, in order.
  const run = async (signal?: AbortSignal) => {
    const app = device.start(signal);
    await app.install();
    cloud.requests.length = 0;
    await app.fetchUpdates();
    return cloud.requests.map((request) => request.split(/[/.]/).at(-1));
  };
  return { cloud, device, publish, run };
}

test("a newer version is fetched once a day and installed at the next start", async (t) => {
  const { device, publish, run } = await openUpdates(t);
  publish(packTestPlugin(keys, "1.3"));
  // The list of updates, then the ticket, then the package, which is by far the largest and is
  // asked for last.
  assert.deepEqual(await run(), ["json", "json", "crx"]);
  assert.equal(device.version(), "1.2", "nothing changes while the app runs");
  // The clock hasn't moved since the last check, so nothing is requested, while the installing
  // part of this run puts 1.3 in place.
  assert.deepEqual(await run(), []);
  assert.equal(device.version(), "1.3");
  device.clock.setNow(device.clock.now() + DAY);
  assert.deepEqual(await run(), ["json"], "there is nothing newer");
  // The recorded check now lies ten days ahead. If it counted, there would be no updates until the
  // clock had caught up with it.
  device.clock.setNow(device.clock.now() - 10 * DAY);
  assert.deepEqual(await run(), ["json"], "a check in the future doesn't count");
});

test("a version that is there without being the brand's own is fetched again, with its ticket", async (t) => {
  const { device, publish, run } = await openUpdates(t);
  publish(plugin);
  // Installed without a ticket, 1.2 is there but not trusted, so the same version on the server is
  // still worth fetching.
  device.ship("test", { crx: plugin.crx });
  assert.deepEqual(await run(), ["json", "json", "crx"]);
  assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
});

test("what a server lies about is never staged, and what fails for now is asked for again", async (t) => {
  const { cloud, device, publish, run } = await openUpdates(t);
  const newer = packTestPlugin(keys, "1.3");
  publish(newer);
  const address = (ending: string) => `https://media.nimbrel.example/media/plugins/${plugin.crxId}.${ending}`;
  // An entry that would be accepted as it is; the cases below change one thing in it or make one
  // request fail.
  const good = {
    id: plugin.crxId,
    version: "1.3",
    sha256: sha256Of(newer.crx),
    crx: address("crx"),
    ticket: address("ticket.json"),
  };
  const forged = packTestPlugin({ ...keys, tickets: newPluginKeys().tickets }, "1.3");
  const other = packTestPlugin({ ...newPluginKeys(), tickets: keys.tickets }, "1.3");
  device.brand = { ...device.brand, pluginIds: [plugin.crxId, other.crxId] };
  publish(other);
  const ofOther = (url: string) => url.replace(plugin.crxId, other.crxId);
  // The checksum and both addresses fit together and the files are validly signed, but they belong
  // to the brand's other plugin. Only the id in the package gives it away.
  const swapped = { ...good, sha256: sha256Of(other.crx), crx: ofOther(good.crx), ticket: ofOther(good.ticket) };
  const crxPath = `/media/plugins/${plugin.crxId}.crx`;
  const nothing = [] as const;
  // `again` says whether the check must stay unrecorded, so that the next start asks once more.
  // That holds for a redirect, a busy server and a broken connection; wrong content and a missing
  // package are settled for the day.
  const cases: [what: string, plugins: unknown, fault: Parameters<TestCloud["fail"]> | null, again: boolean][] = [
    ["another format", { format: 2, plugins: [good] }, null, false],
    ["an id twice", [good, { ...good, version: "x" }], null, false],
    ["an id of nobody's", [{ ...good, id: "a".repeat(32) }], null, false],
    ["an odd version", [{ ...good, version: "01.3" }], null, false],
    ["a package without encryption", [{ ...good, crx: good.crx.replace("https", "http") }], null, false],
    ["another checksum", [{ ...good, sha256: "0".repeat(64) }], null, false],
    ["another version", [{ ...good, version: "1.3.0" }], null, false],
    ["another plugin of the brand's", [swapped], null, false],
    ["a missing package", [good], [crxPath, { status: 404 }], false],
    ["a redirect", [good], [crxPath, { status: 301 }], true],
    ["a busy server", [good], [crxPath, { status: 503 }], true],
    ["a broken connection", [good], [crxPath, { cut: "answer" }], true],
    [
      "a ticket without end",
      [good],
      [`/media/plugins/${plugin.crxId}.ticket.json`, { body: "x".repeat(16_385) }],
      false,
    ],
  ];
  for (const [what, plugins, fault, again] of cases) {
    // Without this the record of the case before would keep the next one from asking at all.
    rmSync(device.at("extensions-updates-checked.json"), { force: true });
    const body = JSON.stringify(Array.isArray(plugins) ? { format: 1, plugins } : plugins);
    cloud.fail("/media/plugins/updates.json", { body });
    if (fault) cloud.fail(...fault);
    await run();
    // A refused package may be left neither among the finished updates nor in the temporary
    // folder. Either folder may not exist yet.
    const staged = ["extensions-updates", "extensions-updates-tmp"].map((name) => device.at(name)).filter(existsSync);
    assert.deepEqual(
      staged.flatMap((folder) => readdirSync(folder)),
      nothing,
      what,
    );
    assert.equal(existsSync(device.at("extensions-updates-checked.json")), !again, what);
    if (fault) cloud.fail(fault[0], null);
  }
  // Lets the server answer with its own list again, in which the checksum fits the forged package,
  // so it's the ticket's key that gets it refused.
  cloud.fail("/media/plugins/updates.json", null);
  device.brand = { ...device.brand, pluginIds: [plugin.crxId] };
  publish(forged);
  rmSync(device.at("extensions-updates-checked.json"), { force: true });
  await run();
  assert.match(lines.join("\n"), /rejected: PluginRejected\(KEY_UNKNOWN \)/);
  assert.deepEqual(readdirSync(device.at("extensions-updates")), []);
});

test("closing the app breaks a download off, and the next start begins again", { timeout: 20_000 }, async (t) => {
  const { cloud, device, publish, run } = await openUpdates(t);
  publish(packTestPlugin(keys, "1.3"));
  const closed = Promise.withResolvers<void>();
  // The server holds the package back until `closed` resolves, which happens only after `running`
  // has ended. So the run can end only by being broken off, and the time limit catches one that
  // hangs.
  cloud.fail(/\.crx$/, { until: closed.promise }, 1);
  const end = new AbortController();
  const running = run(end.signal);
  while (!cloud.requests.some((request) => request.endsWith(".crx"))) await new Promise(setImmediate);
  end.abort();
  await running;
  closed.resolve();
  // A check that was broken off isn't recorded, so the next start asks for everything again
  // without waiting a day.
  assert.deepEqual(await run(), ["json", "json", "crx"]);
  await device.start().install();
  assert.equal(device.version(), "1.3");
});

test("a newer version that can't be written costs nothing that was fetched before", { timeout: 20_000 }, async (t) => {
  const { cloud, device, publish, run } = await openUpdates(t);
  device.stage(packTestPlugin(keys, "1.3"));
  publish(packTestPlugin(keys, "1.4"));
  const blocked = Promise.withResolvers<void>();
  cloud.fail(/\.crx$/, { until: blocked.promise }, 1);
  const running = run();
  while (!cloud.requests.some((request) => request.endsWith(".crx"))) await new Promise(setImmediate);
  // A folder now occupies the place of the temporary file, so the download can't be put there. It
  // is made without `recursive`, which works because the parent folder exists once the package has
  // been requested.
  mkdirSync(device.at("extensions-updates-tmp", `${plugin.crxId}.crx`));
  blocked.resolve();
  await running;
  assert.match(lines.join("\n"), /move: EISDIR/);
  // The pair of 1.3 must still be whole, ticket included: the shipped package is only 1.2 and
  // couldn't vouch for what is installed.
  assert.deepEqual((await device.start().install()).trustedIds, [plugin.crxId]);
  assert.equal(device.version(), "1.3");
});
