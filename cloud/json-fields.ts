/*
 * Wraps one parsed JSON value and hands out its members by name, checked for type. The typed
 * readers all go through `value`, so a missing member and an explicit null are the same to them,
 * and both are refused as `bad_request`.
 */
import { type JsonMembers, membersOf } from "../src/formats/json.ts";
import { CloudError } from "./cloud-error.ts";

/** Reads the fields of what a client sent: each is what it should be, or the request is refused. */
export class JsonFields {
  readonly #fields: JsonMembers;

  constructor(json: unknown) {
    const fields = membersOf(json);
    if (!fields) throw new CloudError("bad_request");
    this.#fields = fields;
  }

  has(name: string): boolean {
    return this.value(name) !== null;
  }

  /** Null when it is missing. */
  value(name: string): unknown {
    // Own members only: a name such as "toString" must not reach the prototype.
    return Object.hasOwn(this.#fields, name) ? (this.#fields[name] ?? null) : null;
  }

  /** `max` counts Unicode code points. */
  text(name: string, max = Number.POSITIVE_INFINITY): string {
    const value = this.value(name);
    // Spreading is costly and needed only when the UTF-16 length is over `max`: two emoji have
    // length 4, yet pass a `max` of 2.
    if (typeof value !== "string" || (value.length > max && [...value].length > max))
      throw new CloudError("bad_request");
    return value;
  }

  /**
   * Only a missing or null member gives null; a number here is still refused.
   */
  optionalText(name: string, max?: number): string | null {
    return this.has(name) ? this.text(name, max) : null;
  }

  integer(name: string): number {
    const value = this.value(name);
    if (!Number.isSafeInteger(value)) throw new CloudError("bad_request");
    return value as number;
  }

  boolean(name: string): boolean {
    const value = this.value(name);
    if (typeof value !== "boolean") throw new CloudError("bad_request");
    return value;
  }

  list(name: string): readonly unknown[] {
    const value = this.value(name);
    if (!Array.isArray(value)) throw new CloudError("bad_request");
    return value;
  }

  object(name: string): JsonFields {
    return new JsonFields(this.value(name));
  }
}
