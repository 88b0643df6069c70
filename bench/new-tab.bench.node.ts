/** A link opened in a new tab, with the bridges of all the app's own pages and without them. */
import { servePages, TestEngine } from "../host/engine/test-engine.node.ts";
import { linkedMessengers } from "../src/platform/message-link.ts";
import { EngineHost } from "../src/tabs/engine-host.ts";
import { NotedDatabase, noPictures } from "../src/tabs/fake-tab-storage.ts";
import { TabManager } from "../src/tabs/tab-manager.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 60;
const WARM_UP = 5;
/**
 * Four pairs of a bridge's name and the one origin it is set for; the last three share an
 * extension's origin.
 */
const bridges = [
  ["hostActivity", "http://activity.nimbrel.localhost"],
  ...["hostMember", "hostFeed", "hostAnalytics"].map((name) => [name, `chrome-extension://${"a".repeat(32)}`] as const),
] as const;

export default async function bench(): Promise<Measure[]> {
  const site = await servePages({ "/": `<!doctype html><title>Page</title>${"<p>text ".repeat(500)}` });
  const engine = await TestEngine.start();
  // Two linked ends: the engine is attached to one, and the tab manager talks through the other.
  const [messenger, host] = linkedMessengers();
  // Collects what the engine wants done at the end; the bench runs it itself before it stops the
  // engine.
  const finishers: (() => void | Promise<void>)[] = [];
  const frames = { isBehind: false, send() {}, listen: () => () => {} };
  engine.engine.attach({ messenger: host, languages: ["en"], frames, onEnd: (finish) => finishers.push(finish) });
  const tabs = new TabManager({
    host: EngineHost.start(messenger),
    database: new NotedDatabase(),
    thumbnails: noPictures,
    clock: systemClock,
  });
  // Ends when the new tab has loaded. The listener is set first and the state looked at after it,
  // so a load that was over before is noticed too. A second resolve changes nothing.
  const openLink = async (url: string) => {
    const tab = await tabs.newTab({ url });
    await new Promise<void>((resolve) => {
      tab.pageLoads.listen(resolve);
      if (tab.state.value.url === url && !tab.state.value.loading) resolve();
    });
  };
  try {
    const times = { without: [] as number[], with: [] as number[] };
    // In turns, so that whatever else the machine does meets both.
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      for (const kind of round % 2 === 0 ? (["without", "with"] as const) : (["with", "without"] as const)) {
        // Installed anew for each tab and released after it, so the bridges of one measurement
        // don't reach the next. The variant without them runs through the same hook and returns at
        // once, so the difference is what setting the bridges costs.
        const release = tabs.prepareTab.install(async (tab) => {
          if (kind === "without") return;
          for (const [name, origin] of bridges) await tab.setHostBridge(name, [origin], () => {});
        });
        // Kind and round make each address unique, such as "/?with3", so no page is opened twice
        // under the same one.
        const time = await timed(() => openLink(`${site.origin}/?${kind}${round}`));
        release();
        // Outside the measured time, and each round begins without the tabs of the one before.
        await tabs.closeAll(false);
        if (round >= WARM_UP) times[kind].push(time);
      }
    }
    // The first 5 rounds are left out, which leaves 60 times for each kind; the value taken is the
    // 31st when sorted.
    const [bare, bridged] = [percentile(times.without, 0.5), percentile(times.with, 0.5)];
    return [
      { what: "a link in a new tab", value: bridged, unit: "ms" },
      { what: "more than without the bridges", value: bridged - bare, unit: "ms", goal: { atMost: 5 } },
    ];
  } finally {
    // From the user to the used: first the tabs, then the engine's finishers one after another,
    // then the engine, and at last the site that its pages came from.
    tabs.dispose();
    for (const finish of finishers) await finish();
    await engine.stop();
    site.close();
  }
}
