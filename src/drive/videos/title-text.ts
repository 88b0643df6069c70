/** What stands between the words of a file name. */
const separators = "\t ()+,-.[]_~";
const separatorRuns = /[\t ()+,\-.[\]_~]+/g;

export function isSeparator(character: string | undefined): boolean {
  return character !== undefined && character !== "" && separators.includes(character);
}

const letterOrNumber = /^[\p{L}\p{N}]$/u;
/** By code point: names use few different ones again and again. */
const knownCharacters = new Map<number, boolean>();

/** Whether a title can't do without this character: letters and numbers of all scripts. */
export function isTitleCharacter(codePoint: number): boolean {
  if (codePoint < 128) {
    return (
      (codePoint >= 48 && codePoint <= 57) ||
      (codePoint >= 65 && codePoint <= 90) ||
      (codePoint >= 97 && codePoint <= 122)
    );
  }
  let known = knownCharacters.get(codePoint);
  if (known === undefined) {
    known = letterOrNumber.test(String.fromCodePoint(codePoint));
    knownCharacters.set(codePoint, known);
  }
  return known;
}

/** Full-width characters and brackets, as people type them in Chinese names, become plain ones. */
export function foldWidth(text: string): string {
  return text.replace(/[\uff01-\uff5e\u3000\u3010\u3011]/g, (character) => {
    if (character === "\u3000") return " ";
    if (character === "\u3010") return "[";
    return character === "\u3011" ? "]" : String.fromCharCode(character.charCodeAt(0) - 0xfee0);
  });
}

/** What is left of a title when only its letters and numbers count. */
export function normalizedTitleKey(title: string): string {
  let key = "";
  for (const character of foldWidth(title.slice(0, 1000)).toLowerCase()) {
    if (isTitleCharacter(character.codePointAt(0)!)) key += character;
  }
  return key;
}

/** A title as people read it: single spaces, and nothing but letters and numbers at its ends. */
export function cleanTitle(text: string): string {
  const words = text.replace(separatorRuns, " ");
  let start = 0;
  let end = words.length;
  while (start < end) {
    const codePoint = words.codePointAt(start)!;
    if (isTitleCharacter(codePoint)) break;
    start += codePoint > 0xffff ? 2 : 1;
  }
  while (start < end) {
    const isPair = end - start > 1 && words.codePointAt(end - 2)! > 0xffff;
    const from = isPair ? end - 2 : end - 1;
    if (isTitleCharacter(words.codePointAt(from)!)) break;
    end = from;
  }
  return words.slice(start, end);
}

/**
 * Which letters a text has, whatever their case, as bits: a search for a pattern that needs one of them can be left out
 * when there is none. The other bits stand for "[", "." and all characters beyond ASCII.
 */
export function charactersOf(text: string): number {
  let found = 0;
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    const letter = (code | 32) - 97;
    if (code >= 128) found |= 1 << 26;
    else if (letter >= 0 && letter < 26) found |= 1 << letter;
    if (code === 46) found |= 1 << 27;
    else if (code === 91) found |= 1 << 28;
  }
  return found;
}

/** Puts spaces in the place of all matches: what follows stays where it is. */
export function blank(text: string, pattern: RegExp): string {
  return text.replace(pattern, (match) => " ".repeat(match.length));
}

const chineseDigits = new Map([..."零一二三四五六七八九"].map((digit, value) => [digit, value]));
chineseDigits.set("〇", 0).set("两", 2);

/** "12", "十二", "一百零五", "二〇一" */
export function parseEpisodeNumeral(text: string): number | null {
  if (/^[0-9]/.test(text)) return /^[0-9]{1,4}$/.test(text) ? Number(text) : null;
  let sum = 0;
  let pending = 0;
  let digits = "";
  let hasUnit = false;
  for (const character of text) {
    const digit = chineseDigits.get(character);
    if (digit !== undefined) {
      pending = digit;
      digits += digit;
    } else if (character === "十" || character === "百") {
      sum += (pending || 1) * (character === "十" ? 10 : 100);
      pending = 0;
      hasUnit = true;
    } else return null;
  }
  if (hasUnit) return sum + pending;
  return digits === "" ? null : Number(digits);
}
