/*
 * Mends an event before it goes on, or drops it when something essential is wrong. The envelope
 * comes first: name, texts, integers, ids, time and device; then each payload key goes through the
 * rule of its class, and last come the ids that the kind of event needs. Helpers throw to drop the
 * whole event and return null where a single value is unusable, and `validateEvent` turns whatever
 * is thrown into null. The caller's event isn't changed.
 */
import { membersOf } from "../formats/json.ts";
import { type EnvelopeIdentity, FINGERPRINT_VERSION } from "./event-envelope.ts";
import type { EventJson } from "./library-event.ts";

const eventNamePattern = /^[a-z0-9_]+$/;
/**
 * An MD5 digest in hex has 32 characters and just fits.
 */
export const eventIdPattern = /^[A-Za-z0-9]{1,32}$/;
const eventSigPattern = /^[a-f0-9]{64}$/;
const payloadKeyPattern = /^[A-Za-z0-9_]+$/;

/** Seconds since 1970: from the year 2000 to 2100. */
const [FIRST_SECOND, LAST_SECOND] = [946_684_800, 4_102_444_800];

/** What goes with the envelope. Lengths are in UTF-16 code units. */
const envelopeTexts: readonly (readonly [maxLength: number, keys: readonly string[]])[] = [
  [64, ["app_id"]],
  [512, ["user_agent"]],
  [128, ["channel", "uid", "device_id", "device_brand", "device_model", "system_name", "system_version"]],
  [128, ["sdk_version", "app_version", "event_sig_version"]],
  [128, ["language", "timezone", "package_name", "network_type", "browser_name", "browser_version"]],
];
const envelopeIntegers = [
  "battery_level",
  "is_charging",
  "cpu_cores",
  "device_memory_gb",
  "cookie_enabled",
  "local_storage_enabled",
  "touch_support",
  "color_depth",
  "is_pwa",
];
/**
 * Looked up in lower case, sent in the spelling on the right: "IOS" becomes "iOS".
 */
const devices = new Map([
  ["android", "Android"],
  ["ios", "iOS"],
  ["pc", "PC"],
]);

/** The event can't be mended. */
class InvalidEvent extends Error {}

/** What a value of the payload becomes; null takes it out. */
type Rule = (value: unknown, event: string) => unknown;

/**
 * This runs only for keys that are present. Leaving out `click_item_id` is fine, but sending it
 * empty drops the event.
 */
const keyId: Rule = (value) => {
  const text = toEventText(value);
  if (!text) throw new InvalidEvent("ID");
  return text;
};
/**
 * Trims first and cuts afterwards. A text that is empty after the trim stays as "", since only
 * null takes a key out.
 */
const cutTo =
  (maxLength: number): Rule =>
  (value) =>
    toEventText(value)?.slice(0, maxLength) ?? null;
/**
 * A value out of range is taken out, not moved to the nearest limit. The fraction goes before the
 * comparison: with 0 to 100, 100.9 becomes 100 and stays, while 101 goes.
 */
const between =
  (least: number, most = Number.POSITIVE_INFINITY): Rule =>
  (value) => {
    const integer = toInteger(value);
    return integer !== null && integer >= least && integer <= most ? integer : null;
  };
const [unknownCount, count] = [between(-1), between(0)];

/**
 * Only keys listed here can be taken out for their value. `ad_id` turns " a,, b " into "a,b", and
 * a list of nothing but commas goes. Among the counts -1 is kept for `sdk_init` alone, which may
 * say that it doesn't know.
 */
const payloadClasses: readonly (readonly [rule: Rule, keys: readonly string[]])[] = [
  [(value) => adIdsOf(toEventText(value) ?? "").join(",") || null, ["ad_id"]],
  [keyId, ["video_id", "novel_id", "comic_id", "click_item_id"]],
  [(value) => toEventText(value) || null, ["order_id", "item_id", "page_id"]],
  [
    cutTo(128),
    [
      "page_name",
      "referrer_page_name",
      "current_page_name",
      "source_page_name",
      "item_name",
      "tab_name",
      "ad_slot_name",
      "product_name",
      "video_type_name",
      "novel_type_name",
      "comic_type_name",
      "post_type_name",
      "post_user_nick",
      "post_behavior_name",
      "drama_type_name",
      "play_behavior_name",
      "drama_behavior_name",
      "navigation_name",
      "advertising_name",
      "video_behavior_name",
      "novel_behavior_name",
      "comic_behavior_name",
      "consume_reason_name",
      "vip_duration_name",
      "click_item_type_name",
    ],
  ],
  [cutTo(256), ["video_title", "novel_title", "comic_title", "post_title", "drama_title"]],
  [cutTo(500), ["keyword", "comment_content"]],
  [between(0, 100), ["play_progress", "read_progress", "click_x_percent", "click_y_percent"]],
  [between(1), ["page_no", "click_position", "episode", "total_episode"]],
  [
    (value, event) => (event === "sdk_init" ? unknownCount : count)(value, event),
    [
      "play_duration",
      "play_speed",
      "video_duration",
      "drama_duration",
      "pre_episode",
      "coin_quantity",
      "coin_consume_amount",
      "coin_balance_before",
      "coin_balance_after",
      "amount",
      "search_result_count",
      "screen_width",
      "screen_height",
      "screen_dpi",
      "page_load_time",
      "flag",
      "available_storage",
      "storage",
      "fill_count",
      "load_duration",
      "position",
    ],
  ],
  [(value) => parseEpochSeconds(value), ["post_create_time", "vip_expiration_time"]],
];
/**
 * Should a key stand in two classes, the later one wins.
 */
const payloadRules = new Map(payloadClasses.flatMap(([rule, keys]) => keys.map((key) => [key, rule] as const)));
/**
 * Null, objects and numbers pass unchanged, and texts are cut but not trimmed.
 */
const otherKey: Rule = (value) => (typeof value === "string" ? value.slice(0, 500) : value);

/** Events that are worth nothing without these. */
const neededIds: readonly (readonly [keys: readonly string[], events: readonly string[]])[] = [
  [
    ["drama_id", "video_id"],
    ["drama_event", "drama_like", "drama_comment", "drama_collect", "drama_purchase", "drama_status_change"],
  ],
  [["post_id"], ["post_event", "post_like", "post_comment", "post_collect", "post_unlock"]],
];

/** A mended copy of the event; null when it must be dropped. */
export function validateEvent(event: EventJson, identity: EnvelopeIdentity): EventJson | null {
  // Errors of other kinds end here too, so the caller has to deal only with null.
  try {
    return mendedEvent(event, identity);
  } catch {
    return null;
  }
}

function mendedEvent(event: EventJson, identity: EnvelopeIdentity): EventJson {
  // The copy is shallow, which is enough because fields are replaced and never changed in place;
  // the payload gets an object of its own.
  const mended: Record<string, unknown> = { ...event };
  const name = textOf("event", event);
  if (!eventNamePattern.test(name) || name.length > 64) throw new InvalidEvent("event");
  mended.event = name;
  // Absent keys aren't added. A value that has no text, such as null or an object, stays as it
  // came and doesn't drop the event.
  for (const [maxLength, keys] of envelopeTexts) {
    for (const key of keys) if (key in event) mended[key] = toEventText(event[key])?.slice(0, maxLength) ?? event[key];
  }
  // The same leniency: "3" becomes 3, while "full" stays "full".
  for (const key of envelopeIntegers) if (key in event) mended[key] = toInteger(event[key]) ?? event[key];
  mended.event_id = textOf("event_id", event);
  if (!eventIdPattern.test(mended.event_id as string)) throw new InvalidEvent("event_id");
  // Called only for the throw. The trimmed and cut values are already in `mended`.
  for (const key of ["app_id", "device_id"]) textOf(key, event);
  // An event without a session joins the one that the identity names now; if that is empty too,
  // the event is dropped below.
  mended.sid = toEventText(event.sid) || identity.sessionId();
  // Seconds are expected. A time in milliseconds, such as 1,798,761,600,000, lies far beyond the
  // last allowed second and drops the event.
  mended.client_ts = parseEpochSeconds(event.client_ts);
  if (mended.sid === "" || mended.client_ts === null) throw new InvalidEvent("sid, client_ts");
  // A missing or empty device is left alone, but a name that isn't in the map drops the event.
  const device = toEventText(event.device);
  if (device) {
    mended.device = devices.get(device.toLowerCase());
    if (!mended.device) throw new InvalidEvent("device");
  }
  // Nobody but the library itself says which device it is.
  mended.device_fingerprint = identity.deviceFingerprint.slice(0, 128);
  mended.fp_version = FINGERPRINT_VERSION;
  // A signature of the wrong form is blanked and the event stays. Hex in capitals counts as wrong.
  if ("event_sig" in event && !eventSigPattern.test(String(event.event_sig))) mended.event_sig = "";
  // A missing or null payload counts as an empty one.
  const payload = membersOf(event.payload ?? {});
  if (!payload) throw new InvalidEvent("payload");
  mended.payload = validatePayload(payload, name);
  return mended;
}

/** Throws when the whole event must be dropped. */
function validatePayload(payload: EventJson, event: string): EventJson {
  // The third member tells two kinds of null apart: one that a rule returned takes the key out,
  // while one that came under a key without a rule is the sender's own value and stays.
  const entries = Object.entries(payload)
    .filter(([key]) => payloadKeyPattern.test(key))
    .map(([key, value]) => {
      const rule = payloadRules.get(key);
      return [key, (rule ?? otherKey)(value, event), rule !== undefined] as const;
    })
    .filter(([, value, isKnown]) => !isKnown || value !== null);
  const mended: Record<string, unknown> = Object.fromEntries(entries);
  // The payload has to say "post_video" exactly, because this key has no rule that would trim it.
  const isPost = event === "video_event" && mended.video_content_type === "post_video";
  // `video_event` isn't in the table, so it needs a `post_id` only as a post and otherwise loses
  // it below.
  const needed = neededIds.flatMap(([keys, events]) => (events.includes(event) ? keys : []));
  // Runs on the mended values and writes the text back: a `drama_id` of 7 becomes "7", and one
  // that is absent or blank drops the event.
  for (const key of isPost ? ["post_id"] : needed) mended[key] = textOf(key, mended);
  if (event === "video_event" && !isPost) delete mended.post_id;
  return mended;
}

/** A text that the event can't do without. */
function textOf(key: string, fields: EventJson): string {
  // The number 0 passes, since its text "0" isn't empty.
  const text = toEventText(fields[key]);
  if (!text) throw new InvalidEvent(key);
  return text;
}

/** Null for what has no text of its own. */
function toEventText(value: unknown): string | null {
  return ["string", "number", "boolean"].includes(typeof value) ? String(value).trim() : null;
}

/**
 * Numbers lose their fraction, but a text must be whole already: 7.9 gives 7 and "7.9" gives null.
 * Spaces around the digits and a sign are allowed.
 */
function toInteger(value: unknown): number | null {
  if (typeof value === "number") return Number.isFinite(value) ? Math.trunc(value) : null;
  return typeof value === "string" && /^[+-]?\d+$/.test(value.trim()) ? Number(value) : null;
}

function parseEpochSeconds(value: unknown): number | null {
  const seconds = toInteger(value);
  return seconds !== null && seconds >= FIRST_SECOND && seconds <= LAST_SECOND ? seconds : null;
}

/** The ids of a list that is one text. */
export function adIdsOf(list: string): string[] {
  // Order and duplicates are kept; only the empty places go.
  return list
    .split(",")
    .map((id) => id.trim())
    .filter((id) => id !== "");
}
