import { unexpectedReply } from "../backend/api-exception.ts";
import { nonEmptyString } from "../backend/reply.ts";
import { accountNumericId } from "../backend/session-tokens.ts";
import type { JsonMembers } from "../formats/json.ts";

/** Who is signed in, as the screens show it. All texts are "" until the profile is there. */
export interface AccountUser {
  readonly id: bigint;
  /** What the person wants to be called; "" also where they have never said it. See `nameOf`. */
  readonly displayName: string;
  readonly avatarUrl: string;
  /** What the person signs in with: an email address, a phone number or a username. */
  readonly signInLabel: string;
}

export function placeholderUser(id: bigint): AccountUser {
  return { id, displayName: "", avatarUrl: "", signInLabel: "" };
}

/** What a screen calls a user: their own name or, without one, what they sign in with. */
export function nameOf({ displayName, signInLabel }: AccountUser): string {
  return displayName || signInLabel;
}

export function isSameUser(one: AccountUser | null, other: AccountUser | null): boolean {
  if (one === null || other === null) return one === other;
  return (Object.keys(one) as (keyof AccountUser)[]).every((key) => one[key] === other[key]);
}

/** Reads the server's description of a user. */
export function parseAccountUser(user: JsonMembers): AccountUser {
  if (typeof user.id !== "string") throw unexpectedReply("unexpected user");
  const signInLabel = nonEmptyString(user.email) ?? nonEmptyString(user.phone) ?? nonEmptyString(user.username) ?? "";
  const displayName = nonEmptyString(user.display_name) ?? "";
  return { id: accountNumericId(user.id), displayName, avatarUrl: "", signInLabel };
}
