import { unexpectedReply } from "./api-exception.ts";

export type JsonMembers = Readonly<Record<string, unknown>>;

/** The members of a JSON object; null for every other value. */
export function membersOf(value: unknown): JsonMembers | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as JsonMembers) : null;
}

/** A reply that must be an object. */
export function expectObject(reply: unknown): JsonMembers {
  const members = membersOf(reply);
  if (members === null) throw unexpectedReply();
  return members;
}

export function nonEmptyString(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

/** The items that `parse` can read; none when the value is no list. */
export function listOf<T>(value: unknown, parse: (item: unknown) => T | null): readonly T[] {
  return Array.isArray(value) ? value.map(parse).filter((item) => item !== null) : [];
}
