/*
 * Turns the texts of skin values into colours, gradients, shadows, font names and numbers. The
 * larger readers first split a text at commas or spaces outside of parentheses, then hand the
 * pieces to `parseCssColor` and `parseNumber`. One piece that can't be read makes the whole
 * gradient or shadow list null, so a caller doesn't get half of a value. Places and centres come
 * out as fractions, colour channels on a scale to 255. `compositeOver` works on colours already
 * read and shows how one looks on top of another.
 */
import { alphaOf, type Color, colorOf, parseOpaqueColor, transparent, withAlphaByte } from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import type { BoxShadow } from "../box-shadow.ts";

/**
 * Readers for the small part of CSS in which skins are written. None of them fails: what lies outside that
 * part gives null, and the caller takes its default.
 */

/** An ellipse of colours: its size in pixels, its centre as fractions of the box. */
export interface NSkinRadialGradient {
  readonly width: number;
  readonly height: number;
  readonly centre: readonly [x: number, y: number];
  readonly colors: readonly Color[];
  readonly stops: readonly number[];
}

/** The shadows outside of a box, and the ring and lit edges that skins write as shadows inside of it. */
export interface NSkinShadow {
  readonly shadows: readonly BoxShadow[];
  /**
   * Null until an inset shadow without offset and blur is found; that shadow's spread becomes the
   * width.
   */
  readonly ringColor: Color | null;
  readonly ringWidth: number;
  /**
   * From an inset shadow that is moved down, so that it shows along the top; the bottom edge is
   * the reverse.
   */
  readonly topEdgeColor: Color | null;
  readonly bottomEdgeColor: Color | null;
}

export const emptySkinShadow: NSkinShadow = {
  shadows: [],
  ringColor: null,
  ringWidth: 0,
  topEdgeColor: null,
  bottomEdgeColor: null,
};

export function parseCssColor(text: string): Color | null {
  const value = text.trim().toLowerCase();
  if (value === "transparent") return transparent;
  if (value.startsWith("#")) return parseHexColor(value.slice(1));
  // Commas, spaces and the slash all separate, so `rgb(255 0 0 / 50%)` gives 255, 0, 0 and 50%,
  // and an alpha of 127.5 out of 255.
  const channels = /^rgba?\((.*)\)$/
    .exec(value)?.[1]
    ?.split(/[\s,/]+/)
    .filter((piece) => piece !== "");
  if (!channels || channels.length < 3) return null;
  const numbers = channels.map((piece) => parseNumber(piece.replace(/%$/, "")));
  if (numbers.includes(null)) return null;
  // A percentage of a channel is scaled to 255: 100% times 2.55.
  const [red, green, blue] = channels.map((piece, i) => (piece.endsWith("%") ? numbers[i]! * 2.55 : numbers[i]!));
  const alpha = channels[3] === undefined ? 1 : numbers[3]! / (channels[3].endsWith("%") ? 100 : 1);
  return colorOf(red!, green!, blue!, alpha * 255);
}

/** The digits after "#": three, six, or eight with the alpha last. */
export function parseHexColor(digits: string): Color | null {
  // Each digit is doubled: `abc` becomes `aabbcc`.
  if (/^[0-9a-f]{3}$/i.test(digits)) return parseOpaqueColor(`#${digits.replace(/./g, "$&$&")}`);
  // The first six digits are the colour. With `11223380` the rest, 80, is the alpha byte 128;
  // other lengths give null.
  const opaque = parseOpaqueColor(`#${digits.slice(0, 6)}`);
  if (opaque === null || digits.length === 6) return opaque;
  return /^[0-9a-f]{8}$/i.test(digits) ? withAlphaByte(opaque, Number.parseInt(digits.slice(6), 16)) : null;
}

/** "160%" as 1.6; 1 for anything else. */
export function cssPercent(value: unknown): number {
  return (numberBefore("%", value) ?? 100) / 100;
}

/** A length in sizes of the font: "-.02em" as -0.02, a number as itself. */
export function cssEm(value: unknown, fallback: number): number {
  return typeof value === "number" ? value : (numberBefore("em", value) ?? fallback);
}

/**
 * The number must touch its unit. "2rem" also ends with "em", but the remaining "2r" is no number
 * and gives null.
 */
function numberBefore(unit: string, value: unknown): number | null {
  const text = typeof value === "string" ? value.trim() : "";
  return text.endsWith(unit) ? parseNumber(text.slice(0, -unit.length)) : null;
}

/**
 * Empty pieces are kept, so that a doubled comma reaches the colour or shadow reader as an empty
 * text and makes it give null.
 */
export function splitTopLevel(text: string): string[] {
  return split(text, (character) => character === ",", true);
}

/**
 * Empty pieces are dropped, so several spaces in a row count as one.
 */
export function splitTopLevelSpaces(text: string): string[] {
  return split(text, (character) => /\s/.test(character), false);
}

/** Splits where `isSeparator` holds outside of all parentheses. */
function split(text: string, isSeparator: (character: string) => boolean, keepEmpty: boolean): string[] {
  const pieces = [""];
  let depth = 0;
  for (const character of text) {
    if (depth === 0 && isSeparator(character)) {
      pieces.push("");
      continue;
    }
    // Parentheses stay in their piece, and the depth keeps `rgba(0,0,0,.5)` whole although it has
    // commas.
    if (character === "(") depth++;
    else if (character === ")") depth--;
    pieces[pieces.length - 1] += character;
  }
  return keepEmpty ? pieces : pieces.filter((piece) => piece !== "");
}

/**
 * Needs a trimmed text in which the name is directly followed by its parenthesis.
 */
function cssFunctionArgs(text: string, name: string): string | null {
  return text.startsWith(`${name}(`) && text.endsWith(")") ? text.slice(name.length + 1, -1) : null;
}

/** Colours with their places. Missing places are spread evenly; a transparent end fades its neighbour's colour. */
export function parseColorStops(texts: readonly string[]): { colors: Color[]; stops: number[] } | null {
  const colors: Color[] = [];
  const places: (number | null)[] = [];
  for (const text of texts) {
    // `#ff0000 40%` splits into the colour and 40, stored as 0.4. Without a percentage at the end
    // the whole text is read as a colour.
    const withPlace = /^(.*?)\s+(-?[\d.]+)%$/.exec(text.trim());
    const place = withPlace && parseNumber(withPlace[2]!);
    const color = parseCssColor(place === null ? text : withPlace![1]!);
    if (color === null) return null;
    colors.push(color);
    places.push(place === null ? null : place / 100);
  }
  if (colors.length === 0) return null;
  // Only the word counts here; a written `rgba(…,0)` keeps its own channels.
  const isTransparent = texts.map((text) => /^transparent(\s|$)/i.test(text.trim()));
  const faded = colors.map((color, i) => {
    if (!isTransparent[i]) return color;
    // The colour before wins over the one after. `#ff0000, transparent` ends in red with alpha 0,
    // so only the alpha changes along the fade.
    const neighbour = [i - 1, i + 1].find((at) => colors[at] !== undefined && !isTransparent[at]);
    return neighbour === undefined ? color : withAlphaByte(colors[neighbour]!, 0);
  });
  return { colors: faded, stops: spreadPlaces(places) };
}

/**
 * Changes the array it gets, which must have at least one entry. The ends are filled first, so
 * each gap has a known place on both sides: 0.2, null, null, 0.8 becomes 0.2, 0.4, 0.6, 0.8.
 */
function spreadPlaces(places: (number | null)[]): number[] {
  places[0] ??= 0;
  places[places.length - 1] ??= 1;
  return places.map((place, i) => {
    if (place !== null) return place;
    const before = places.findLastIndex((known, at) => at < i && known !== null);
    const after = places.findIndex((known, at) => at > i && known !== null);
    return places[before]! + ((places[after]! - places[before]!) * (i - before)) / (after - before);
  });
}

/** Unlike in CSS, the ends of the gradient lie on a circle around the middle of the box, not in its corners. */
export function parseLinearGradient(text: string): LinearGradient | null {
  const inside = cssFunctionArgs(text.trim(), "linear-gradient");
  if (inside === null) return null;
  const pieces = splitTopLevel(inside);
  // Only degrees are understood as a direction. Any other first piece is read as a colour, so `to
  // right` makes the result null.
  const angle = /^(-?[\d.]+)deg$/.exec(pieces[0]!.trim());
  const degrees = angle && parseNumber(angle[1]!);
  const stops = parseColorStops(degrees === null ? pieces : pieces.slice(1));
  if (stops === null) return null;
  const radians = ((degrees ?? 180) * Math.PI) / 180;
  // 0 degrees points up and 90 to the right, with y growing downwards. Without an angle the ends
  // are exact, whereas the sine of 180 degrees isn't quite 0 in floating point;
  // `cssGradientForAnyBox` compares the ends exactly.
  const [x, y] = degrees === null ? [0, 1] : [Math.sin(radians), -Math.cos(radians)];
  return { begin: [-x, -y], end: [x, y], ...stops };
}

export function parseRadialGradient(text: string): NSkinRadialGradient | null {
  const inside = cssFunctionArgs(text.trim(), "radial-gradient");
  if (inside === null) return null;
  const [shape = "", ...rest] = splitTopLevel(inside);
  // The size and centre must be written out: `600px 400px at 20% 10%` gives 600, 400 and the
  // centre 0.2, 0.1.
  const parts = /^([\d.]+)px\s+([\d.]+)px\s+at\s+(-?[\d.]+)%\s+(-?[\d.]+)%$/.exec(shape.trim());
  const numbers = parts?.slice(1).map(parseNumber);
  const stops = parseColorStops(rest);
  if (!numbers || numbers.includes(null) || stops === null) return null;
  const [width, height, x, y] = numbers as [number, number, number, number];
  return { width, height, centre: [x / 100, y / 100], ...stops };
}

export function parseBoxShadows(text: string): NSkinShadow | null {
  // The list needs a new array, because the spread would share the one of `emptySkinShadow` and
  // pushing would change it for everyone.
  const result = { ...emptySkinShadow, shadows: [] as BoxShadow[] };
  for (const part of splitTopLevel(text)) {
    const tokens = splitTopLevelSpaces(part.trim());
    const inset = tokens.includes("inset");
    if (inset) tokens.splice(tokens.indexOf("inset"), 1);
    // The colour is the last token that isn't a plain or pixel length, so it may stand before or
    // after the lengths. "none" counts as a colour that can't be read and gives null.
    const colorText = tokens.findLast((token) => !/^-?[\d.]+(px)?$/.test(token));
    const color = colorText === undefined ? null : parseCssColor(colorText);
    if (color === null) return null;
    tokens.splice(tokens.indexOf(colorText!), 1);
    const numbers = tokens.map((token) => parseNumber(token.replace("px", "")));
    if (numbers.length < 2 || numbers.includes(null)) return null;
    const [x, y, blur = 0, spread = 0] = numbers as number[] as [number, number, number?, number?];
    // `inset 0 1px 0 #fff` has y = 1 and lights the top edge. A later ring or edge replaces an
    // earlier one; an inset shadow with y = 0 that has an x or a blur is passed over.
    if (!inset) result.shadows.push({ x, y, blur, spread, color });
    else if (x === 0 && y === 0 && blur === 0) Object.assign(result, { ringColor: color, ringWidth: spread });
    else if (y > 0) Object.assign(result, { topEdgeColor: color });
    else if (y < 0) Object.assign(result, { bottomEdgeColor: color });
  }
  return result;
}

/**
 * The fonts of a list, without general families such as "serif"; none when it names only fonts of operating systems.
 */
export function parseFontStack(text: string): string[] {
  const names = text.split(",").map((name) => name.trim().replace(/["']/g, ""));
  const own = names.filter((name) => !genericFamilies.includes(name));
  // One font outside of the system list keeps the whole list, system fonts included, in its order.
  return own.some((name) => !systemFamilies.includes(name)) ? own : [];
}

const genericFamilies = ["serif", "sans-serif", "monospace", "system-ui"];
const systemFamilies = [
  "Segoe UI Variable Display",
  "Segoe UI Variable Text",
  "Segoe UI",
  "PingFang SC",
  "Microsoft YaHei",
];

/**
 * Accepts "5", "5.", ".5" and "-.02". The pattern is needed because `Number` would turn an empty
 * text into 0.
 */
function parseNumber(text: string): number | null {
  return /^-?(\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : null;
}

/** `color` composited over an opaque or translucent `below`. */
export function compositeOver(color: Color, below: Color): Color {
  const [top, base] = [alphaOf(color) / 255, alphaOf(below) / 255];
  const alpha = top + base * (1 - top);
  // Two fully transparent colours would divide by zero below.
  if (alpha === 0) return transparent;
  // Each colour counts by its share of the result's alpha. White at half alpha over opaque black
  // gives 127.5 per channel; over an opaque colour the result is opaque.
  const channel = (shift: number) => {
    const [a, b] = [(color >>> shift) & 0xff, (below >>> shift) & 0xff];
    return (a * top + b * base * (1 - top)) / alpha;
  };
  return colorOf(channel(16), channel(8), channel(0), alpha * 255);
}
