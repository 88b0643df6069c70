import { sha256Hex } from "../formats/hashes.ts";
import type { SensorSampleType } from "./device-facilities.ts";

const MIN_INTERVAL_MS = 200;

/** In the order in which they are told, with the range from which on a device counts as moved. */
export const sensors: readonly (readonly [type: SensorSampleType, label: string, movement: number])[] = [
  ["accelerometer", "acc", 0.8],
  ["gyroscope", "gyro", 0.05],
  ["magnetometer", "mag", 3],
  ["proximity", "prox", 1],
];

/** Running numbers of one sensor: no reading is kept. */
export class SensorStats {
  count = 0;
  #mean = 0;
  #squaredDeviations = 0;
  #min = Number.POSITIVE_INFINITY;
  #max = Number.NEGATIVE_INFINITY;
  #lastAt: number | null = null;
  #intervals = 0;
  #intervalSum = 0;

  get range(): number {
    return this.#max - this.#min;
  }

  /** Readings that follow too soon don't count. */
  accept(value: number, at: number): void {
    if (!Number.isFinite(value) || (this.#lastAt !== null && at - this.#lastAt < MIN_INTERVAL_MS)) return;
    if (this.#lastAt !== null) {
      this.#intervals++;
      this.#intervalSum += Math.trunc(at - this.#lastAt);
    }
    this.#lastAt = at;
    this.count++;
    const delta = value - this.#mean;
    this.#mean += delta / this.count;
    this.#squaredDeviations += delta * (value - this.#mean);
    this.#min = Math.min(this.#min, value);
    this.#max = Math.max(this.#max, value);
  }

  toString(): string {
    const numbers = {
      mean: this.#mean,
      var: this.count >= 2 ? this.#squaredDeviations / (this.count - 1) : 0,
      min: this.#min,
      max: this.#max,
      range: this.range,
    };
    const interval = this.#intervals === 0 ? 0 : Math.round(this.#intervalSum / this.#intervals);
    const texts = Object.entries(numbers).map(([name, value]) => `${name}=${value.toFixed(3)}`);
    return [`n=${this.count}`, ...texts, `avg_i=${interval}`].join(",");
  }
}

/** How many sensors have moved, and a hash of how: nobody can tell the movement from it. */
export function sensorSignature(
  statistics: ReadonlyMap<SensorSampleType, SensorStats>,
  session: { readonly id: string; readonly windows: number; readonly brightness: number },
): readonly [signature: string, active: number] {
  const active = sensors.filter(([type, , movement]) => (statistics.get(type)?.range ?? -1) >= movement).length;
  if (active === 0) return ["", 0];
  const { id, windows, brightness } = session;
  const parts = [
    `sid=${id}`,
    `windows=${windows}`,
    ...(brightness >= 0 && brightness <= 100 ? [`screen_brightness=${brightness}`] : []),
    ...sensors.flatMap(([type, label]) => (statistics.has(type) ? `${label}:${statistics.get(type)}` : [])),
  ];
  return [sha256Hex(parts.join("|")), active];
}
