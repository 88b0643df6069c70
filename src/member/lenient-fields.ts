import { parseIsoDate } from "../formats/dates.ts";
import { listOf, membersOf } from "../formats/json.ts";

// How the fields of a member's replies are read: a missing or wrong one becomes nothing, and the others still show.

/** A whole number; 0 for anything but a number. */
export function integerOf(value: unknown): number {
  return isNumber(value) ? Math.trunc(Number(value)) : 0;
}

/** Whole numbers of replies are bigints. */
export function isNumber(value: unknown): value is number | bigint {
  return typeof value === "number" || typeof value === "bigint";
}

export function textOf(value: unknown, fallback = ""): string {
  if (typeof value === "string") return value;
  return isNumber(value) ? String(value) : fallback;
}

/** Null for an empty text too. */
export function optionalTextOf(value: unknown): string | null {
  return textOf(value) || null;
}

/** In milliseconds since 1970. */
export function timeOf(value: unknown): number | null {
  return typeof value === "string" ? parseIsoDate(value) : null;
}

export function objectsOf(value: unknown): readonly Readonly<Record<string, unknown>>[] {
  return listOf(value, membersOf);
}
