import { fileInDir } from "../base/file-in-dir.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { membersOf } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import type { EventTypeFilter } from "./event-type-filter.ts";
import type { EventJson } from "./library-event.ts";

/** What the operator decides about reports. */
export interface RemoteConfig {
  /** Servers that take reports. */
  readonly domains: readonly string[];
  /** The events that the operator wants; null when the configuration doesn't say. */
  readonly events: readonly string[] | null;
  /** The key that signs events; null when the configuration names none. */
  readonly signature: { readonly key: string; readonly version: string | null } | null;
}

/** Reads a configuration that has been decrypted: a list of servers alone, or an object. */
export function readRemoteConfig(text: string): RemoteConfig {
  const read: unknown = JSON.parse(text);
  if (Array.isArray(read)) return { domains: textsOf(read), events: null, signature: null };
  const json = membersOf(read);
  if (!json) throw new Error("no JSON object");
  const signing = membersOf(json.eventSignature) ?? {};
  const key =
    firstTextOf(json, ["signKey", "eventSignKey", "event_signature_key", "event_sig_key"]) ??
    firstTextOf(signing, ["signKey", "key", "hmacKey"]);
  const version =
    firstTextOf(json, ["signVersion", "eventSigVersion", "event_sig_version"]) ??
    firstTextOf(signing, ["version", "signVersion", "eventSigVersion", "event_sig_version"]);
  const events = json.eventList ?? json.enabled_event_types;
  return {
    domains: textsOf(json.domainList),
    events: Array.isArray(events) && events.length > 0 ? textsOf(events) : null,
    signature: key === null ? null : { key, version },
  };
}

/** The texts of a list without those that are empty; none when it is no list. */
export function textsOf(json: unknown): readonly string[] {
  if (!Array.isArray(json)) return [];
  return json.map((element) => String(element).trim()).filter((text) => text !== "");
}

function firstTextOf(fields: EventJson, names: readonly string[]): string | null {
  const texts = names.map((name) => fields[name]).filter((value) => typeof value === "string");
  return texts.map((text) => text.trim()).find((text) => text !== "") ?? null;
}

/** Applies the configuration. When that has no list of wanted events, the last one that was stored counts. */
export class RemoteConfigKeeper {
  readonly #files: Files;
  readonly #clock: Clock;
  readonly #cache: string;

  constructor(files: Files, clock: Clock, directory: string) {
    this.#files = files;
    this.#clock = clock;
    this.#cache = fileInDir(directory, "analytics_event_types_config.json");
  }

  async apply(config: RemoteConfig | null, identity: EnvelopeIdentity, filter: EventTypeFilter): Promise<void> {
    if (config?.signature) {
      identity.signingKey = config.signature.key;
      identity.signatureVersion = config.signature.version ?? identity.signatureVersion;
    }
    const events = config?.events ?? null;
    // A list that names nothing is a mistake, and changes nothing.
    if (events?.length === 0) return;
    try {
      if (events) {
        filter.enable(events);
        const document = {
          enabled_event_types: [...new Set(events)],
          updated_at: formatIsoDate(this.#clock.now(), "local"),
        };
        await this.#files.writeAtomic(this.#cache, JSON.stringify(document));
      } else {
        const known = membersOf(JSON.parse((await this.#files.readText(this.#cache)) ?? "null"))?.enabled_event_types;
        if (Array.isArray(known)) filter.enable(textsOf(known));
      }
    } catch {
      // What has been applied by now stays so.
    }
  }
}
