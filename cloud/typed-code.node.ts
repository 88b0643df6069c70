import { randomInt } from "node:crypto";

/** Without 0, 1, I, L and O, which are easily taken for each other. */
const LETTERS = "23456789ABCDEFGHJKMNPQRSTUVWXYZ";

/** A code that people tell each other and type. */
export function newTypedCode(): string {
  return Array.from({ length: 8 }, () => LETTERS[randomInt(LETTERS.length)]).join("");
}
