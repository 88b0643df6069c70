import { type Color, withOpacity } from "../../base/color.ts";
import type { NHue } from "../../brand/brand-palette.ts";
import { themeOf } from "../../theme/app-theme.ts";
import type { BoxShadow } from "../../theme/box-shadow.ts";
import { motionDuration } from "../../theme/motion.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";

/** The look that sheets, dialogs, menus and several rows share. */
export interface NSheetTheme {
  readonly text: Color;
  readonly mutedText: Color;
  /** The fill of cells and chips. */
  readonly surface: Color;
  readonly hover: Color;
  readonly border: Color;
  readonly accent: Color;
  readonly accentSoft: Color;
  readonly onAccent: Color;
  readonly danger: Color;
  readonly warning: Color;
  /** What dims the page behind a floating sheet. */
  readonly scrim: Color;
  /** The background of a floating sheet. */
  readonly panel: Color;
  readonly radiusSmall: number;
  readonly radiusMedium: number;
  readonly radiusLarge: number;
  readonly shadows: readonly BoxShadow[];
  /** Milliseconds. */
  readonly duration: number;
  /** Empty in the skin families without accent hues. */
  readonly accents: Readonly<Partial<Record<NHue, Color>>>;
  /** For icons whose hue isn't among `accents`. */
  readonly iconColor: Color;
}

const SCRIM: Color = 0x8c000d21;

export function sheetThemeOf(context: UiContext): NSheetTheme {
  const { colors, tokens, skin } = themeOf(context);
  const accents = tokens.accentSwatches?.textColors ?? {};
  if (skin !== null) {
    return {
      text: skin.text,
      mutedText: skin.text2,
      surface: skin.glass,
      hover: skin.hover,
      border: skin.glassBorder,
      accent: skin.accent,
      accentSoft: skin.accentSoft,
      onAccent: skin.onAccent,
      danger: skin.danger,
      warning: tokens.warning,
      scrim: SCRIM,
      panel: skin.derivedColor,
      radiusSmall: skin.radiusIcon,
      radiusMedium: skin.radiusControl,
      radiusLarge: skin.radiusCard,
      shadows: skin.cardShadow.shadows,
      duration: motionDuration("--d-s"),
      accents,
      iconColor: skin.text2,
    };
  }
  return {
    text: colors.onSurface,
    mutedText: colors.onSurfaceVariant,
    surface: tokens.cardColor,
    hover: withOpacity(colors.onSurface, 0.07),
    border: colors.outlineVariant,
    accent: colors.primary,
    accentSoft: withOpacity(colors.primary, 0.14),
    onAccent: colors.onPrimary,
    danger: colors.error,
    warning: tokens.warning,
    scrim: SCRIM,
    panel: tokens.sheetColor,
    radiusSmall: tokens.radiusS,
    radiusMedium: tokens.radiusM,
    radiusLarge: tokens.radiusL,
    shadows: tokens.cardShadows,
    duration: tokens.shortDuration,
    accents,
    iconColor: colors.onSurfaceVariant,
  };
}

/** Whether sheets float and menus open at the pointer, as people with a desktop expect it. */
export function prefersFloatingSheets(): boolean {
  return ["windows", "macOS", "linux"].includes(deviceFacts.value.platform);
}
