import { parseIsoDate } from "../formats/dates.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";

/**
 * Reads one JSON object of the drive's server.
 *
 * Each field is what it should be, or the whole reply counts for nothing: half a list that looks whole would make people
 * believe that their files are gone.
 */
export class DriveReply {
  readonly #members: JsonMembers;

  constructor(json: unknown) {
    const members = membersOf(json);
    if (!members) throw new TypeError("drive: no JSON object");
    this.#members = members;
  }

  text(name: string): string {
    return this.optionalText(name) ?? this.#fail(name);
  }

  /** Null when it is missing or null. */
  optionalText(name: string): string | null {
    const value = this.#members[name] ?? null;
    return value === null || typeof value === "string" ? value : this.#fail(name);
  }

  /** A whole number: what stands behind the point is cut off. */
  integer(name: string): number {
    return this.optionalInteger(name) ?? this.#fail(name);
  }

  optionalInteger(name: string): number | null {
    const value = this.#members[name] ?? null;
    if (value === null) return null;
    const isNumber = typeof value === "bigint" || (typeof value === "number" && Number.isFinite(value));
    return isNumber ? Math.trunc(Number(value)) : this.#fail(name);
  }

  /** Milliseconds since 1970. */
  time(name: string): number {
    return this.optionalTime(name) ?? this.#fail(name);
  }

  optionalTime(name: string): number | null {
    const text = this.optionalText(name);
    return text === null ? null : (parseIsoDate(text) ?? this.#fail(name));
  }

  /** Whether the field is exactly that; a missing one isn't. */
  is(name: string, value: string | boolean): boolean {
    return this.#members[name] === value;
  }

  object(name: string): DriveReply {
    return new DriveReply(this.#members[name]);
  }

  list<T>(name: string, read: (entry: DriveReply) => T): T[] {
    const value = this.#members[name];
    return Array.isArray(value) ? value.map((entry) => read(new DriveReply(entry))) : this.#fail(name);
  }

  /** An object whose members are all texts. */
  texts(name: string): Readonly<Record<string, string>> {
    const fields = this.object(name);
    return Object.fromEntries(Object.keys(fields.#members).map((key) => [key, fields.text(key)]));
  }

  has(name: string): boolean {
    return (this.#members[name] ?? null) !== null;
  }

  #fail(name: string): never {
    throw new TypeError(`drive: "${name}" isn't what it should be`);
  }
}
