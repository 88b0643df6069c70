import { simplified } from "./simplified-chinese.ts";
import { fillers, forChildren, kinds, refusals, type Wish, wishes } from "./wishes.ts";

/** What somebody asks for. */
export interface Question {
  readonly wished: ReadonlySet<Wish>;
  readonly refused: ReadonlySet<Wish>;
  readonly kinds: ReadonlySet<Wish>;
  /** What only the texts of titles can answer, as `wordsOf` has it. */
  readonly words: readonly string[];
  readonly years: { readonly first: number; readonly last: number } | null;
  readonly isForChildren: boolean;
  /** All that was said, as `phraseOf` has it. */
  readonly phrase: string;
}

type Meaning = Wish | "filler" | "refusal";

const meanings = new Map<string, Meaning>();
const learn = (phrases: string, meaning: Meaning) => {
  for (const phrase of phrases.split(", ")) meanings.set(phraseOf(phrase), meaning);
};
learn(fillers, "filler");
learn(refusals, "refusal");
for (const wish of [...kinds, ...wishes]) learn(wish.said, wish);
const LONGEST_PHRASE = Math.max(...[...meanings.keys()].map((phrase) => phrase.split(" ").length));

/**
 * Whoever says one of these may have children beside them, even when the question is about something else. Parts of
 * words count as well: it is better to keep a title for adults back once too often.
 */
const young = new RegExp(
  [
    "kid|child|famil|toddler|infant|bab(y|ies)|teen|school|kinder|young|grand|minors?\\b|under\\W?(age|\\d)",
    "\\b(boy|girl|son|daughter|nephew|niece)s?\\b",
    "孩|童|娃|幼|宝|少年|少女|学生|弟弟|妹妹|儿子|女儿|孙|侄|外甥|小家伙|亲子|全家|一家|家人|家庭|未成年",
  ].join("|"),
);

/** Other ways to speak of children and families. */
const child = new RegExp(
  [
    // Ages, as nobody says them of people who are 18.
    "(?<!\\d)(\\d|1[0-7])[ -]*((years?|yrs?)[ -]*olds?|yo\\b|岁)",
    "\\b(?!\\w*ty\\b)[a-z]+[ -]years?[ -]*olds?",
    "(?<![一二两三四五六七八九十])(十?[一二两三四五六七]|[八九十])岁",
    // What quick fingers write.
    "\\bf[am][amily]{2,5}y\\b",
  ].join("|"),
  "g",
);

/** Finds "children" with wrong letters: one at most may be missing, or it is another word, as "chilled". */
const children = (word: string) =>
  [..."children"].filter((letter) => !word.includes(letter)).length > 1 ? word : " child ";

export function readQuestion(text: string): Question {
  const plain = plainOf(text)
    .replace(child, " child ")
    .replace(/\bc[hildren]{5,8}\b/g, children);
  const { rest, years } = takeYears(plain);
  const [wished, refused, wishedKinds] = [new Set<Wish>(), new Set<Wish>(), new Set<Wish>()];
  const words: string[] = [];
  let isRefused = false;
  for (const part of partsOf(tokensOf(rest))) {
    if (part === "filler") continue;
    if (part === "refusal") {
      isRefused = true;
      continue;
    }
    if ("said" in part) (isRefused ? refused : kinds.includes(part) ? wishedKinds : wished).add(part);
    else if (!isRefused) words.push(...pairsOf(part));
    isRefused = false;
  }
  const isForChildren = wished.has(forChildren) || young.test(plain);
  return { wished, refused, kinds: wishedKinds, words, years, isForChildren, phrase: phraseOf(text) };
}

/** Finds the longest phrases that have a meaning, and what stands between them. */
function partsOf(tokens: readonly string[]): readonly (Meaning | string[])[] {
  const parts: (Meaning | string[])[] = [];
  for (let i = 0; i < tokens.length; ) {
    let count = Math.min(LONGEST_PHRASE, tokens.length - i);
    const meaning = () => meanings.get(tokens.slice(i, i + count).join(" "));
    while (count > 1 && !meaning()) count--;
    const found = meaning();
    const last = parts.at(-1);
    if (found) parts.push(found);
    else if (Array.isArray(last)) last.push(tokens[i]!);
    else parts.push([tokens[i]!]);
    i += count;
  }
  return parts;
}

const tens = "零一二三四五六七八九";

/** A decade or a year, and what else is said. */
function takeYears(text: string): { rest: string; years: Question["years"] } {
  const names = ["twen", "thir", "for", "fif", "six", "seven", "eigh", "nine"];
  const inDigits = text
    .replace(/([二三四五六七八九])十年代/g, (_, ten) => `${tens.indexOf(ten)}0年代`)
    .replace(new RegExp(`\\b(${names.join("|")})ties\\b`, "g"), (_, name) => `${names.indexOf(name) + 2}0s`);
  let years: Question["years"] = null;
  const rest = inDigits.replace(
    /(?<!\d)(?:(19|20)?(\d)0 ?(?:s\b|年代)|((?:19|20)\d\d)(?!\d)年?)/,
    (_, century, ten, year) => {
      // Nobody means the twenties of the last century any more.
      const first = Number(year ?? `${century ?? (ten > 2 ? 19 : 20)}${ten}0`);
      years = { first, last: year ? first : first + 9 };
      return " ";
    },
  );
  return { rest, years };
}

/** What a text can be found by: also each Chinese character by itself, since somebody may ask for no more than that. */
export function wordsOf(text: string): readonly string[] {
  const tokens = tokensOf(text);
  return [...tokens, ...pairsOf(tokens)];
}

/** The one form in which texts with the same words are equal, however they are written. */
export function phraseOf(text: string): string {
  return tokensOf(text).join(" ");
}

/** The stems of words, and each Chinese character: no blank tells where a Chinese word ends. */
function tokensOf(text: string): readonly string[] {
  const found = plainOf(text).match(/\p{Script=Han}|[[\p{L}\p{N}]--\p{Script=Han}]+/gv) ?? [];
  return found.map(stemOf);
}

/** Each two neighbours among Chinese characters stand for a word. */
function pairsOf(tokens: readonly string[]): readonly string[] {
  const isChinese = (token: string | undefined) => token !== undefined && /\p{Script=Han}/u.test(token);
  return tokens.flatMap((token, i) => {
    if (!isChinese(token)) return [token];
    if (isChinese(tokens[i + 1])) return [token + tokens[i + 1]];
    return isChinese(tokens[i - 1]) ? [] : [token];
  });
}

/** In lower case, without accents and apostrophes, and in simplified Chinese. */
function plainOf(text: string): string {
  return text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[\p{M}\p{Cf}'’]/gu, "")
    .replace(/\p{Script=Han}/gu, (character) => simplified.get(character) ?? character);
}

/** "comforting" and "comforts" are found by "comfort". */
function stemOf(word: string): string {
  return word.replace(/(?<=.{4})(?:ing|ed|i?est)$|(?<=.{3})(?:ies|ie|es|s|y|e)$/, "");
}
