type Match = readonly [start: number, end: number];

/** Words end with their line, but not in scripts that are written without spaces. */
const WITHOUT_SPACES = /[\u3000-\u9fff\uf900-\ufaff\uff00-\uffef]/;
/** More than that of what stands around a match hardly ever tells it from an equal one. */
const LONGEST_CONTEXT = 4096;
/** Nobody steps through more, and a small file can hold so many that the host's memory wouldn't do. */
const MOST_MATCHES = 100_000;

/** The text of a PDF document, in which the reader finds one place after the other. */
export class PdfText {
  readonly #text: string;
  /** The same without capitals and accents, each letter in its old place. */
  readonly #plain: string;

  constructor(text: string) {
    // The reader, too, takes the end of a line for a space.
    this.#text = text.replace(/\s/g, " ");
    this.#plain = plain(this.#text);
  }

  find(query: string): Match[] {
    const letters = [...plain(query).replace(/\s+/g, " ")].map((letter, index, all) => {
      // Counted from its first space only, or a document of nothing else would take for ever.
      if (letter === " ") return "(?<!\\s)\\s+";
      const isSplit = WITHOUT_SPACES.test(letter) && index < all.length - 1;
      return letter.replace(/[.*+?^${}()|[\]\\/]/, "\\$&") + (isSplit ? "\\s?" : "");
    });
    const found = this.#plain.matchAll(new RegExp(letters.join(""), "gu")).take(MOST_MATCHES);
    return Array.from(found, ({ index, 0: { length } }) => [index, index + length]);
  }

  /**
   * Says which place is meant, in the form of text fragments in addresses. The reader takes the first that fits, and
   * looks at what stands around it only within a page. Where pages end isn't known: so one fragment tells what stands
   * before the match, another what follows, both as short as can be, and the reader leaves out what it doesn't find.
   */
  fragmentsOf([start, end]: Match): string[] {
    const text = this.#text;
    const isFirst = (from: number, to: number) => this.#plain.indexOf(this.#plain.slice(from, to)) === from;
    const words = encode(text.slice(start, end));
    if (isFirst(start, end)) return [words];
    const fragments: string[] = [];
    const before = shortest((length) => isFirst(Math.max(start - length, 0), end));
    if (before !== null) {
      let from = Math.max(start - before, 0);
      // Spaces at its ends don't count.
      while (text[from] === " " && from > 0) from--;
      fragments.push(`${encode(text.slice(from, start))}-,${words}`);
    }
    const after = shortest((length) => isFirst(start, end + length));
    if (after !== null) {
      let to = end + after;
      while (text[to - 1] === " ") to++;
      fragments.push(`${words},-${encode(text.slice(end, to))}`);
    }
    return fragments;
  }
}

/** The least length that is enough; null when none is. */
function shortest(isEnough: (length: number) => boolean): number | null {
  if (!isEnough(LONGEST_CONTEXT)) return null;
  let low = 1;
  let high = LONGEST_CONTEXT;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (isEnough(middle)) high = middle;
    else low = middle + 1;
  }
  return high;
}

function plain(text: string): string {
  const letters = text.replace(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize("NFD")[0]!);
  return letters.toLowerCase();
}

function encode(text: string): string {
  return encodeURIComponent(text.trim().toWellFormed()).replaceAll("-", "%2D");
}
