import type { PageField, TextInput } from "./view-messages.ts";

export interface FieldText {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

const EMPTY: FieldText = { text: "", start: 0, end: 0 };

/**
 * Finds out what an input method has done to a field of the app that holds the same text as a field of a page.
 *
 * A phone's keyboard changes text in many ways (it corrects a word behind the caret, composes over one that was
 * already there), and all that the app sees is the result. Whatever differs from the last known text is the change.
 */
export class TextMirror {
  #known = EMPTY;
  #isComposing = false;

  get isComposing(): boolean {
    return this.#isComposing;
  }

  /** The page's field as it is now. */
  follow(field: PageField | null): FieldText {
    this.#known = field ? { text: field.text, start: field.start, end: field.end } : EMPTY;
    this.#isComposing = false;
    return this.#known;
  }

  /** The input method has finished a change; the caret stands behind what it wrote. Null when nothing differs. */
  changed(text: string, caret: number): TextInput | null {
    const known = this.#known;
    const rest = text.slice(caret);
    const end = known.text.length - (known.text.endsWith(rest) ? rest.length : sameEnd(known.text, text));
    let begin = 0;
    while (begin < Math.min(end, caret) && known.text[begin] === text[begin]) begin++;
    // Half of a character beyond the first 65,536 can't be replaced.
    if (begin > 0 && /[\ud800-\udbff]/.test(text[begin - 1]!)) begin--;
    const written = text.slice(begin, Math.max(caret, begin));
    this.#known = { text, start: caret, end: caret };
    if (written === "" && begin === end) return null;
    return { type: "text", before: known.start - begin, after: end - known.end, text: written, composing: null };
  }

  /** Text is being composed and may still change; `composed` is all of it. */
  composing(text: string, caret: number, composed: string): TextInput {
    const known = this.#known;
    const begin = placeOf(composed, text, caret);
    const input = { type: "text", text: composed, composing: caret - begin, before: 0, after: 0 } as const;
    const isFirst = !this.#isComposing;
    this.#isComposing = true;
    this.#known = { text, start: caret, end: caret };
    if (!isFirst) return input;
    // A composition may begin by taking up text that was already there.
    const end = known.text.length - (text.length - begin - composed.length);
    return { ...input, before: Math.max(known.start - begin, 0), after: Math.max(end - known.end, 0) };
  }

  /** The composed text stays as it is; an empty one was given up. */
  composed(text: string): TextInput {
    this.#isComposing = false;
    return { type: "text", before: 0, after: 0, text, composing: text === "" ? 0 : null };
  }
}

/** Where `composed` begins in `text`: it ends at the caret, or the caret was moved into it. */
function placeOf(composed: string, text: string, caret: number): number {
  if (text.slice(0, caret).endsWith(composed)) return caret - composed.length;
  const found = text.lastIndexOf(composed, caret);
  return found < 0 ? caret : found;
}

function sameEnd(one: string, other: string): number {
  let length = 0;
  while (length < Math.min(one.length, other.length) && one.at(-1 - length) === other.at(-1 - length)) length++;
  return length;
}
