import { type EngineType, EngineTypeError, type ValueOf } from "./engine-values.ts";

/** Name and type of each field, in the order in which they are sent. */
export type EngineFields = Readonly<Record<string, EngineType<unknown>>>;

export type FieldValues<F> = { readonly [K in keyof F]: ValueOf<F[K]> };

/** What a record is made of: fields that may be null can be left out. */
export type FieldArguments<F> = {
  readonly [K in keyof F as null extends ValueOf<F[K]> ? never : K]: ValueOf<F[K]>;
} & { readonly [K in keyof F as null extends ValueOf<F[K]> ? K : never]?: ValueOf<F[K]> };

/** An immutable value that crosses the engine's channels. */
export interface EngineRecord {
  /** All fields in their declared order, nulls included, as the codec writes them. */
  toList(): unknown[];
  /** Whether `other` is of the same kind and all its fields are deeply equal. */
  equals(other: unknown): boolean;
  /** The same for records that are equal. */
  hashCode(): number;
  toString(): string;
}

export interface EngineRecordClass<F extends EngineFields = EngineFields> {
  new (fields: FieldArguments<F>): EngineRecord & FieldValues<F>;
  /** The reverse of `toList`; fails when a required field is missing or a field has another type. */
  fromList<T>(this: new (fields: FieldArguments<F>) => T, list: unknown): T;
}

/** Makes the class of a record: `class Point extends engineRecord("Point", { x: real, y: real }) {}`. */
export function engineRecord<const F extends EngineFields>(name: string, fields: F): EngineRecordClass<F> {
  const entries = Object.entries(fields);

  class Record implements EngineRecord {
    constructor(values: { readonly [key: string]: unknown }) {
      Object.assign(this, Object.fromEntries(entries.map(([key]) => [key, values[key] ?? null])));
    }

    static fromList(list: unknown): Record {
      if (!Array.isArray(list)) throw new EngineTypeError(`the fields of a ${name} expected`);
      const values: { [key: string]: unknown } = {};
      entries.forEach(([key, type], index) => {
        values[key] = type.read(list[index]);
      });
      return new this(values);
    }

    toList(): unknown[] {
      return entries.map(([key, type]) => type.write(this.#field(key)));
    }

    equals(other: unknown): boolean {
      if (!(other instanceof Record)) return false;
      return entries.every(([key]) => deepEquals(this.#field(key), other.#field(key)));
    }

    hashCode(): number {
      return deepHash([name, ...entries.map(([key]) => this.#field(key))]);
    }

    toString(): string {
      const print = ([key, type]: [string, EngineType<unknown>]) => {
        const value = this.#field(key);
        return `${key}: ${type.print?.(value) ?? String(value)}`;
      };
      return `${name}(${entries.map(print).join(", ")})`;
    }

    #field(key: string): unknown {
      return Reflect.get(this, key);
    }
  }
  return Record as unknown as EngineRecordClass<F>;
}

/** The wire type of a whole record: as an argument or a result. */
export function recordType<T extends EngineRecord>(recordClass: abstract new (...args: never[]) => T): EngineType<T> {
  return {
    read(wire) {
      if (!(wire instanceof recordClass)) throw new EngineTypeError(`a ${recordClass.name} expected`);
      return wire;
    },
    write: (value) => value,
  };
}

export function isEngineRecord(value: unknown): value is EngineRecord {
  return typeof value === "object" && value !== null && "toList" in value && "hashCode" in value;
}

function deepEquals(a: unknown, b: unknown): boolean {
  // Zero equals minus zero, and NaN equals itself.
  if (a === b || Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => deepEquals(item, b[index]));
  }
  if (a instanceof Map && b instanceof Map) {
    return a.size === b.size && [...a].every(([key, value]) => b.has(key) && deepEquals(value, b.get(key)));
  }
  return isEngineRecord(a) && a.equals(b);
}

function deepHash(value: unknown): number {
  if (Array.isArray(value)) return value.reduce<number>((hash, item) => (hash * 31 + deepHash(item)) | 0, 17);
  if (value instanceof Map) {
    // A sum, so that the order of the entries doesn't count.
    return [...value].reduce((sum, [key, entry]) => (sum + ((deepHash(key) * 31) ^ deepHash(entry))) | 0, 0);
  }
  if (isEngineRecord(value)) return value.hashCode();
  // Minus zero is written like zero.
  const written = String(value);
  let hash = 0;
  for (let i = 0; i < written.length; i++) hash = (hash * 31 + written.charCodeAt(i)) | 0;
  return hash;
}
