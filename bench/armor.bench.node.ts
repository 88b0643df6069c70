/** What pages pay for being shown another device, beside the same pages without it, and the app for their reads. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { servePages, TestEngine } from "../host/engine/test-engine.node.ts";
import { FingerprintWatcher, initFingerprintWatcher } from "../src/armor/fingerprint-watcher.ts";
import { loadArmorController } from "../src/armor/open-armor.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { FakeEngine } from "../src/tabs/fake-engine.ts";
import { AppLifecycle } from "../src/toolkit/app-lifecycle.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 60;
const WARM_UP = 5;

/**
 * Only the second engine gets this, as a JSON string. Noise is on for both canvas and audio, the
 * two surfaces that the page below works hardest.
 */
const identity = {
  id: "auto",
  fingerprint: {
    canvas: { noiseEnabled: true, noiseSeed: 7 },
    audio: { noiseEnabled: true, noiseSeed: 7 },
    screen: { width: 412, height: 915, colorDepth: 24, devicePixelRatio: 2.625 },
    hardware: { concurrency: 8, deviceMemoryGb: 4 },
    uach: { platform: "Android", platformVersion: "15" },
  },
};

/**
 * The functions are top-level names of the page's script, so that the bench can call them by name
 * in a loaded tab. `time` can only clock work that ends before it returns, which is why `play` has
 * a clock of its own. Its `measure` goes through 100 different words 200 times each, and `write`
 * through 100 texts 40 times each. `write` draws over the canvas, but each round loads the page
 * again and so starts from fresh stripes.
 */
const page = `<!doctype html><title>Page</title>${"<p>text</p>".repeat(300)}<iframe src="/frame"></iframe><script>
  const context = Object.assign(document.createElement("canvas"), { width: 1920, height: 1080 }).getContext("2d");
  for (let i = 0; i < 1920; i++) { context.fillStyle = "hsl(" + i / 4 + ",60%,50%)"; context.fillRect(i, 0, 1, 1080); }
  function time(times, work) {
    const start = performance.now();
    for (let i = 0; i < times; i++) work(i);
    return performance.now() - start;
  }
  const read = () => time(4, () => context.getImageData(0, 0, 1920, 1080));
  const measure = () => time(20000, (i) => context.measureText("word " + (i % 100)));
  const write = () => time(4000, (i) => context.fillText("A line of text, as charts have it " + (i % 100), 9, i % 900));
  const play = async () => {
    const sound = new OfflineAudioContext(2, 44100 * 20, 44100);
    const tone = new OscillatorNode(sound);
    tone.connect(new DynamicsCompressorNode(sound)).connect(sound.destination);
    tone.start();
    const start = performance.now();
    await sound.startRendering();
    return performance.now() - start;
  };
</script>`;

export default async function bench(): Promise<Measure[]> {
  const site = await servePages({ "/": page, "/frame": "<p>text</p>" });
  // The place in this list tells the two apart from here on: 0 is plain, 1 is disguised. `tabs`
  // and the pairs in `times` keep the same order.
  const engines = [await TestEngine.start(), await TestEngine.start()];
  try {
    const tabs = await Promise.all(
      engines.map(async (engine, index) => {
        const app = engine.openApp();
        // This comes before the tab is opened, so that none of the measured loads falls before the
        // identity is set.
        if (index === 1) {
          await app.api.setIdentity(JSON.stringify(identity));
          await app.api.watchFingerprints();
        }
        const tab = await app.openTab();
        await app.api.showTab(tab.id);
        return tab;
      }),
    );
    // From the name of a piece of work to its times in ms, the plain ones first and the disguised
    // ones second.
    const times: Record<string, [number[], number[]]> = {};
    // In turns, so that whatever else the machine does meets both.
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      for (const index of round % 2 === 0 ? [0, 1] : [1, 0]) {
        const tab = tabs[index]!;
        // The number of the round gives each load of an engine a new address.
        const loading = await timed(() => tab.load(`${site.origin}/?${round}`));
        // The parentheses make this an object rather than a block. Its members are worked out from
        // left to right, so reading comes before the texts are drawn.
        const works = await tab.run("({ read: read(), measure: measure(), write: write() })");
        const play = await tab.outcome("play()");
        // The first five rounds do all the work, too, and only their times are dropped: 65 rounds
        // leave 60 values a side.
        if (round < WARM_UP) continue;
        // These names are the keys that `ratio` looks up below, so renaming one here or in the
        // page means renaming it there.
        for (const [what, time] of Object.entries({ loading, ...(works as object), play })) {
          times[what] ??= [[], []];
          times[what][index]!.push(time as number);
        }
      }
    }
    // Takes a low percentile, as disturbances make times longer and not shorter. With 4 ms plain
    // and 6 ms disguised, the value is 1.5, which passes a goal of 2 and fails one of 1.1.
    const ratio = (what: string, name: string, atMost: number): Measure => {
      const [plain, disguised] = times[what]!.map((values) => percentile(values, 0.25));
      return { what: name, value: disguised! / plain!, unit: "×", goal: { atMost } };
    };
    // `longestTask` runs while this list is put together, after the last page has been measured
    // but with both engines still up.
    return [
      ratio("loading", "loading a page", 1.1),
      ratio("measure", "measuring a text", 2),
      ratio("write", "drawing a text", 2),
      ratio("read", "reading a full HD canvas", 1.1),
      ratio("play", "rendering 20 seconds of sound", 1.5),
      { what: "10,000 reads in one report", value: await longestTask(), unit: "ms", goal: { atMost: 50 } },
    ];
  } finally {
    for (const engine of engines) await engine.stop();
    site.close();
  }
}

/** How long the app stands still for a flood of reads. */
async function longestTask(): Promise<number> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const engine = new FakeEngine();
  Object.assign(engine.answers, { isHostTrusted: () => true, watchFingerprints: () => true });
  const watcher = new FingerprintWatcher(engine.host, systemClock.now);
  initFingerprintWatcher(watcher);
  // Real files and the real clock, so that the saving of the reads is part of what is measured.
  const options = { files: new NodeFiles({ roots: [folder] }), clock: systemClock, lifecycle: new AppLifecycle() };
  const armor = await loadArmorController(folder, watcher, 156, options);
  // Each read in a report has a site of its own, numbered from 0. Reports of 100 therefore name
  // the same 100 sites again, while the one of 10,000 adds 9,900 that are new.
  const report = (count: number) => {
    const reads = Array.from({ length: count }, (_, site) => ({
      surface: "canvas_readback",
      top_origin: `https://${site}.test`,
      last_ms: Date.now(),
    }));
    return engine.events.onFingerprintBatch(JSON.stringify(reads));
  };
  // These 2,000 reads warm up the code before the delays are watched.
  for (let round = 0; round < 20; round++) await report(100);
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await report(10_000);
  // Until the reads have been saved, too.
  await sleep(2500);
  delays.disable();
  // The 20 reports of 100 and the one of 10,000 make 12,000. If some had been dropped, a short
  // delay would prove nothing.
  if (armor.stats.processed !== 12_000) throw new Error(`only ${armor.stats.processed} reads were counted`);
  await rm(folder, { recursive: true, force: true });
  // The histogram counts in nanoseconds: 50,000,000 of them are the 50 ms of the goal.
  return delays.max / 1e6;
}
