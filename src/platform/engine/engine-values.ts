/**
 * How one kind of value travels between the app and the page engine.
 *
 * `write` turns it into what the codec sends, `read` turns that back and refuses anything else: an integer is
 * no real, a text no enumeration member.
 */
export interface EngineType<T> {
  /** Whether null may stand in its place. */
  readonly nullable?: boolean;
  read(wire: unknown): T;
  write(value: T): unknown;
  /** The value inside the text form of a record, where `String` wouldn't do. */
  print?(value: T): string;
}

/** The type of the values that an `EngineType` describes. */
export type ValueOf<E> = E extends EngineType<infer T> ? T : never;

export class EngineTypeError extends TypeError {
  override readonly name = "EngineTypeError";
}

function expected(what: string, wire: unknown): EngineTypeError {
  const found = wire === null || wire === undefined ? "nothing" : `a value of type ${typeof wire}`;
  return new EngineTypeError(`${what} expected, ${found} received`);
}

function plain<T>(what: string, isOfType: (wire: unknown) => wire is T): EngineType<T> {
  return {
    read(wire) {
      if (!isOfType(wire)) throw expected(what, wire);
      return wire;
    },
    write: (value) => value,
  };
}

export const text = plain("a text", (wire) => typeof wire === "string");
export const bool = plain("a bool", (wire) => typeof wire === "boolean");
export const real = plain("a real", (wire) => typeof wire === "number");
export const bytes = plain("bytes", (wire) => wire instanceof Uint8Array);

/** One of a few fixed texts. */
export function oneOf<Name extends string>(...names: readonly Name[]): EngineType<Name> {
  return plain(names.join(" or "), (wire): wire is Name => names.includes(wire as Name));
}

/** A 64-bit id: it stays a `bigint`, since a `number` would make neighbours equal. */
export const id = plain("an integer", (wire) => typeof wire === "bigint");

/** An integer that is counted or compared: a `number` in the app. */
export const integer: EngineType<number> = {
  read: (wire) => Number(id.read(wire)),
  write: (value) => BigInt(value),
};

/** Only the map itself is checked: thousands of header lists a second pass here, and few are looked at. */
export const textMap: EngineType<ReadonlyMap<string, string>> = {
  ...plain("a map", (wire): wire is ReadonlyMap<string, string> => wire instanceof Map),
  print: (value) => `{${[...value].map(([key, entry]) => `${key}: ${entry}`).join(", ")}}`,
};

export const textList: EngineType<readonly string[]> = {
  read(wire) {
    if (!Array.isArray(wire)) throw expected("a list", wire);
    return wire.map(text.read);
  },
  write: (value) => value,
};

/** The result of a call that has none. */
export const none: EngineType<void> = { nullable: true, read: () => {}, write: () => null };

export function optional<T>(type: EngineType<T>): EngineType<T | null> {
  return {
    nullable: true,
    read: (wire) => (wire === null || wire === undefined ? null : type.read(wire)),
    write: (value) => (value === null ? null : type.write(value)),
    print: (value) => (value === null ? "null" : (type.print?.(value) ?? String(value))),
  };
}

/** A member of an enumeration on its way: the codec writes its index under the enumeration's own type byte. */
export class EngineEnumerationMember {
  readonly enumeration: EngineEnumeration<string>;
  readonly index: number;

  constructor(enumeration: EngineEnumeration<string>, index: number) {
    this.enumeration = enumeration;
    this.index = index;
  }
}

/** Names in the order of their index. In the app a member is its name. */
export class EngineEnumeration<Name extends string> implements EngineType<Name> {
  readonly name: string;
  readonly members: readonly Name[];

  constructor(name: string, members: readonly Name[]) {
    this.name = name;
    this.members = members;
  }

  read(wire: unknown): Name {
    const member = wire instanceof EngineEnumerationMember && wire.enumeration === this && this.members[wire.index];
    if (!member) throw expected(`a ${this.name}`, wire);
    return member;
  }

  write(value: Name): EngineEnumerationMember {
    return new EngineEnumerationMember(this, this.members.indexOf(value));
  }

  print(value: Name): string {
    return `${this.name}.${value}`;
  }
}
