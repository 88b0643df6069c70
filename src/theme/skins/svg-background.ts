import { alphaOf, type Color, withAlphaByte } from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import { decodeUriText } from "../../formats/uri.ts";
import type { NSkinRadialGradient } from "./css-values.ts";
import { parseCssColor, parseHexColor, parseLinearGradient, parseRadialGradient, splitTopLevel } from "./css-values.ts";

/** One filled shape of a picture, in the units of its view box. */
export interface NSkinPicturePath {
  /** Path data in absolute commands, as a canvas takes it. */
  readonly data: string;
  readonly color: Color;
}

export interface NSkinPicture {
  readonly width: number;
  readonly height: number;
  readonly gradient: LinearGradient | null;
  readonly paths: readonly NSkinPicturePath[];
}

/** The wall of a skin: either a picture, or layers of gradients over at most one colour. */
export interface NSkinBackground {
  readonly color: Color | null;
  readonly radials: readonly NSkinRadialGradient[];
  readonly linears: readonly LinearGradient[];
  readonly picture: NSkinPicture | null;
}

export function solidBackground(color: Color): NSkinBackground {
  return { color, radials: [], linears: [], picture: null };
}

export function parseCssBackground(text: string): NSkinBackground | null {
  const picture = parseSvgBackground(text);
  if (picture) return { color: null, radials: [], linears: [], picture };
  const radials: NSkinRadialGradient[] = [];
  const linears: LinearGradient[] = [];
  let color: Color | null = null;
  for (const layer of splitTopLevel(text).map((part) => part.trim())) {
    const radial = layer.startsWith("radial-gradient") ? parseRadialGradient(layer) : null;
    const linear = layer.startsWith("linear-gradient") ? parseLinearGradient(layer) : null;
    const solid = parseCssColor(layer);
    if (radial) radials.push(radial);
    else if (linear) linears.push(linear);
    else if (solid !== null) color = solid;
    else return null;
  }
  return { color, radials, linears, picture: null };
}

/** Reads the few elements that the skins' own pictures use: a view box, one gradient, filled paths. */
export function parseSvgBackground(text: string): NSkinPicture | null {
  const data = /^url\("data:image\/svg\+xml,(.*)"\)/.exec(text.trim())?.[1];
  const svg = data === undefined ? null : decodeUriText(data);
  const box = svg && /viewBox=.([\d.]+)\s+([\d.]+)\s+([\d.]+)\s+([\d.]+)/.exec(svg);
  if (!svg || !box) return null;
  const paths: NSkinPicturePath[] = [];
  const path = /<path d='([^']*)' fill='(#[0-9a-fA-F]{3,8})'(?: opacity='([\d.]+)')?/g;
  for (const [, written = "", fill = "", opacity = "1"] of svg.matchAll(path)) {
    const shape = parseSvgPath(written);
    const color = parseHexColor(fill.slice(1));
    if (shape === null || color === null) return null;
    paths.push({ data: shape, color: withAlphaByte(color, alphaOf(color) * Number(opacity)) });
  }
  return { width: Number(box[3]), height: Number(box[4]), gradient: parseSvgGradient(svg), paths };
}

function parseSvgGradient(svg: string): LinearGradient | null {
  const element =
    /<linearGradient[^>]*x1='([\d.]+)' y1='([\d.]+)' x2='([\d.]+)' y2='([\d.]+)'[^>]*>(.*?)<\/linearGradient>/s.exec(
      svg,
    );
  if (!element) return null;
  const stops = [...element[5]!.matchAll(/<stop offset='([\d.]+)' stop-color='(#[0-9a-fA-F]{3,8})'/g)];
  const colors = stops.map(([, , color]) => parseHexColor(color!.slice(1)));
  if (stops.length < 2 || colors.includes(null)) return null;
  const [x1, y1, x2, y2] = element.slice(1, 5).map((part) => 2 * Number(part) - 1) as [number, number, number, number];
  return {
    begin: [x1, y1],
    end: [x2, y2],
    colors: colors as Color[],
    stops: stops.map(([, offset]) => Number(offset)),
  };
}

/** How many numbers each command takes. */
const commandLengths: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Z: 0 };

/** Path data in absolute commands, checked and written anew; null for anything else. */
export function parseSvgPath(data: string): string | null {
  const tokens = data.match(/[MLHVCSZmlhvcsz]|-?[\d.]+/g) ?? [];
  const written: string[] = [];
  let command = "";
  for (let at = 0; at < tokens.length; ) {
    if (/[a-z]/i.test(tokens[at]!)) command = tokens[at++]!;
    const length = commandLengths[command];
    const numbers = tokens.slice(at, at + (length ?? 0));
    const complete = numbers.length === length && numbers.every((number) => Number.isFinite(Number(number)));
    if (length === undefined || !complete) return null;
    written.push(`${command}${numbers.join(" ")}`);
    at += length;
    // Further numbers after a move draw lines; after a close there can't be any.
    if (command === "M") command = "L";
    else if (command === "Z") command = "";
  }
  return written.join("");
}
