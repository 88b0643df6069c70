import { ValueNotifier } from "./change-notifier.ts";

export type FormFactor = "phone" | "tablet" | "desktop";
export type TargetPlatform = "android" | "iOS" | "windows" | "macOS" | "linux" | "fuchsia";
export type Brightness = "light" | "dark";

export interface EdgeInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

/**
 * What the app knows of the device it runs on.
 *
 * The platform is a fact of the device, not of the browser that stands in for its screen: Nimbrel is an
 * Android app unless a test or a setting says otherwise.
 */
export interface DeviceFacts {
  readonly formFactor: FormFactor;
  readonly platform: TargetPlatform;
  /** BCP 47 tags, the preferred language first; never empty. */
  readonly locales: readonly string[];
  readonly brightness: Brightness;
  readonly width: number;
  readonly height: number;
  readonly pixelRatio: number;
  /** How much larger than usual the person wants texts; 1 is usual. */
  readonly textScale: number;
  readonly safeArea: EdgeInsets;
  readonly keyboardHeight: number;
  readonly reducedMotion: boolean;
  readonly hasMouse: boolean;
}

const defaultDeviceFacts: DeviceFacts = {
  formFactor: "phone",
  platform: "android",
  locales: ["en"],
  brightness: "light",
  width: 412,
  height: 900,
  pixelRatio: 1,
  textScale: 1,
  safeArea: { top: 0, right: 0, bottom: 0, left: 0 },
  keyboardHeight: 0,
  reducedMotion: false,
  hasMouse: false,
};

/** The current facts of this device; the page keeps them up to date. */
export const deviceFacts = new ValueNotifier<DeviceFacts>(defaultDeviceFacts);

/** Changes some facts and leaves the others; nobody is told when nothing differs. */
export function updateDeviceFacts(changes: Partial<DeviceFacts>): void {
  const current = deviceFacts.value;
  const changed = (Object.keys(changes) as (keyof DeviceFacts)[]).some(
    (key) => JSON.stringify(changes[key]) !== JSON.stringify(current[key]),
  );
  if (changed) deviceFacts.value = { ...current, ...changes };
}
