/*
 * Sets up the analytics bridge with time, lifecycle, connection and sensors in the test's hands.
 * The settings are served on the platform first, then the bridge is built on that same platform,
 * and the test gets the handles that drive it. `until` waits in real time, since files and servers
 * don't follow the fake clock.
 */
import { setTimeout as wait } from "node:timers/promises";
import { NodeAnalyticsSettings } from "../platform/analytics-settings.node.ts";
import type { AnalyticsSettings } from "../platform/analytics-settings.ts";
import { type CloudPlace, findCloud } from "../platform/cloud-place.node.ts";
import { serveService } from "../platform/remote-service.ts";
import type { TestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { AnalyticsBridge } from "./analytics-bridge.ts";
import type { DeviceFacilities } from "./device-facilities.ts";

/** One run of the app's analytics, on a platform that may have seen others before. */
export function runTestAnalytics(platform: TestPlatform, cloud: CloudPlace) {
  // The cloud is looked up whenever this callback runs. `fallback` stands after the spread, so
  // null wins over what `reports` may bring.
  const settings = new NodeAnalyticsSettings(async () => {
    const { reports } = await findCloud(cloud);
    return { ...reports, fallback: null };
  });
  serveService<AnalyticsSettings>(platform.native, "analytics", settings);
  const clock = new FakeClock();
  const lifecycle = new AppLifecycle();
  const online = new ValueNotifier(true);
  /** By sensor: the function that takes its readings. */
  const sensors = new Map<string, (strength: number) => void>();
  const device: DeviceFacilities = {
    processorCount: 8,
    battery: async () => null,
    // Throwing stands for a device without that sensor. The accelerometer is in `sensors` only
    // while it is watched, so a test has to look it up while a window is open.
    watchSensor(type, onReading) {
      if (type !== "accelerometer") throw new Error(`no ${type}`);
      sensors.set(type, onReading);
      return () => sensors.delete(type);
    },
  };
  const analytics = new AnalyticsBridge({
    platform,
    clock,
    lifecycle,
    device,
    baseUri: "https://api.nimbrel.example",
    network: {
      onlineNotifier: online,
      networkSwitches: new BroadcastStream<void>(),
      isMeteredNetwork: async () => false,
    },
  });
  return { analytics, clock, lifecycle, online, sensors };
}

/** Waits for what files and servers do in their own time. */
export async function until(isSo: () => unknown): Promise<void> {
  // There is no time limit: a condition that never comes true keeps the test waiting.
  while (!(await isSo())) await wait(5);
}
