import type { Battery, DeviceFacilities, SensorSampleType } from "./device-facilities.ts";

interface MotionSensor extends EventTarget {
  readonly x: number | null;
  readonly y: number | null;
  readonly z: number | null;
  start(): void;
  stop(): void;
}

interface BatteryManager extends EventTarget {
  readonly charging: boolean;
  /** 0 to 1. */
  readonly level: number;
}

/** `SensorStats` leaves out readings that come more often. */
const READINGS_PER_SECOND = 5;

/** The browser's names; a phone's proximity is nothing that pages can ask for. */
const sensorNames: Partial<Record<SensorSampleType, string>> = {
  accelerometer: "Accelerometer",
  gyroscope: "Gyroscope",
  magnetometer: "Magnetometer",
};

export const pageDeviceFacilities: DeviceFacilities = {
  processorCount: navigator.hardwareConcurrency,

  async battery(): Promise<Battery | null> {
    const manager = await (navigator as { getBattery?(): Promise<BatteryManager> }).getBattery?.();
    return manager
      ? {
          get level() {
            return Math.round(manager.level * 100);
          },
          get state() {
            if (!manager.charging) return "discharging";
            return manager.level === 1 ? "full" : "charging";
          },
          onStateChange: (listener) => manager.addEventListener("chargingchange", listener),
        }
      : null;
  },

  watchSensor(type, onReading, onLost) {
    const name = sensorNames[type];
    const Sensor = (globalThis as unknown as Record<string, new (options: object) => MotionSensor>)[name ?? ""];
    if (!Sensor) throw new Error(`no ${type}`);
    const sensor = new Sensor({ frequency: READINGS_PER_SECOND });
    sensor.addEventListener("reading", () => onReading(Math.hypot(sensor.x ?? 0, sensor.y ?? 0, sensor.z ?? 0)));
    sensor.addEventListener("error", onLost);
    sensor.start();
    return () => sensor.stop();
  },
};
