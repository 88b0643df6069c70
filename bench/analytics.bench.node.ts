/**
 * What one more event costs the app while thousands wait for a server that is away and ten thousand ads have been
 * seen, beside the same with none.
 */
import { AnalyticsSdk } from "../src/analytics/analytics-sdk.ts";
import { AdImpressionEvent, NavigationEvent } from "../src/analytics/event-types.ts";
import type { Files } from "../src/platform/files.ts";
import { linkedMessengers } from "../src/platform/message-link.ts";
import { AppLifecycle } from "../src/toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../src/toolkit/change-notifier.ts";
import { BroadcastStream } from "../src/toolkit/event-stream.ts";
import { FakeClock } from "../src/toolkit/fake-clock.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 40;
/** The measured events take the last places of the queue. */
const TRACKED = 99;
const QUEUED = 4_999 - TRACKED;
const ADS = 10_000;
const ADS_IN_EVENT = 100;

export default async function bench(): Promise<Measure[]> {
  const times = { full: [] as number[], empty: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    const libraries = { full: openLibrary(QUEUED, ADS), empty: openLibrary(0, 0) };
    // They take turns, so that whatever else the machine does meets both.
    for (let i = 0; i < TRACKED; i++) {
      for (const name of i % 4 < 2 ? (["full", "empty"] as const) : (["empty", "full"] as const)) {
        const { sdk, click, impression } = libraries[name];
        const event = i % 2 ? click(-i) : impression([`new ${i}`]);
        const start = performance.now();
        sdk.track(event);
        times[name].push((performance.now() - start) * 1000);
      }
    }
  }
  // Whatever else the machine does only makes them longer.
  const [full, empty] = [percentile(times.full, 0.25), percentile(times.empty, 0.25)];
  return [
    { what: "an event behind 4,999 others", value: full, unit: "µs" },
    { what: "an event alone", value: empty, unit: "µs" },
    { what: "the first beside the second", value: full / empty, unit: "×", goal: { atMost: 1.2 } },
  ];
}

/** A library that has events to send, and knows ads that were seen. */
function openLibrary(queued: number, ads: number) {
  const sdk = new AnalyticsSdk({
    clock: new FakeClock(),
    lifecycle: new AppLifecycle(),
    baseUri: "",
    // The host does the writing.
    platform: {
      messenger: linkedMessengers()[0],
      files: { append: async () => {}, keepLastLines: async () => {} } as Partial<Files> as Files,
      http: { send: () => Promise.reject(), lookUp: () => Promise.reject() },
      directories: { support: "", documents: "", temporary: "" },
    },
    network: {
      onlineNotifier: new ValueNotifier(true),
      networkSwitches: new BroadcastStream<void>(),
      isMeteredNetwork: async () => false,
    },
    device: { processorCount: 1, battery: async () => null, watchSensor: () => () => {} },
  });
  const { identity } = sdk;
  Object.assign(identity, { appId: "ABCD-123", deviceId: "device", signingKey: "key" });
  const click = (i: number) => new NavigationEvent(identity, { navigationKey: `${i}`, navigationName: "" });
  const impression = (ids: readonly string[]) =>
    new AdImpressionEvent(identity, {
      adId: ids.join(","),
      adSlotKey: "slot",
      adSlotName: "",
      adType: "",
      creativeId: "",
      materialSize: "",
      pageKey: "page",
      pageName: "",
      requestId: "",
    });
  for (let i = 0; i < ads; i += ADS_IN_EVENT) {
    sdk.track(impression(Array.from({ length: ADS_IN_EVENT }, (_, ad) => `known ${i + ad}`)));
  }
  for (let i = ads / ADS_IN_EVENT; i < queued; i++) sdk.track(click(i));
  return { sdk, click, impression };
}
