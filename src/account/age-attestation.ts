import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";

/** Somebody's word that their date of birth is true and that they are 18 or older. */
export interface AgeAttestation {
  /** Milliseconds since 1970. */
  readonly at: number;
  /** Which text they have agreed to. */
  readonly termsVersion: string;
  readonly birthday: string;
}

/** What the server knows of a member's age. */
export interface AgeAttestationReply {
  readonly birthday: string | null;
  readonly attestation: AgeAttestation | null;
}

/** A date of birth as "1990-07-04"; null for any other text, and for days that don't exist or are too long ago. */
export function parseBirthday(text: unknown): string | null {
  if (typeof text !== "string" || !/^\d{4}-\d\d-\d\d$/.test(text) || text < "1901") return null;
  const time = Date.parse(`${text}T00:00:00Z`);
  // February 30 is read as March 2: such days don't come out as they went in.
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text) ? text : null;
}

/** Who was born on February 29 gets a year older on March 1 in other years. */
export function ageInYears(birthday: string, now: number): number {
  const today = formatIsoDate(now, "date");
  const years = Number(today.slice(0, 4)) - Number(birthday.slice(0, 4));
  return today.slice(5) < birthday.slice(5) ? years - 1 : years;
}

export function attestationJson({ at, termsVersion, birthday }: AgeAttestation): JsonMembers {
  return { at: formatIsoDate(at, "utc"), v: termsVersion, b: birthday };
}

export function attestationFromJson(json: unknown): AgeAttestation | null {
  const { at, v: termsVersion, b } = membersOf(json) ?? {};
  const time = typeof at === "string" ? parseIsoDate(at) : null;
  const birthday = parseBirthday(b);
  if (time === null || typeof termsVersion !== "string" || birthday === null) return null;
  return { at: time, termsVersion, birthday };
}

export function parseAgeAttestationReply(reply: JsonMembers): AgeAttestationReply {
  const birthday = parseBirthday(reply.birthday);
  const { at, terms_version: termsVersion, birthday: attested } = membersOf(reply.age_attest) ?? {};
  const time = typeof at === "string" ? parseIsoDate(at) : null;
  if (time === null || typeof termsVersion !== "string") return { birthday, attestation: null };
  const attestation = { at: time, termsVersion, birthday: parseBirthday(attested) ?? birthday ?? "1900-01-01" };
  return { birthday, attestation };
}
