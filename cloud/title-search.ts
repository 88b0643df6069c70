import type { CatalogueTitle } from "./feed-catalogue.ts";
import { phraseOf, type Question, readQuestion, wordsOf } from "./question.ts";
import { forChildren } from "./wishes.ts";

/** Of what somebody asks for, a title must have more than this share, or it is there by chance. */
const LEAST_SHARE = 0.5;
/** What fits so much worse than the best isn't meant. */
const LEAST_OF_BEST = 0.5;
/** What fits nearly as well as the best is as good. */
const AS_GOOD = 0.8;
/** How much it counts that colours lie in the same places. Pictures may be cut or turned. */
const SAME_PLACE = 0.2;
/** Colours that are further apart than this have nothing in common. */
const STRANGE = 60;
const MAX_FOUND = 20;
const MAX_ALIKE = 8;

type Colour = readonly number[];

interface KnownTitle {
  readonly title: CatalogueTitle;
  readonly names: readonly string[];
  readonly words: ReadonlySet<string>;
}

interface Ranked {
  readonly title: CatalogueTitle;
  readonly share: number;
}

/** Finds titles by what somebody says of them, and by pictures that look like theirs. */
export class TitleSearch {
  readonly #titles: readonly KnownTitle[];
  readonly #colours: ReadonlyMap<string, readonly (readonly Colour[])[]>;

  /** `colours` has those of each scene's pictures, as `parseColours` reads them. */
  constructor(titles: readonly CatalogueTitle[], colours: Readonly<Record<string, readonly string[]>>) {
    this.#titles = titles.map((title) => {
      const { scene, summary, genres, tags = [], region = [], star = [] } = title;
      const texts = [scene, ...title.title, ...summary, ...genres.flat(), ...tags.flat(), ...region, ...star];
      return { title, names: title.title.map(phraseOf), words: new Set(texts.flatMap(wordsOf)) };
    });
    const read = ([scene, pictures]: [string, readonly string[]]) => [scene, pictures.map(parseColours)] as const;
    this.#colours = new Map(
      Object.entries(colours)
        .map(read)
        .map(([scene, grids]) => [scene, grids.filter((grid) => grid !== null)]),
    );
  }

  /**
   * The best first. Those for adults come last, and never to children. With a picture, the words only choose among
   * titles that look like it.
   */
  find(text: string, picture: readonly Colour[] | null): readonly CatalogueTitle[] {
    const question = readQuestion(text);
    const shareOf = this.#measure(question);
    const ranked = this.#titles
      .filter(({ title }) => !(title.adult && question.isForChildren))
      .map((known) => {
        const share = shareOf(known) + (picture ? this.#likeness(picture, known.title) : 0);
        return { title: known.title, share };
      })
      .sort((a, b) => b.share - a.share || (b.title.score ?? 0) - (a.title.score ?? 0));
    const found = (picture ? ranked.slice(0, MAX_ALIKE) : choose(ranked, question)).map(({ title }) => title);
    return [...found.filter(({ adult }) => !adult), ...found.filter(({ adult }) => adult)].slice(0, MAX_FOUND);
  }

  /** How much of what is asked for a title has, from 0 to 1; more than that when it is called by its name. */
  #measure({ wished, words, phrase }: Question): (known: KnownTitle) => number {
    const asked = [
      ...[...wished].map(
        (wish) =>
          ({ title }: KnownTitle) =>
            wish.fits(title),
      ),
      ...words.map((word) => (known: KnownTitle) => known.words.has(word)),
    ].map((fits) => {
      // Rare things say more, and most of all what no title has.
      const count = Math.max(this.#titles.filter(fits).length, 1);
      return { fits, weight: Math.log((this.#titles.length + 1) / count) };
    });
    const total = asked.reduce((sum, { weight }) => sum + weight, 0);
    return (known) => {
      if (known.names.some((name) => ` ${phrase} `.includes(` ${name} `))) return 2;
      if (total === 0) return 1;
      return asked.reduce((sum, { fits, weight }) => sum + (fits(known) ? weight : 0), 0) / total;
    };
  }

  /** From 0 to 1. */
  #likeness(picture: readonly Colour[], { scene }: CatalogueTitle): number {
    const distances = (this.#colours.get(scene) ?? []).map((cover) => {
      const nearest = mean(picture.map((colour) => Math.min(...cover.map((other) => distance(colour, other)))));
      return nearest + SAME_PLACE * mean(picture.map((colour, place) => distance(colour, cover[place]!)));
    });
    return Math.max(0, 1 - Math.min(...distances) / STRANGE);
  }
}

/** A picture's colours, row by row in 8 rows of 8, each with 6 hexadecimal digits; null for any other text. */
export function parseColours(text: string): readonly Colour[] | null {
  if (!/^[0-9a-f]{384}$/.test(text)) return null;
  const bytes = Buffer.from(text, "hex");
  return Array.from({ length: 64 }, (_, i) => [...bytes.subarray(3 * i, 3 * i + 3)]);
}

/** The ranked titles that the question means. */
function choose(ranked: readonly Ranked[], question: Question): readonly Ranked[] {
  const { wished, refused, kinds, years, phrase } = question;
  if (phrase === "") return [];
  const meant = ranked
    .filter(({ title: { year = 0 } }) => !years || (year >= years.first && year <= years.last))
    .filter(({ title }) => !wished.has(forChildren) || forChildren.fits(title))
    .filter(({ title }) => ![...refused].some(({ fits }) => fits(title)))
    .filter(({ title, share }) => share > LEAST_SHARE || [...wished].some(({ fits }) => fits(title)));
  // Titles for adults push out nothing that everybody may see.
  const open = meant.filter(({ title }) => !title.adult);
  const compared = open.length > 0 ? open : meant;
  const best = compared[0]?.share ?? 0;
  // "A film about cats" may also be a series, when no film is about them.
  const kindsOf = ({ title }: Ranked) => [...kinds].filter(({ fits }) => fits(title)).length;
  const mostKinds = Math.max(0, ...compared.filter(({ share }) => share > AS_GOOD * best).map(kindsOf));
  return meant.filter((one) => one.share > LEAST_OF_BEST * best && kindsOf(one) >= mostKinds);
}

function distance(a: Colour, b: Colour): number {
  // The eye tells greens apart best.
  return Math.sqrt(2 * (a[0]! - b[0]!) ** 2 + 4 * (a[1]! - b[1]!) ** 2 + 3 * (a[2]! - b[2]!) ** 2) / 3;
}

function mean(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0) / numbers.length;
}
