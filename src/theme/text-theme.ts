/*
 * Works out the text styles of a skin family. A shared table of sizes is overlaid with the few
 * values that the family changes, and line heights are scaled along with the letters. The title of
 * the top bar isn't in the table but derived last, from a title style that already has the
 * family's changes.
 */
import type { NStyle } from "./skin-id.ts";

/**
 * Sizes and line heights are px at the usual text size; `themeVariables` turns them into rem,
 * while letter spacing stays in px.
 */
export interface TextStyle {
  readonly size: number;
  readonly lineHeight: number;
  readonly weight: number;
  readonly letterSpacing: number;
  /** Alternative letter shapes of the font that carry the brand's tone. */
  readonly features: boolean;
}

export type TextRole =
  | `${"display" | "headline" | "title" | "body" | "label"}${"Large" | "Medium" | "Small"}`
  /** The title of a page's top bar. */
  | "appBarTitle";

export type TextTheme = Readonly<Record<TextRole, TextStyle>>;

export const fontFamily =
  '"Nimbrel dot", Roboto, Inter, "Noto Sans SC", "Noto Sans CJK SC", "PingFang SC", system-ui, -apple-system, sans-serif';
/**
 * Written to the style sheets when `bodyMedium` has `features` set; otherwise the value there is
 * `normal`.
 */
export const fontFeatures = '"ss01", "calt", "rlig"';

/**
 * A change can't name a line height, because `changed` computes it from the size.
 */
type Change = Partial<Omit<TextStyle, "lineHeight">>;

const base: Readonly<Record<Exclude<TextRole, "appBarTitle">, TextStyle>> = {
  displayLarge: style(57, 64, 400, -0.25),
  displayMedium: style(45, 52, 400, 0),
  displaySmall: style(36, 44, 400, 0),
  headlineLarge: style(32, 40, 400, 0),
  headlineMedium: style(28, 36, 400, 0),
  headlineSmall: style(24, 32, 400, 0),
  titleLarge: style(22, 28, 400, 0),
  titleMedium: style(16, 24, 500, 0.15),
  titleSmall: style(14, 20, 500, 0.1),
  bodyLarge: style(16, 24, 400, 0.5),
  bodyMedium: style(14, 20, 400, 0.25),
  bodySmall: style(12, 16, 400, 0.4),
  labelLarge: style(14, 20, 500, 0.1),
  labelMedium: style(12, 16, 500, 0.5),
  labelSmall: style(11, 16, 500, 0.5),
};

/**
 * Roles that a family leaves out keep their base values; a new family needs an entry here, even an
 * empty one.
 */
const changes: Readonly<Record<NStyle, Partial<Record<TextRole, Change>>>> = {
  nebula: {
    headlineLarge: { weight: 700, letterSpacing: -0.6 },
    headlineMedium: { weight: 700, letterSpacing: -0.5 },
    headlineSmall: { weight: 700, letterSpacing: -0.4 },
    titleLarge: { size: 20, weight: 700, letterSpacing: -0.3 },
    titleMedium: { size: 16, weight: 600, letterSpacing: -0.1 },
    titleSmall: { weight: 600 },
    bodyLarge: { size: 15, weight: 500, letterSpacing: -0.1 },
    bodyMedium: { size: 14 },
    bodySmall: { size: 12.5 },
    labelLarge: { weight: 600 },
    labelMedium: { size: 12.5, weight: 600 },
    labelSmall: { size: 12 },
  },
  aurora: {
    headlineSmall: { weight: 300, letterSpacing: 0.2 },
    titleLarge: { weight: 400 },
    titleMedium: { weight: 500 },
  },
  mono: {
    headlineSmall: { weight: 700, letterSpacing: -0.5 },
    titleLarge: { weight: 600, letterSpacing: -0.3 },
    titleMedium: { weight: 600 },
    labelMedium: { weight: 600, letterSpacing: 0.6 },
  },
};

export function textThemeFor(family: NStyle): TextTheme {
  const features = family === "nebula";
  const roles = Object.entries(base) as [Exclude<TextRole, "appBarTitle">, TextStyle][];
  const theme = Object.fromEntries(
    roles.map(([role, style]) => [role, changed({ ...style, features }, changes[family][role] ?? {})]),
  ) as Record<Exclude<TextRole, "appBarTitle">, TextStyle>;
  // For nebula this starts from the changed `titleMedium`, 16 on 24, so a size of 17 gives a line
  // height of 25.5.
  const appBarTitle =
    family === "nebula" ? changed(theme.titleMedium, { size: 17, weight: 600, letterSpacing: -0.2 }) : theme.titleLarge;
  return { ...theme, appBarTitle };
}

/** A style with some values changed. The height of its lines keeps its proportion to the letters. */
function changed(from: TextStyle, change: Change): TextStyle {
  const size = change.size ?? from.size;
  // `lineHeight` has to come last, or the spread of `from` would bring back the old one. It is
  // rounded to quarters of a pixel: nebula's `titleLarge` goes from 22 on 28 to size 20, and 28 ×
  // 20 / 22 = 25.45 becomes 25.5.
  return { ...from, ...change, lineHeight: Math.round((from.lineHeight * size * 4) / from.size) / 4 };
}

/**
 * `features` is false just to complete the type; `textThemeFor` sets it by family.
 */
function style(size: number, lineHeight: number, weight: number, letterSpacing: number): TextStyle {
  return { size, lineHeight, weight, letterSpacing, features: false };
}
