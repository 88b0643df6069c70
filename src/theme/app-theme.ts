import { type Color, transparent, withOpacity } from "../base/color.ts";
import { mascotEnabled } from "../brand/brand-pack.ts";
import { currentPalette, type NBrandPalette } from "../brand/brand-palette.ts";
import type { Brightness } from "../toolkit/device-facts.ts";
import { contextKey, type UiContext } from "../toolkit/ui-context.ts";
import { NAppearance } from "./appearance.ts";
import { type ColorScheme, colorSchemeFor, lerpColorScheme, surfaceSetFor } from "./color-scheme.ts";
import { hasOwnLook, type NStyle, skinStyleFor } from "./skin-id.ts";
import { type NSkinTokens, skinTokensFor } from "./skins/skin-tokens.ts";
import { wearSkin } from "./skins/skinned-theme.ts";
import { type TextTheme, textThemeFor } from "./text-theme.ts";
import { buildTokens, type NTokens } from "./tokens.ts";

export interface SwitchTheme {
  readonly thumb: Color;
  readonly track: Color;
  readonly trackSelected: Color;
  readonly outline: Color;
  readonly outlineSelected: Color;
}

/** The text colours of a skin that has its own; for the other skins `kit.css` derives them. */
export interface ReadableColors {
  readonly accentText: Color;
  readonly activeText: Color;
  readonly dangerText: Color;
  /** The accent below texts. */
  readonly accentFill: Color;
}

/** The look of the whole app for one skin in light or dark. Built once and shared. */
export interface AppTheme {
  readonly skinId: string;
  readonly family: NStyle;
  /** The skin's own colours and surfaces; null for the three families themselves. */
  readonly skin: NSkinTokens | null;
  readonly brightness: Brightness;
  readonly colors: ColorScheme;
  readonly text: TextTheme;
  readonly tokens: NTokens;
  readonly readableColors: ReadableColors | null;
  /** Mono packs its controls closer: each step takes 4 px from their height and width. */
  readonly visualDensity: 0 | -2;
  readonly centersTitles: boolean;
  readonly switches: SwitchTheme;
  /** What dims the page behind a sheet. */
  readonly sheetBarrier: Color;
  readonly dialogBarrier: Color;
}

export const ThemeKey = contextKey<AppTheme>("theme");

export function themeOf(context: UiContext): AppTheme {
  return context.read(ThemeKey);
}

export function tokensOf(context: UiContext): NTokens {
  return themeOf(context).tokens;
}

/** The tokens of the skin around the component; where it has none, those of the built-in one. */
export function skinTokensOf(context: UiContext): NSkinTokens {
  const { skin, brightness } = themeOf(context);
  return skin ?? skinTokensFor("nebula", brightness === "dark");
}

export function lightThemeFor(appearance = NAppearance.empty, skinId = "nebula"): AppTheme {
  return cachedTheme(appearance, skinId, "light");
}

export function darkThemeFor(appearance = NAppearance.empty, skinId = "nebula"): AppTheme {
  return cachedTheme(appearance, skinId, "dark");
}

const themes = new Map<NAppearance, Map<string, AppTheme>>();
let builtFor: { palette: NBrandPalette; mascot: boolean } | null = null;

function cachedTheme(appearance: NAppearance, skinId: string, brightness: Brightness): AppTheme {
  const [palette, mascot] = [currentPalette.value, mascotEnabled.value];
  if (builtFor?.palette !== palette || builtFor.mascot !== mascot) {
    themes.clear();
    builtFor = { palette, mascot };
  }
  // Appearances are shared objects: the same names always give the same one.
  const ofAppearance = themes.get(appearance) ?? new Map<string, AppTheme>();
  themes.set(appearance, ofAppearance);
  const key = `${skinId} ${brightness}`;
  const theme = ofAppearance.get(key) ?? buildAppTheme(skinId, brightness, appearance);
  ofAppearance.set(key, theme);
  return theme;
}

function buildAppTheme(skinId: string, brightness: Brightness, appearance: NAppearance): AppTheme {
  const theme = buildFamilyTheme(skinId, brightness, appearance);
  return hasOwnLook(skinId) ? wearSkin(theme, skinTokensFor(skinId, brightness === "dark")) : theme;
}

function buildFamilyTheme(skinId: string, brightness: Brightness, appearance: NAppearance): AppTheme {
  const family = skinStyleFor(skinId);
  const surfaces = surfaceSetFor(family, brightness);
  const colors = colorSchemeFor(surfaces, brightness);
  let tokens = buildTokens(family, brightness, surfaces.card, colors, surfaces.bar);
  if (appearance !== NAppearance.empty) {
    tokens = tokens.copyWith({ backdropGrid: appearance.backdrop[brightness], railStretch: appearance.railStretch });
  }
  const isNebula = family === "nebula";
  return {
    skinId,
    family,
    skin: null,
    brightness,
    colors,
    text: textThemeFor(family),
    tokens,
    readableColors: null,
    visualDensity: family === "mono" ? -2 : 0,
    centersTitles: isNebula,
    switches: isNebula
      ? {
          thumb: 0xffffffff,
          track: withOpacity(colors.onSurface, 0.1),
          trackSelected: currentPalette.value.gradientAction[1]!,
          outline: colors.outlineVariant,
          outlineSelected: transparent,
        }
      : {
          thumb: colors.onSurfaceVariant,
          track: colors.containerHighest,
          trackSelected: colors.primary,
          outline: colors.onSurfaceVariant,
          outlineSelected: transparent,
        },
    sheetBarrier: isNebula ? (brightness === "dark" ? 0x9e00050f : 0x4d121a42) : 0x8a000000,
    dialogBarrier: 0x8a000000,
  };
}

/** A step on the way from one theme to another. Values without steps in between change half way. */
export function lerpTheme(from: AppTheme, to: AppTheme, t: number): AppTheme {
  if (t <= 0) return from;
  if (t >= 1) return to;
  return {
    ...(t >= 0.5 ? to : from),
    colors: lerpColorScheme(from.colors, to.colors, t),
    tokens: from.tokens.lerp(to.tokens, t),
  };
}
