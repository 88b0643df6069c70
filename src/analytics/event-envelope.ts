import { APP_VERSION } from "../base/app-version.ts";
import { hmacSha256 } from "../formats/hashes.ts";
import { membersOf } from "../formats/json.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { EventJson } from "./library-event.ts";

export const FINGERPRINT_VERSION = "4.0.0";
const SDK_VERSION = "1.5.3";

/** Events that the server takes without a signature. */
const signatureExemptEvents = new Set([
  "user_register",
  "user_login",
  "realtime_online",
  "order_created",
  "order_paid",
  "coin_consume",
  "video_status_change",
  "post_like",
  "post_comment",
  "post_collect",
  "post_unlock",
  "drama_like",
  "drama_comment",
  "drama_collect",
  "drama_purchase",
]);

/** Fields of the payload that only the library itself may set. */
const reservedPayloadKeys = new Set([
  "sdk_type",
  "client_type",
  "id_type",
  "event_sig",
  "event_sig_version",
  "security_key_version",
  "sign_algorithm",
  "sign_ts",
]);

/** Who reports: what every event says of its sender, and what signs it. */
export class EnvelopeIdentity {
  appId = "";
  uid = "";
  userType: "vip" | "normal" = "normal";
  deviceId = "";
  /** "" until it is known. */
  deviceFingerprint = "";
  /** "" until the configuration names one: events aren't signed then. */
  signingKey = "";
  signatureVersion = "2.0.0";
  /** Asked for every event that is made. */
  sessionId: () => string = () => "";
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** In whole seconds. */
  now(): number {
    return Math.floor(this.#clock.now() / 1000);
  }

  buildBaseEnvelope(event: string): EventJson {
    return {
      event,
      channel: "",
      app_id: this.appId,
      uid: this.uid,
      sid: this.sessionId() || `fallback_${this.#clock.now()}`,
      client_ts: this.now(),
      device: "Android",
      device_id: this.deviceId,
      // The machine only tells its name, which is often its owner's.
      device_brand: "",
      device_model: "",
      user_agent: "",
      system_name: "Android",
      system_version: "",
      device_fingerprint: this.deviceFingerprint,
      fp_version: FINGERPRINT_VERSION,
      sdk_version: SDK_VERSION,
      app_version: APP_VERSION,
    };
  }

  /** Readies an event for its checks: without what it may not say, and signed when there is a key. */
  prepareEnvelope(event: EventJson): EventJson {
    const { device_env: environment, ...prepared } = event as Record<string, unknown>;
    const payload = membersOf(prepared.payload ?? {});
    if (payload) {
      const fields = { ...payload, ...membersOf(environment) };
      prepared.payload = Object.fromEntries(Object.entries(fields).filter(([key]) => !reservedPayloadKeys.has(key)));
    }
    if (this.signingKey === "" || signatureExemptEvents.has(String(event.event ?? ""))) return prepared;
    return {
      ...prepared,
      event_sig_version: this.signatureVersion,
      event_sig: this.#computeEventSignature(prepared),
    };
  }

  #computeEventSignature(event: EventJson): string {
    const keys = ["event", "event_id", "app_id", "client_ts", "device_fingerprint"];
    return hmacSha256(this.signingKey, keys.map((key) => String(event[key] ?? "")).join("|")).toHex();
  }
}
