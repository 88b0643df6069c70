/*
 * Keeps what is known of the device and makes two things of it: the flat object that the server
 * gets, and a hash over some of its fields. `updateRuntime` and the seed from the native side both
 * write the running state, and `buildDeviceEnv` reads it through the `reported` table. Values come
 * in untyped, so that table pairs keys with small readers that convert them and put a fallback
 * where nothing is known. `computeDeviceFingerprint` then works on that result, not on raw values.
 */
import { sha256Hex } from "../formats/hashes.ts";
import type { EventJson } from "./library-event.ts";

/** How a value of the environment is read, and what stands for one that isn't known. */
type Field = readonly [key: string, read: (value: unknown) => unknown];

const text =
  (fallback: string) =>
  (value: unknown): string =>
    textField(value, fallback);
const integer =
  (fallback = -1) =>
  (value: unknown): number =>
    intField(value, fallback);
/**
 * Ignores what it is given: a field with this reader is fixed, even if the native side sends
 * another value.
 */
const always = (value: unknown) => () => value;

const fields = (read: Field[1], ...keys: readonly string[]): Field[] => keys.map((key) => [key, read]);

/** The environment before anything has been measured. */
const runtimeDefaults: EventJson = Object.fromEntries(
  [
    ...fields(always(""), "language", "timezone", "package_name"),
    ...fields(always(-1), "screen_width", "screen_height", "screen_dpi", "device_pixel_ratio"),
    ...fields(always(""), "orientation"),
    ...fields(always(-1), "screen_brightness", "volume", "is_screen_on"),
    ...fields(always("unknown"), "network_type"),
    ...fields(always(-1), "battery_level", "is_charging"),
    ...fields(always("unknown"), "battery_state"),
    ...fields(always(-1), "cpu_cores", "device_memory_gb"),
    ...fields(always(""), "browser_name", "browser_version"),
    ...fields(always(-1), "cookie_enabled", "local_storage_enabled", "touch_support", "max_touch_points"),
    ...fields(always(-1), "color_depth", "is_pwa"),
  ].map(([key, read]) => [key, read(undefined)]),
);

/** The environment as the server gets it, key by key. */
const reported: readonly Field[] = [
  ...fields(always("react"), "platform"),
  ...fields(always("android"), "os_family"),
  ...fields(always("phone"), "device_type"),
  ...fields(text("unknown"), "language", "timezone"),
  ...fields(normalizeNetworkType, "network_type"),
  ...fields(integer(), "screen_width", "screen_height", "screen_dpi"),
  ...fields(ratioField, "device_pixel_ratio"),
  ...fields(text("unknown"), "orientation"),
  ...fields(integer(), "cpu_cores", "device_memory_gb"),
  ...fields(always(0), "is_debug"),
  ...fields(text("release"), "react_build_mode"),
  ...fields(integer(), "touch_support", "max_touch_points"),
  ...fields(text(""), "carrier"),
  ...fields(text("unknown"), "mcc", "mnc"),
  ...fields(integer(), "has_sim", "storage", "available_storage", "battery_level", "is_charging"),
  ...fields(integer(), "vpn_enabled", "proxy_enabled"),
  ...fields(integer(0), "activation_time"),
  ...fields(text(""), "install_source", "android_id", "android_id_o"),
  ...fields(text("unknown"), "android_id_status"),
  ...fields(text(""), "oaid", "oaid_o", "aaid", "aaid_o", "guid", "guid_o"),
  ...fields(text("unknown"), "brand", "manufacturer", "model", "package_name", "abi"),
  ...fields(integer(), "is_rooted", "usb_debug_enabled", "developer_options_enabled", "adb_enabled", "has_baseband"),
  ...fields(integer(), "sensor_count_supported", "has_accelerometer", "has_gyroscope", "has_magnetometer"),
  ...fields(integer(), "has_light_sensor", "has_proximity_sensor"),
  ...fields(text("unknown"), "build_hardware", "build_product", "build_fingerprint"),
];

/** Fields that the native side may know better than the library. */
const seeded = [
  "timezone",
  "package_name",
  "carrier",
  "network_type",
  "screen_width",
  "screen_height",
  "screen_dpi",
  "device_pixel_ratio",
  "orientation",
  "screen_brightness",
  "volume",
  "is_screen_on",
  "battery_level",
  "is_charging",
  "battery_state",
  "cpu_cores",
  "device_memory_gb",
  "touch_support",
  "max_touch_points",
];

/** The device as it is now: its screen, network, battery. */
export class DeviceEnvironment {
  /** Replaced with every change, never changed itself. */
  currentDeviceEnv: EventJson = runtimeDefaults;

  updateRuntime(values: EventJson): void {
    // `in` leaves the ratio alone when an update doesn't bring one. `false` spreads to nothing,
    // and a ratio that is there comes last, so 2.75 is stored as 275.
    const ratio = "device_pixel_ratio" in values && { device_pixel_ratio: ratioField(values.device_pixel_ratio) };
    this.currentDeviceEnv = { ...this.currentDeviceEnv, ...values, ...ratio };
  }

  /** Takes over what the native side really knows. */
  seedDeviceEnvBase(native: EventJson): void {
    // 0 counts as known, -1 doesn't. Null, blank text and "unknown" don't either, and so can't
    // overwrite a value that is already there.
    const isKnown = (value: unknown) =>
      typeof value === "number" ? value >= 0 : !["", "unknown"].includes(textField(value, ""));
    const known = seeded.filter((key) => isKnown(native[key]));
    this.updateRuntime(Object.fromEntries(known.map((key) => [key, native[key]])));
  }

  /** All that the server gets to know of the device, once a start. */
  buildDeviceEnv(native: EventJson): EventJson {
    // `native` wins over the state where both have a key. A key that neither has is read as
    // undefined and gets its reader's fallback; keys outside the table are left out.
    const source = { ...this.currentDeviceEnv, ...native };
    return Object.fromEntries(reported.map(([key, read]) => [key, read(source[key])]));
  }
}

/** 64 digits for this device, out of what `buildDeviceEnv` gives. */
export function computeDeviceFingerprint(environment: EventJson): string {
  const lower = (key: string) => textField(environment[key], "").toLowerCase();
  const texts = (...keys: string[]) => keys.map((key) => `${key}=${lower(key)}`);
  const integers = (...keys: string[]) => keys.map((key) => `${key}=${intField(environment[key], -1)}`);
  // The first one that isn't empty counts: without an oaid, but with an android_id and a guid, it
  // is the android_id. Its name goes into the hash with the value.
  const idSource = ["oaid", "aaid", "android_id", "guid"].find((key) => lower(key) !== "");
  // Names, order and fallbacks are all part of the hashed text, so a change to any of them can
  // give the same device another fingerprint.
  const items = [
    ...texts("os_family", "brand", "manufacturer", "model", "abi"),
    ...integers("screen_width", "screen_height", "screen_dpi", "device_pixel_ratio", "cpu_cores", "device_memory_gb"),
    ...texts("build_hardware", "build_product", "build_fingerprint"),
    ...integers("has_baseband"),
    `id_source=${idSource ?? "none"}`,
    `id_value=${idSource ? lower(idSource) : ""}`,
  ];
  return sha256Hex(`fp_v4|fingerprint_platform=android|${items.join("|")}`);
}

export function textField(value: unknown, fallback: string): string {
  // `String` comes before `||`, so 0 and false stay as "0" and "false"; blank text gives the
  // fallback.
  return value === null || value === undefined ? fallback : String(value).trim() || fallback;
}

export function intField(value: unknown, fallback: number): number {
  const number = numberOf(value);
  return number === null ? fallback : roundHalfAway(number);
}

/** A pixel ratio in hundredths, whether it comes as 2.75 or as 275. */
function ratioField(value: unknown): number {
  const ratio = numberOf(value);
  // Up to 10 it is taken as a ratio, above that as hundredths. That lets a value pass twice, as it
  // does on its way through `updateRuntime` and `buildDeviceEnv`: 2.75 becomes 275, and 275 stays.
  return ratio === null ? -1 : roundHalfAway(ratio > 10 ? ratio : ratio * 100);
}

/**
 * Needed when `normalizeNetworkType` is called, not when the table above takes it in; a call
 * before this line has run would fail.
 */
const networkTypes = ["wifi", "ethernet", "cellular_2g", "cellular_3g", "cellular_4g", "cellular_5g"];

export function normalizeNetworkType(value: unknown): string {
  const type = textField(value, "").toLowerCase();
  return networkTypes.includes(type) ? type : "unknown";
}

function numberOf(value: unknown): number | null {
  // `Number("")` is 0, so blank text must be kept from it; left as text, it ends as null below.
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}

function roundHalfAway(number: number): number {
  // `Math.round` takes -2.5 to -2; rounded without its sign it becomes -3, just as 2.5 becomes 3.
  return Math.sign(number) * Math.round(Math.abs(number));
}
