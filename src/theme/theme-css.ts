import { type Color, cssColor } from "../base/color.ts";
import type { AppTheme } from "./app-theme.ts";
import { cssShadows } from "./box-shadow.ts";
import { cssGradientForAnyBox } from "./gradients.ts";
import { fontFamily, fontFeatures, type TextStyle } from "./text-theme.ts";

/**
 * The theme as CSS variables, which is how style sheets read it:
 *
 * - `--color-on-surface`: the colours by their role, `--color-on-action` for texts on the gradient of actions;
 * - `--n-space-m`, `--n-card-color`, `--n-card-shadows` …: the tokens, lengths in px, times in ms;
 * - `--text-title-medium`: a whole `font` value, as large as people have chosen for all texts, with
 *   `--text-title-medium-spacing` for `letter-spacing`;
 * - `--n-density`: what controls that aren't sized by a token add to their height and width;
 * - `--switch-track` …, `--sheet-barrier`, `--dialog-barrier`, `--font-family`, `--font-features`.
 *
 * Gradients that depend on the shape of their box aren't among them: `GradientFill` draws those.
 */
export function themeVariables(theme: AppTheme): Map<string, string> {
  const variables = new Map<string, string>();
  const set = (name: string, value: string) => variables.set(`--${name}`, value);
  for (const [role, color] of Object.entries(theme.colors) as [string, Color][]) {
    set(`color-${kebab(role)}`, cssColor(color));
  }
  for (const [role, style] of Object.entries(theme.text) as [string, TextStyle][]) {
    set(`text-${kebab(role)}`, `${style.weight} ${rem(style.size)}/${rem(style.lineHeight)} ${fontFamily}`);
    set(`text-${kebab(role)}-spacing`, `${style.letterSpacing}px`);
  }
  for (const [part, color] of Object.entries(theme.switches) as [string, Color][]) {
    set(`switch-${kebab(part)}`, cssColor(color));
  }
  set("sheet-barrier", cssColor(theme.sheetBarrier));
  set("dialog-barrier", cssColor(theme.dialogBarrier));
  set("font-family", fontFamily);
  set("n-density", `${4 * theme.visualDensity}px`);
  set("font-features", theme.text.bodyMedium.features ? fontFeatures : "normal");

  const { tokens } = theme;
  for (const name of colorTokens) set(`n-${kebab(name)}`, cssColor(tokens[name]));
  for (const name of lengthTokens) set(`n-${kebab(name)}`, `${tokens[name]}px`);
  for (const name of shadowTokens) set(`n-${kebab(name)}`, cssShadows(tokens[name]));
  set("n-short-duration", `${tokens.shortDuration}ms`);
  // `blur()` takes the sigma itself.
  set("n-bar-blur", backdropFilter(tokens.blurSigma, theme.skin?.saturation));
  set("n-brand-gradient", cssGradientForAnyBox(tokens.brandGradient)!);
  const progress = tokens.progressGradient && cssGradientForAnyBox(tokens.progressGradient);
  set("n-progress-fill", progress ?? cssColor(theme.colors.primary));
  const card = tokens.cardDecoration(theme.colors, 0);
  set("n-card-border", card.border ? `${card.border.width}px solid ${cssColor(card.border.color)}` : "none");
  set("n-card-box-shadow", cssShadows(card.shadows));
  const glass = tokens.glassBorderSide(theme.colors);
  set("n-glass-border", glass ? `${glass.width}px solid ${cssColor(glass.color)}` : "0 solid transparent");
  set("color-on-action", cssColor(tokens.actionGradient?.texts ?? theme.colors.onPrimary));
  for (const [name, color] of Object.entries(theme.readableColors ?? {}) as [string, Color][]) {
    set(`n-${kebab(name)}`, cssColor(color));
  }
  return variables;
}

/** What glass does to all that lies behind it, as a value of `backdrop-filter`. */
export function backdropFilter(sigma: number, saturation = 1): string {
  const filters = [sigma > 0 && `blur(${sigma}px)`, Math.abs(saturation - 1) >= 0.02 && `saturate(${saturation})`];
  return filters.filter(Boolean).join(" ") || "none";
}

const colorTokens = [
  ...(["barColor", "cardColor", "activeColor", "fieldFill", "borderColor", "textButtonColor", "sheetColor"] as const),
  ...(["badgeColor", "onBadgeColor", "success", "warning", "countdownColor"] as const),
];
const lengthTokens = [
  ...(["spaceXs", "spaceS", "spaceM", "spaceL", "spaceXl", "radiusS", "radiusM", "radiusL"] as const),
  ...(["barHeight", "controlHeight", "buttonHeight", "borderWidth", "sheetRadius", "iconTileSize"] as const),
];
const shadowTokens = ["cardShadows", "actionShadows", "dangerShadows"] as const;

/** A length that is `px` where texts have their usual size. */
export function rem(px: number): string {
  return `${px / 16}rem`;
}

function kebab(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
}
