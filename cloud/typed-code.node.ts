import { randomInt } from "node:crypto";

/** None looks like another. */
const LETTERS = "23456789ABCDEFGHJKMNPQRSTUVWXYZ";

/** A code that people tell each other and type. */
export function newTypedCode(): string {
  return Array.from({ length: 8 }, () => LETTERS[randomInt(LETTERS.length)]).join("");
}
