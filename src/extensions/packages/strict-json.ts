import { parseOrderedJson } from "../../formats/json.ts";
import { decodeUtf8 } from "../../formats/utf8.ts";

/** JSON in plain UTF-8, with `JsonObject`s for objects; fails for anything else, a byte-order mark included. */
export function decodeJsonBytes(bytes: Uint8Array, onRepeatedName?: (name: string) => void): unknown {
  const text = decodeUtf8(bytes);
  if (text === null) throw new SyntaxError("not UTF-8");
  return parseOrderedJson(text, onRepeatedName);
}

/** Also fails when an object has a name twice: readers differ in which of the two counts. */
export function decodeStrictJson(bytes: Uint8Array): unknown {
  return decodeJsonBytes(bytes, () => {
    throw new SyntaxError("duplicate key");
  });
}
