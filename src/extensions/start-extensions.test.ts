/*
 * Launches the app's own pages against a fake engine, a fake clock and an in-memory settings
 * table, and checks which addresses come to be known and when. A device from openDevice keeps its
 * settings, engine and plugin state over several starts, so a later start meets what an earlier
 * one has saved. The addresses themselves are module-wide values shared by all tests here, which
 * is why every start clears them first. Time moves only when a test advances the clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { activityHubUrl } from "../addresses/activity-section.ts";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { isLocalPageOrigin, setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { serveService } from "../platform/remote-service.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { InstalledPlugins, PluginCalls } from "./plugins/brand-plugins.ts";
import { restoreLocalPageOrigins, startExtensionsAtLaunch } from "./start-extensions.ts";

// Some starts below fail on purpose, and what is logged about them would only clutter the test
// output.
setLineSink(() => {});

const HUB = "http://activity.nimbrel.localhost/activity/index.html#/hub";

/** One start of the app after the other, with what each leaves in the settings. */
async function openDevice() {
  // Lives outside `start`, as the stored settings outlive one run of the app.
  const settings = new Map<string, string>();
  const table = {
    getSetting: async (key: string) => settings.get(key) ?? null,
    setSetting: async (key: string, value: string) => void settings.set(key, value),
  };
  const fake = new FakeEngine();
  const clock = new FakeClock();
  /** What the worker for plugins has installed; without it, it fails. */
  const plugins: { installed: InstalledPlugins | null } = { installed: null };
  // Each start of the worker gets its own pair of messengers, with the plugin service answering at
  // the far end.
  const workers = {
    async start() {
      const [messenger, worker] = linkedMessengers();
      serveService<PluginCalls>(worker, "plugins", {
        async install() {
          // The last test leaves this at null and still expects the shipped extension, so a
          // failing worker must count as a brand without plugins.
          if (!plugins.installed) throw new Error("no worker");
          return plugins.installed;
        },
        fetchUpdates: async () => {},
      });
      // `ended` never settles, so the worker counts as running for the whole test.
      return { messenger, ended: new Promise<null>(() => {}), stop: async () => {} };
    },
  };
  const start = async (archive: Uint8Array | null, { hasExtensions = false } = {}) => {
    // A new process knows no addresses. Clearing has to come before the restore, or it would wipe
    // what was just read from the settings.
    setLocalPageOrigins([]);
    activityHubUrl.value = aiSearchPageUrl.value = null;
    await restoreLocalPageOrigins(table);
    // The same archive answers for every asset: with bytes both the activity pages and the AI
    // search are shipped, with null neither is.
    const platform = { readAsset: async () => archive, workers };
    const common = { platform, table, clock, filesDir: "/data", begin: Promise.resolve() };
    return startExtensionsAtLaunch({ ...common, engine: fake.host, hasExtensions });
  };
  return { fake, clock, plugins, start };
}

test("the app knows its pages before the engine has them, and tabs wait for that", async () => {
  const { fake, clock, start } = await openDevice();
  const installed = Promise.withResolvers<string>();
  // The installation hangs until the test resolves it, which opens the gap in which a tab has to
  // wait.
  fake.answers.installLocalPages = () => installed.promise;
  const hosts = await start(new Uint8Array(1));
  let isOver = false;
  const waiting = hosts.awaitPageHostReady(HUB).then(() => {
    isOver = true;
  });
  // One millisecond short of the limit of 10,000. The origin is still unknown because this first
  // start found nothing saved.
  await clock.advance(9_999);
  assert.deepEqual([isOver, isLocalPageOrigin(HUB)], [false, false]);
  await clock.advance(1);
  assert.equal(isOver, true, "nobody waits for ever");
  // The wait that ran out has not made the pages ready, so a second question still gets a promise.
  // It is null only once they are.
  const late = hosts.pendingPageHostReady(HUB);
  // Cut before "index", the address ends in "/activity/"; the installation appends
  // "index.html#/hub" and so arrives at HUB again.
  installed.resolve(HUB.slice(0, HUB.indexOf("index")));
  await Promise.all([waiting, late]);
  assert.deepEqual([activityHubUrl.value, internalPageIdOf(HUB)], [HUB, "activity"]);
  assert.equal(hosts.pendingPageHostReady(HUB), null);

  // This time the installation throws before anything is published. The origin saved by the first
  // start stays in force, while the hub address remains null.
  fake.answers.installLocalPages = () => {
    throw new Error("no room");
  };
  await (await start(new Uint8Array(1))).extensionsReady.completion;
  assert.deepEqual([activityHubUrl.value, isLocalPageOrigin(HUB)], [null, true], "still no page of the web");
  // Without an archive an empty list is saved over the old address, so the start after it has no
  // origin to restore.
  await (await start(null)).extensionsReady.completion;
  await start(null);
  assert.equal(isLocalPageOrigin(HUB), false);
});

test("a plugin's page is the AI search, and that of earlier versions of the app goes", async () => {
  const { fake, plugins, start } = await openDevice();
  const id = "a".repeat(32);
  // Has to be set before the start, since the worker reads it when it is asked to install.
  plugins.installed = { trustedIds: [id], aiSearchPageUrl: `chrome-extension://${id}/search.html` };
  const hosts = await start(null, { hasExtensions: true });
  await hosts.extensionsReady.completion;
  assert.deepEqual([aiSearchPageUrl.value, [...hosts.trustedPluginIds]], [plugins.installed.aiSearchPageUrl, [id]]);
  // The list is complete: without an archive no pages are installed, and the plugin's address
  // makes the zip of the AI search unnecessary.
  assert.deepEqual(fake.calls, ["removeExtension(ai-search)"]);
});

test("only the extension that the app ships becomes the AI search, and no start waits for ever", async () => {
  const { fake, clock, start } = await openDevice();
  // The two differ in the last part of their folder, by which the AI search is recognised; the id
  // plays no part in that.
  const other = { id: "o".repeat(32), dir: "/data/plugins/other" };
  const own = { id: "a".repeat(32), dir: "/data/plugins/ai-search" };
  let scans = 0;
  fake.answers.installLocalPages = () => HUB;
  // An empty answer yields no id, which sends the installation into its loop of scans.
  fake.answers.installExtensionZip = () => "[]";
  // The loop pauses a second before each scan, so it has made three after 3 seconds. The extension
  // appears at the fourth call because one scan has already taken place in the plugin step.
  fake.answers.scanExtensions = () => JSON.stringify(++scans < 4 ? [other] : [other, own]);
  const hosts = await start(new Uint8Array(1), { hasExtensions: true });
  // The steps before the first pause run in real turns of the event loop. Advancing the clock
  // sooner would find no timer to fire.
  while (clock.pendingTimers === 0) await new Promise(setImmediate);
  await clock.advance(2_000);
  assert.deepEqual([aiSearchPageUrl.value, hosts.extensionsReady.isComplete], [null, false]);
  await clock.advance(1_000);
  await hosts.extensionsReady.completion;
  assert.equal(aiSearchPageUrl.value, `chrome-extension://${own.id}/index.html`);

  // The error is caught inside the installation, so completion still comes and the address stays
  // null, as the start has set it.
  fake.answers.installExtensionZip = () => {
    throw new Error("no room");
  };
  await (await start(new Uint8Array(1), { hasExtensions: true })).extensionsReady.completion;
  assert.equal(aiSearchPageUrl.value, null);

  // Without extensions the brand's own address is taken. The pack stays installed for the rest of
  // the process, so this step comes last.
  BrandPack.install(new BrandPack({ aiSearchUrl: "https://search.test/" }));
  await (await start(null)).extensionsReady.completion;
  assert.equal(aiSearchPageUrl.value, "https://search.test/");
});
