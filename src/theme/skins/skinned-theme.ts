import { black, type Color, mixColors, white, withOpacity } from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import type { NAccentSwatches } from "../../brand/brand-palette.ts";
import type { AppTheme } from "../app-theme.ts";
import type { ColorScheme } from "../color-scheme.ts";
import { horizontalGradient } from "../gradients.ts";
import { NTokens } from "../tokens.ts";
import { compositeOver } from "./css-values.ts";
import { contrastRatio, ensureContrast, type NSkinTokens, wallColors } from "./skin-tokens.ts";

/** The theme of a skin's family in the colours and surfaces of the skin itself. Sizes and forms stay the family's. */
export function wearSkin(theme: AppTheme, skin: NSkinTokens): AppTheme {
  const { isDark } = skin;
  const panel = skin.derivedColor;
  const raised = (share: number) => mixColors(panel, skin.text, share);
  // Tracks and pills lie on cards, and a card of glass can be lighter than a raised panel.
  const highest = mixColors(compositeOver(skin.glass, skin.wallBaseColor), skin.text, 0.1);
  const wall = wallStages(skin);
  // Most texts stand on a page's tint over the wall, on a card over that or on a panel.
  const pages = wall.map((below) => compositeOver(skin.barSurface, below));
  const withCards = (stage: readonly Color[]) => [...stage, ...stage.map((below) => compositeOver(skin.glass, below))];
  const surfaces = [...withCards(pages), panel, highest];
  const readable = (color: Color, backgrounds = surfaces) =>
    backgrounds.reduce((result, below) => ensureContrast(result, below, isDark), compositeOver(color, panel));
  // Some buttons are only a text, right on the wall.
  const accentText = wall.reduce((text, below) => ensureContrast(text, below, isDark, 4.5), readable(skin.accentText));
  const onPrimary = textOn([skin.accent], skin.onAccent);
  const [, middle = skin.accent] = skin.accentGradient.colors;

  const colors: ColorScheme = {
    ...theme.colors,
    surface: skin.wallBaseColor,
    onSurface: skin.text,
    onSurfaceVariant: readable(skin.text2, [...surfaces, ...withCards(wall)]),
    containerLowest: panel,
    containerLow: raised(0.015),
    container: raised(0.035),
    containerHigh: raised(0.06),
    containerHighest: highest,
    outline: skin.inputBorder,
    outlineVariant: skin.sideBorder,
    primary: skin.accent,
    onPrimary,
    secondary: middle,
    onSecondary: onPrimary,
    tertiary: skin.accentGradient.colors.at(-1)!,
    onTertiary: onPrimary,
    error: skin.danger,
  };
  // This gradient also fills large texts, so it must be readable on the wall.
  const vivid = skin.accentGradient.colors.map((color) =>
    ensureContrast(color, skin.wallBaseColor, isDark, isDark ? 5 : 3),
  );
  const accents = { ...horizontalGradient(vivid), texts: onPrimary };
  const radiusM = Math.min(skin.radiusControl, skin.radiusIcon);
  const tokens = new NTokens({
    ...theme.tokens,
    backdropStyle: "skin",
    surfaceStyle: "glass",
    borderWidth: 1,
    barColor: skin.barSurface,
    cardColor: skin.glass,
    cardBorder: skin.glassBorder,
    cardShadows: skin.cardShadow.shadows,
    sheetColor: panel,
    fieldFill: skin.glass,
    borderColor: skin.inputBorder,
    radiusS: Math.min(theme.tokens.radiusS, radiusM),
    radiusM,
    radiusL: skin.radiusCard,
    sheetRadius: skin.radiusModal,
    blurSigma: skin.blur2,
    activeColor: skin.accent,
    textButtonColor: accentText,
    badgeColor: skin.accent,
    onBadgeColor: onPrimary,
    success: skin.ok,
    brandGradient: accents,
    progressGradient: accents,
    brandColors: skin.accentGradient.colors,
    actionGradient: { ...skin.accentGradient, texts: textOn(skin.accentGradient.colors, skin.onAccent) },
    actionShadows: [{ x: 0, y: 8, blur: 24, color: withOpacity(skin.glow, 0.38) }],
    accentSwatches: theme.tokens.accentSwatches && swatchesOf(skin, accentText),
  });
  return {
    ...theme,
    skin,
    colors,
    tokens,
    sheetBarrier: isDark ? withOpacity(black, 0.62) : withOpacity(skin.text, 0.3),
    switches: {
      ...theme.switches,
      thumb: white,
      track: raised(0.16),
      trackSelected: skin.accent,
      outline: raised(0.2),
    },
    readableColors: { accentText, activeText: accentText, dangerText: readable(skin.danger), accentFill: skin.accent },
  };
}

/** All colours that can be seen on the wall, with the shapes of its picture laid over each other. */
function wallStages({ wall, isDark }: NSkinTokens): readonly Color[] {
  const stages = [...wallColors(wall, isDark)];
  for (const { color } of wall.picture?.paths ?? []) stages.push(...stages.map((below) => compositeOver(color, below)));
  return stages;
}

/** A skin has one accent, and so do its icons. */
function swatchesOf({ accent, isDark }: NSkinTokens, text: Color): NAccentSwatches {
  const colors = isDark ? [0.3, 0.1] : [0.2, 0.07];
  const fill: LinearGradient = {
    begin: [-1, -1],
    end: [1, 1],
    colors: colors.map((opacity) => withOpacity(accent, opacity)),
    stops: null,
  };
  return {
    gradients: { blue: fill, purple: fill, pink: fill, cyan: fill },
    textColors: { blue: text, purple: text, pink: text, cyan: text },
  };
}

/** The wanted colour for texts on a fill, unless another one reads much better. */
function textOn(fill: readonly Color[], wanted: Color): Color {
  const worst = (text: Color) => Math.min(...fill.map((color) => contrastRatio(text, color)));
  if (worst(wanted) >= 4) return wanted;
  return worst(white) > worst(black) ? white : mixColors(black, fill[0]!, 0.12);
}
