import { type JsonMembers, membersOf } from "../formats/json.ts";
import { unexpectedReply } from "./api-exception.ts";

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
