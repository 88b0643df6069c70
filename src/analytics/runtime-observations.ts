import { connectionKinds } from "../platform/app-shell.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import type { Clock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { type DeviceEnvironment, normalizeNetworkType, textField } from "./device-environment.ts";
import type { Battery, DeviceFacilities } from "./device-facilities.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import { guardedCollect } from "./guarded-collect.ts";
import { type EventSink, LibraryEvent } from "./library-event.ts";

const BATTERY_EVERY_MS = 60_000;

/** What the engine knows of the network. */
export type NetworkNews = Pick<EngineHost, "onlineNotifier" | "networkSwitches" | "isMeteredNetwork">;

export interface RuntimeOptions {
  readonly clock: Clock;
  readonly identity: EnvelopeIdentity;
  readonly environment: DeviceEnvironment;
  readonly device: DeviceFacilities;
  readonly network: NetworkNews;
  /** "" while none has begun. */
  readonly sessionId: () => string;
  readonly sink: EventSink;
}

/** Reports that the device uses another network than before. */
export class NetworkStateChange extends LibraryEvent {
  constructor(
    identity: EnvelopeIdentity,
    change: { from: string; to: string; carrier: string; isOnline: number; count: number },
  ) {
    super(identity, "network_state_change", {
      network_type: change.to,
      carrier: change.carrier,
      from_network_type: change.from,
      to_network_type: change.to,
      is_online: change.isOnline,
      change_count_in_sid: change.count,
    });
  }
}

/** Keeps the picture of the device current, and reports when its network changes. */
export class RuntimeObservations {
  readonly #options: RuntimeOptions;
  #battery: Battery | null = null;
  #batteryReadAt: number | null = null;
  #networkType = "unknown";
  #networkAsked = 0;
  #changes = { sessionId: "", count: 0 };

  constructor(options: RuntimeOptions) {
    this.#options = options;
  }

  /** Looks at everything once, then follows what changes. */
  async start(): Promise<void> {
    const { environment, device, network, clock } = this.#options;
    const [battery, kinds] = await Promise.all([
      guardedCollect(clock, null, () => device.battery()),
      guardedCollect(clock, ["other"], () => this.#connections()),
    ]);
    this.#battery = battery;
    this.#networkType = networkTypeOf(pickConnectivity(kinds));
    environment.updateRuntime({
      language: deviceFacts.value.locales[0],
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      network_type: this.#networkType,
      cpu_cores: device.processorCount,
    });
    this.refreshRuntime();
    this.#readBattery();
    battery?.onStateChange(() => this.#readBattery());
    deviceFacts.subscribe(() => environment.updateRuntime(measureScreen()));
    const lookAgain = () => void this.#onConnectivityChanged();
    network.onlineNotifier.subscribe(lookAgain);
    network.networkSwitches.listen(lookAgain);
  }

  /** What may have changed while the app was out of sight. */
  refreshRuntime(): void {
    this.#options.environment.updateRuntime({ ...measureScreen(), is_screen_on: 1 });
  }

  /** Called for every event: it looks once a minute at most. */
  refreshBatteryLevel({ force = false } = {}): void {
    const now = this.#options.clock.elapsed();
    if (force || this.#batteryReadAt === null || now - this.#batteryReadAt >= BATTERY_EVERY_MS) this.#readBattery();
  }

  #readBattery(): void {
    if (!this.#battery) return;
    const { level, state } = this.#battery;
    this.#batteryReadAt = this.#options.clock.elapsed();
    const isCharging = state === "discharging" ? 0 : 1;
    this.#options.environment.updateRuntime({ battery_level: level, is_charging: isCharging, battery_state: state });
  }

  async #onConnectivityChanged(): Promise<void> {
    const { identity, environment, clock, sink } = this.#options;
    const asked = ++this.#networkAsked;
    const kinds = await guardedCollect(clock, ["other"], () => this.#connections());
    // Answers can overtake each other: the latest network counts.
    if (asked !== this.#networkAsked) return;
    const kind = pickConnectivity(kinds);
    const [from, to] = [this.#networkType, networkTypeOf(kind)];
    environment.updateRuntime({ network_type: to });
    if (from === to) return;
    this.#networkType = to;
    const isOnline = kind === "none" ? 0 : to === "unknown" ? -1 : 1;
    const carrier = textField(environment.currentDeviceEnv.carrier, "");
    const count = this.#networkChangeCountInSession();
    sink.track(new NetworkStateChange(identity, { from, to, carrier, isOnline, count }));
  }

  async #connections(): Promise<readonly string[]> {
    const { network } = this.#options;
    if (!network.onlineNotifier.value) return ["none"];
    const kinds = await connectionKinds();
    if (kinds) return kinds;
    // Where nobody can tell the kind, a metered network counts as a phone's.
    return [(await network.isMeteredNetwork()) ? "mobile" : "other"];
  }

  #networkChangeCountInSession(): number {
    const sessionId = this.#options.sessionId();
    const count = this.#changes.sessionId === sessionId ? this.#changes.count + 1 : 1;
    this.#changes = { sessionId, count };
    return count;
  }
}

function measureScreen() {
  const { width, height, pixelRatio } = deviceFacts.value;
  const [physicalWidth, physicalHeight] = [Math.round(width * pixelRatio), Math.round(height * pixelRatio)];
  return {
    screen_width: physicalWidth,
    screen_height: physicalHeight,
    screen_dpi: Math.round(pixelRatio * 160),
    device_pixel_ratio: Math.round(pixelRatio * 100),
    orientation: physicalWidth < physicalHeight ? "portrait" : "landscape",
  };
}

/** Chooses the connection that the device uses when it has several. */
function pickConnectivity(kinds: readonly string[]): string {
  return ["wifi", "ethernet", "mobile", "none"].find((kind) => kinds.includes(kind)) ?? kinds[0] ?? "none";
}

/** A mobile network is reported as the slowest kind, since nobody measures how fast it is. */
function networkTypeOf(kind: string): string {
  return kind === "mobile" ? "cellular_2g" : normalizeNetworkType(kind);
}
