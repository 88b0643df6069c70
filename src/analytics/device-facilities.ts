/** What the device can tell beside its screen and its network. */
export interface DeviceFacilities {
  readonly processorCount: number;
  /** Null where there is no way to ask for it. */
  battery(): Promise<Battery | null>;
  /**
   * Hands over readings until the returned function is called: how strong the movement is, whatever its direction.
   * `onLost` is called when there is no such sensor, or no longer.
   */
  watchSensor(type: SensorSampleType, onReading: (strength: number) => void, onLost: () => void): () => void;
}

export interface Battery {
  /** 0 to 100. */
  readonly level: number;
  readonly state: "full" | "charging" | "discharging";
  onStateChange(listener: () => void): void;
}

export type SensorSampleType = "accelerometer" | "gyroscope" | "magnetometer" | "proximity";
