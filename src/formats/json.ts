/** Like `JSON.parse`, but `3` becomes `3n` and `3.0` becomes `3`, and no integer loses digits. */
export function parseTypedJson(text: string): unknown {
  // The built-in parser is many times faster, but can't tell "3.0" and "3e0" from "3", and rounds integers that have
  // 16 digits or more.
  if (!/(?<=(?:\d[eE][-+]?\d+|\.0+)\s*)[,\]}]/.test(text)) {
    const value: unknown = JSON.parse(text);
    if (typeof value !== "number" && takeIntegers(value)) return value;
  }
  return JSON.parse(text, (_name, value, context) => (typeof value === "number" ? numberOf(context.source!) : value));
}

/** Makes bigints of the integers in an object or a list; false when one may have lost digits. */
function takeIntegers(value: unknown): boolean {
  if (typeof value !== "object" || value === null) return true;
  const container = value as Record<string, unknown>;
  for (const name of Object.keys(container)) {
    const item = container[name];
    if (typeof item === "number") {
      if (!Number.isInteger(item)) continue;
      if (Math.abs(item) >= 1e15) return false;
      container[name] = BigInt(item);
    } else if (typeof item === "object" && !takeIntegers(item)) return false;
  }
  return true;
}

/** An integer beyond 64 bits counts as a real: neither the channels nor the database could take it. */
function numberOf(source: string): bigint | number {
  if (!/^-?\d+$/.test(source)) return Number(source);
  const value = BigInt(source);
  return BigInt.asIntN(64, value) === value ? value : Number(source);
}

/** The value of a text that was kept or sent; null for none, and for one that is damaged. */
export function readJson(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    return null;
  }
}

export type JsonMembers = Readonly<Record<string, unknown>>;

/** The members of an object that `JSON.parse` has made; null for every other value. */
export function membersOf(value: unknown): JsonMembers | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as JsonMembers) : null;
}

/** What `read` makes of the items of a JSON list, without those that it can't use; empty when the value is no list. */
export function listOf<T>(value: unknown, read: (item: unknown) => T | null): readonly T[] {
  return Array.isArray(value) ? value.map(read).filter((item) => item !== null) : [];
}

/** An object of a JSON text, its members in the order of the text. Of a repeated name the last value counts. */
export class JsonObject extends Map<string, unknown> {}

/**
 * Like `parseTypedJson`, with `JsonObject`s for objects: plain ones move names such as "48" to the front.
 * `onRepeatedName` hears of every name that an object has twice.
 */
export function parseOrderedJson(text: string, onRepeatedName?: (name: string) => void): unknown {
  // Throws when the text is malformed, so that the scan below needs no checks.
  JSON.parse(text);
  const root: unknown[] = [];
  const open: (unknown[] | JsonObject)[] = [root];
  let name: string | null = null;

  function add(value: unknown) {
    const container = open.at(-1)!;
    if (Array.isArray(container)) container.push(value);
    else if (name === null) name = value as string;
    else {
      if (container.has(name)) onRepeatedName?.(name);
      container.set(name, value);
      name = null;
    }
  }

  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    if (character === "{" || character === "[") {
      const container = character === "{" ? new JsonObject() : [];
      add(container);
      open.push(container);
    } else if (character === "}" || character === "]") open.pop();
    else if (!/[\s,:]/.test(character)) {
      const end = character === '"' ? endOfString(text, at) : endOfWord(text, at);
      const source = text.slice(at, end);
      add(/[-\d]/.test(character) ? numberOf(source) : JSON.parse(source));
      at = end - 1;
    }
  }
  return root[0];
}

function endOfString(text: string, start: number): number {
  let at = start + 1;
  while (text[at] !== '"') at += text[at] === "\\" ? 2 : 1;
  return at + 1;
}

function endOfWord(text: string, start: number): number {
  let at = start;
  while (at < text.length && /[-+.\w]/.test(text[at]!)) at++;
  return at;
}

/**
 * Like `JSON.stringify`, but also takes bigints, written as integers, and maps, written as objects in
 * their order.
 */
export function stringifyJson(value: unknown): string {
  if (typeof value === "bigint") return String(value);
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  if ("toJSON" in value && typeof value.toJSON === "function") return stringifyJson(value.toJSON());
  if (Array.isArray(value)) return `[${value.map((item) => stringifyJson(item) ?? "null").join(",")}]`;
  const members: string[] = [];
  for (const [name, item] of value instanceof Map ? value : Object.entries(value)) {
    const text = stringifyJson(item);
    // What JSON can't hold, such as undefined, is left out.
    if (text !== undefined) members.push(`${JSON.stringify(name)}:${text}`);
  }
  return `{${members.join(",")}}`;
}

/** How a JSON value appears in a message: texts without their quotes. */
export function describeJson(value: unknown): string {
  return typeof value === "string" ? value : stringifyJson(value);
}
