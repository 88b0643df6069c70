import type { JsonMembers } from "../formats/json.ts";
import { integerOf, isNumber, objectsOf, textOf, timeOf } from "./lenient-fields.ts";

export interface EntitlementEntry {
  readonly key: string;
  /** Any JSON value. */
  readonly value: unknown;
  /** Null when it doesn't end. */
  readonly expiresAt: number | null;
}

/** The four figures that the activity centre shows; null for what a member hasn't got. */
export interface ActivityRights {
  readonly ai: number | "unlimited" | null;
  readonly diskGb: number | "unlimited" | null;
  readonly accelDays: number | "unlimited" | null;
  readonly vipDays: number | "unlimited" | null;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** What a member may do beyond what everybody may. */
export class Entitlements {
  readonly tier: string;
  /** Null when it doesn't end. */
  readonly tierExpiresAt: number | null;
  readonly #entries: readonly EntitlementEntry[];

  constructor(json: JsonMembers) {
    this.tier = textOf(json.tier, "free");
    this.tierExpiresAt = timeOf(json.tier_expires_at);
    this.#entries = objectsOf(json.effective).map((entry) => ({
      key: textOf(entry.entitlement_key),
      value: entry.value,
      expiresAt: timeOf(entry.expires_at),
    }));
  }

  /** If there are two entries for a key, the first one counts. */
  entry(key: string): EntitlementEntry | null {
    return this.#entries.find((entry) => entry.key === key) ?? null;
  }

  /** "no_ads" and the like: a number counts as true unless it is 0. */
  flag(key: string): boolean {
    const value = this.entry(key)?.value;
    return (typeof value === "boolean" || isNumber(value)) && Boolean(value);
  }

  number(key: string): number {
    return integerOf(this.entry(key)?.value);
  }

  rightsSummary(now: number): ActivityRights {
    const quota = this.number("ai.daily_quota");
    const accel = this.flag("accel.enabled") ? this.entry("accel.enabled") : null;
    return {
      ai: quota === -1 ? "unlimited" : quota < 1 ? null : quota,
      diskGb: gigabytesOf(this.number("drive.storage_bytes")),
      accelDays: accel && daysLeft(accel.expiresAt, now),
      vipDays: this.tier === "free" ? null : daysLeft(this.tierExpiresAt, now),
    };
  }
}

/** With one digit behind the point, and at least 0.1 for whoever has any space. */
function gigabytesOf(bytes: number): number | "unlimited" | null {
  if (bytes === -1) return "unlimited";
  return bytes <= 0 ? null : Math.max(Math.trunc((bytes * 10) / 2 ** 30), 1) / 10;
}

function daysLeft(end: number | null, now: number): number | "unlimited" | null {
  if (end === null) return "unlimited";
  return end > now ? Math.ceil((end - now) / DAY_MS) : null;
}
