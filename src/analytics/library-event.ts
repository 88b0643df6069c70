import { md5Hex } from "../formats/hashes.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";

/** An event as it is sent: the order of its keys counts. */
export type EventJson = Readonly<Record<string, unknown>>;

/** Takes events on their way to the server. */
export interface EventSink {
  track(event: LibraryEvent): void;
}

/** Hears of every event that is going to be sent. */
export interface EventObserver {
  observeEvent(event: EventJson): void;
}

/** One thing to report. Who, when and in which session are fixed when it is made, and so is its id. */
export class LibraryEvent {
  readonly payload: EventJson;
  readonly #base: EventJson;
  readonly #id: string;

  /** `parts` are what tells this event from others of its kind: usually all of its payload. */
  constructor(
    identity: EnvelopeIdentity,
    name: string,
    payload: EventJson,
    parts: readonly unknown[] = Object.values(payload),
  ) {
    this.payload = payload;
    this.#base = identity.buildBaseEnvelope(name);
    this.#id = computeEventId(this.#base, parts.map(String));
  }

  toJson(): EventJson {
    return { ...this.#base, event_id: this.#id, payload: this.payload };
  }
}

const idKeys = [
  "event",
  "app_id",
  "channel",
  "uid",
  "device",
  "device_id",
  "device_brand",
  "device_model",
  "client_ts",
  "sid",
];

export function computeEventId(base: EventJson, parts: readonly string[]): string {
  const texts = [...idKeys.map((key) => String(base[key] ?? "")), ...parts];
  return md5Hex(texts.map(md5Hex).join("|"));
}

/** "/" itself stays. */
export function stripLeadingSlash(text: string): string {
  return text.length > 1 && text.startsWith("/") ? text.slice(1) : text;
}

/** The same text for the same fields, in whatever order they are. */
export function sortedJson(fields: EventJson): string {
  return JSON.stringify(Object.fromEntries(Object.entries(fields).sort(([a], [b]) => (a < b ? -1 : 1))));
}
