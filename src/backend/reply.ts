/*
 * Checks the shape of parsed replies: `expectObject` throws an `ApiException` on a mismatch, while
 * `nonEmptyString` returns null and leaves the decision to its caller.
 */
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
