import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import type { DeviceFacilities, SensorSampleType } from "./device-facilities.ts";
import type { EventJson, EventObserver } from "./library-event.ts";
import { SensorStats, sensorSignature, sensors } from "./sensor-statistics.ts";

const WINDOW_MS = 5_000;
const PAUSE_MS = 60_000;
const MAX_WINDOWS = 6;

/** Finds out whether the device moves while somebody reads: it reads the sensors for a few seconds now and then. */
export class SessionSummaryCollector implements EventObserver {
  readonly #device: DeviceFacilities;
  readonly #clock: Clock;
  #sessionId = "";
  #inForeground = true;
  #pageViewed = false;
  #windows = 0;
  /** The last window found no sensor at all. */
  #unavailable = false;
  #statistics = new Map<SensorSampleType, SensorStats>();
  /** Ends each sensor of the open window. */
  readonly #watched = new Map<SensorSampleType, () => void>();
  /** Ends the open window, or opens the next one. */
  #timer: Timer | null = null;

  constructor(device: DeviceFacilities, clock: Clock) {
    this.#device = device;
    this.#clock = clock;
  }

  resetForSession(id: string): void {
    this.#stopSampling();
    this.#sessionId = id;
    this.#inForeground = true;
    this.#pageViewed = this.#unavailable = false;
    this.#windows = 0;
    this.#statistics = new Map();
  }

  observeEvent({ event, sid, payload }: EventJson): void {
    if (event === "app_session_summary") return;
    if (sid !== this.#sessionId) this.resetForSession(String(sid));
    const { lifecycle_event_key: lifecycleKey } = payload as EventJson;
    if (event === "app_page_view") {
      this.#pageViewed = this.#inForeground;
      if (!this.#timer) this.#startWindow();
    } else if (lifecycleKey === "background" || lifecycleKey === "foreground") {
      this.#inForeground = lifecycleKey === "foreground";
      this.#pageViewed = false;
      if (!this.#inForeground) this.#stopSampling();
    }
  }

  /** What the sensors have told in this session; `active` is -1 when none could be read. */
  sensorSignature(brightness: number): readonly [signature: string, active: number] {
    if (this.#unavailable || this.#windows === 0) return ["", -1];
    return sensorSignature(this.#statistics, { id: this.#sessionId, windows: this.#windows, brightness });
  }

  /** Incognito tells nothing of what somebody does there, nor how they hold the device. */
  get #mayLook(): boolean {
    return this.#inForeground && this.#pageViewed && this.#windows < MAX_WINDOWS && !isReportingSuppressed();
  }

  #startWindow(): void {
    if (!this.#mayLook) return;
    for (const [type] of sensors) {
      try {
        const accept = (value: number) => this.#acceptSample(type, value);
        this.#watched.set(
          type,
          this.#device.watchSensor(type, accept, () => this.#lose(type)),
        );
      } catch {
        // Few devices have them all.
      }
    }
    this.#unavailable = this.#watched.size === 0;
    if (this.#unavailable) return;
    this.#windows++;
    this.#timer = this.#clock.after(WINDOW_MS, () => this.#endWindow());
  }

  #endWindow(): void {
    this.#stopSampling();
    if (!this.#mayLook) return;
    this.#timer = this.#clock.after(PAUSE_MS, () => {
      this.#timer = null;
      this.#startWindow();
    });
  }

  #stopSampling(): void {
    this.#timer?.cancel();
    this.#timer = null;
    for (const stop of this.#watched.values()) stop();
    this.#watched.clear();
  }

  /** Some sensors say only after a while that they aren't there. */
  #lose(type: SensorSampleType): void {
    if (!this.#watched.delete(type) || this.#watched.size > 0) return;
    this.#unavailable = true;
    this.#stopSampling();
  }

  #acceptSample(type: SensorSampleType, value: number): void {
    const statistics = this.#statistics.get(type) ?? new SensorStats();
    this.#statistics.set(type, statistics);
    statistics.accept(value, this.#clock.elapsed());
  }
}
