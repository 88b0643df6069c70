/*
 * Turns a brand palette, a colour scheme and a brightness into one flat set of drawing values, and
 * blends two such sets while a theme changes. `buildTokens` layers values common to all families,
 * then those of the chosen family, into a new `NTokens`. It reads the palette and the mascot
 * switch at the moment of the call, so a set that exists already doesn't follow a later change of
 * either. `lerp` and `copyWith` leave their source alone and return new sets, and `cardDecoration`
 * reduces a set to what one box needs.
 */
import { type Color, mixColors, withAlphaByte, withOpacity } from "../base/color.ts";
import type { LinearGradient } from "../base/gradient.ts";
import { recordOf } from "../base/record.ts";
import { mascotEnabled } from "../brand/brand-pack.ts";
import {
  accentSwatchesFor,
  actionGradientFor,
  brandTinted,
  currentPalette,
  type NAccentSwatches,
} from "../brand/brand-palette.ts";
import type { Brightness } from "../toolkit/device-facts.ts";
import { NBackdropGrid, type NRailStretch, noRailStretch } from "./appearance.ts";
import { type BoxShadow, lerpShadows } from "./box-shadow.ts";
import type { ColorScheme } from "./color-scheme.ts";
import { horizontalGradient, lerpGradient } from "./gradients.ts";
import type { NStyle } from "./skin-id.ts";

/** How cards and panels are drawn. */
export type NSurfaceStyle = "flat" | "card" | "outlined" | "glass";

/** What lies behind the content of pages. */
export type NBackdropStyle = "plain" | "skin" | "space";

/**
 * A new field needs a value from `shared` or from each family in `buildTokens`. It also needs a
 * place in one of the lists below if it should blend rather than switch half way.
 */
interface TokenFields {
  readonly family: NStyle;
  /** The page-load progress, the ring around avatars and similar accents. */
  readonly brandGradient: LinearGradient;
  /** Top and bottom bars. */
  readonly barColor: Color;
  /** Cards and floating sheets. */
  readonly cardColor: Color;
  readonly spaceXs: number;
  readonly spaceS: number;
  readonly spaceM: number;
  readonly spaceL: number;
  readonly spaceXl: number;
  readonly radiusS: number;
  readonly radiusM: number;
  readonly radiusL: number;
  readonly barHeight: number;
  /** Icon buttons, menu rows and compact buttons. */
  readonly controlHeight: number;
  readonly buttonHeight: number;
  /**
   * Read for outlined and glass cards only; a "card" surface gets no border at all.
   */
  readonly borderWidth: number;
  readonly surfaceStyle: NSurfaceStyle;
  /** Where it isn't the colour of other fine lines. */
  readonly cardBorder: Color | null;
  readonly cardShadows: readonly BoxShadow[];
  /** Progress bars, selected menu icons and section accents. */
  readonly activeColor: Color;
  /** The fill of primary action elements; null means solid primary. */
  readonly actionGradient: LinearGradient | null;
  readonly backdropStyle: NBackdropStyle;
  readonly sheetRadius: number;
  readonly actionShadows: readonly BoxShadow[];
  /** Text fields, search fields and menu rows. */
  readonly fieldFill: Color;
  readonly borderColor: Color;
  readonly textButtonColor: Color;
  readonly sheetColor: Color;
  readonly accentSwatches: NAccentSwatches | null;
  /** The blur behind bars. */
  readonly blurSigma: number;
  readonly badgeColor: Color;
  readonly onBadgeColor: Color;
  /** The fill of stepper and progress rows; null means solid primary. */
  readonly progressGradient: LinearGradient | null;
  readonly iconTileSize: number;
  readonly showMascot: boolean;
  readonly success: Color;
  readonly warning: Color;
  readonly toastDuration: number;
  readonly shortDuration: number;
  readonly dangerGradient: LinearGradient | null;
  readonly dangerShadows: readonly BoxShadow[];
  readonly sparkColors: readonly Color[];
  /** In display order. */
  readonly brandColors: readonly Color[];
  readonly countdownColor: Color;
  /** Sparks a second from the countdown button. */
  readonly sparkRate: number;
  /**
   * Null counts as 0 when blended with a number.
   */
  readonly sparkIntensity: number | null;
  readonly railStretch: NRailStretch;
  readonly backdropGrid: NBackdropGrid;
}

export interface BoxDecoration {
  readonly radius: number;
  readonly color: Color | null;
  readonly border: BorderSide | null;
  readonly shadows: readonly BoxShadow[];
}

export interface BorderSide {
  readonly color: Color;
  readonly width: number;
}

/**
 * Maps each field to its own name if its type fits `T` and to `never` otherwise; indexing with all
 * the keys then leaves the union of fitting names. A nullable field such as `cardBorder` doesn't
 * fit `Color`, so it can't get into the lists below.
 */
type KeysOf<T> = { [K in keyof TokenFields]-?: TokenFields[K] extends T ? K : never }[keyof TokenFields];

/**
 * Plain numbers are accepted as colours here, so the compiler would also let a measure such as
 * `spaceS` into this list, where it would be mixed as a colour.
 */
const lerpedColors: readonly KeysOf<Color>[] = [
  ...(["barColor", "cardColor", "activeColor", "fieldFill", "borderColor", "textButtonColor", "sheetColor"] as const),
  ...(["badgeColor", "onBadgeColor", "success", "warning", "countdownColor"] as const),
];
/**
 * `toastDuration` and `shortDuration` are numbers too but aren't listed, so they switch half way
 * instead of passing through values in between.
 */
const lerpedNumbers: readonly KeysOf<number>[] = [
  ...(["spaceXs", "spaceS", "spaceM", "spaceL", "spaceXl", "radiusS", "radiusM", "radiusL"] as const),
  ...(["barHeight", "controlHeight", "buttonHeight", "borderWidth", "sheetRadius"] as const),
  ...(["blurSigma", "iconTileSize", "sparkRate"] as const),
];
const lerpedShadows: readonly KeysOf<readonly BoxShadow[]>[] = ["cardShadows", "actionShadows", "dangerShadows"];

/** What every component of the kit draws with: one set for each skin family in light and in dark. */
export class NTokens extends recordOf<TokenFields>() {
  /**
   * Both changes must be given. They are spread last and so win over the values of this set, where
   * `buildTokens` has put the neutral ones.
   */
  copyWith(changes: { backdropGrid: NBackdropGrid; railStretch: NRailStretch }): NTokens {
    return new NTokens({ ...this, ...changes });
  }

  /** A step on the way to other tokens. Values without steps in between change half way. */
  lerp(other: NTokens | null, t: number): NTokens {
    if (other === null) return this;
    // `t` isn't clamped: beyond 0 to 1 the numbers run past both ends. From nebula to aurora at
    // 0.25, `radiusL` goes from 16 towards 24 and gives 16 + 8 * 0.25 = 18.
    const mix = (a: number, b: number) => a + (b - a) * t;
    // The copy comes first because it settles every field that the steps below don't overwrite,
    // such as `surfaceStyle`, `cardBorder` and the nullable gradients. At exactly 0.5 these
    // already come from `other`.
    const fields: { -readonly [K in keyof TokenFields]: TokenFields[K] } = { ...(t >= 0.5 ? other : this) };
    for (const key of lerpedNumbers) fields[key] = mix(this[key], other[key]);
    for (const key of lerpedColors) fields[key] = mixColors(this[key], other[key], t);
    for (const key of lerpedShadows) fields[key] = lerpShadows(this[key], other[key], t);
    fields.brandGradient = lerpGradient(this.brandGradient, other.brandGradient, t);
    const [from, to] = [this.sparkIntensity, other.sparkIntensity];
    // With null on one side only, the intensity fades from or to 0: null to 0.9 gives 0.45 at half
    // way. Null on both sides stays null.
    fields.sparkIntensity = from === null && to === null ? null : mix(from ?? 0, to ?? 0);
    return new NTokens(fields);
  }

  /**
   * `fill` counts only for the "flat" style, where null leaves the box without a colour; the other
   * styles are filled with `cardColor`. The radius is the caller's choice and isn't checked
   * against the radii of this set.
   */
  cardDecoration(scheme: ColorScheme, radius: number, fill: Color | null = null): BoxDecoration {
    const box = { radius, color: this.cardColor, border: null, shadows: [] };
    switch (this.surfaceStyle) {
      case "flat":
        return { ...box, color: fill };
      case "card":
        return { ...box, shadows: this.cardShadows };
      case "outlined":
        return { ...box, border: { color: scheme.outline, width: this.borderWidth } };
      // `cardBorder` takes precedence here, and its null falls back to the scheme's fainter
      // outline colour. Glass is the one style that has both a border and shadows.
      case "glass":
        return {
          ...box,
          border: { color: this.cardBorder ?? scheme.outlineVariant, width: this.borderWidth },
          shadows: this.cardShadows,
        };
    }
  }

  /**
   * Unlike the glass case of `cardDecoration`, this ignores `cardBorder`. Null means that the
   * surface style isn't glass.
   */
  glassBorderSide(scheme: ColorScheme): BorderSide | null {
    return this.surfaceStyle === "glass" ? { color: scheme.outlineVariant, width: this.borderWidth } : null;
  }

  /** Whether a backdrop is drawn behind pages, which then leave their own background transparent. */
  get paintsBackdrop(): boolean {
    // Either is enough: a mono set has a plain backdrop, yet paints one once `copyWith` has given
    // it a visible grid.
    return this.backdropStyle !== "plain" || this.backdropGrid.isVisible;
  }
}

/** `card` and `bar` are the colours of the surface set from which the scheme was made. */
export function buildTokens(
  family: NStyle,
  brightness: Brightness,
  card: Color,
  scheme: ColorScheme,
  bar: Color,
): NTokens {
  const palette = currentPalette.value;
  const dark = brightness === "dark";
  // The palette must hold at least two action colours, since the assertion isn't checked at run
  // time. Further ones play no part in these two.
  const [action0, action1] = palette.gradientAction as [Color, Color];
  // Fixed colours rather than palette ones, so danger looks the same under every brand. Nebula and
  // aurora use it; mono has none.
  const dangerGradient: LinearGradient = {
    begin: [-1, -0.2],
    end: [1, 0.2],
    colors: [0xffff5a6e, 0xffe0304e],
    stops: null,
  };

  // Spread first in every family, so that whatever comes later can override it. What is left out
  // here, such as `sparkRate`, must be named by each family or the set doesn't compile.
  const shared = {
    family,
    barColor: bar,
    cardColor: card,
    brandGradient: horizontalGradient(palette.gradientBrand),
    success: dark ? 0xff4ade80 : 0xff16a34a,
    warning: dark ? 0xfffbbf24 : 0xffd97706,
    sparkColors: dark
      ? [0xffffffff, 0xffffe9a8, 0xffffc24a, 0xffff8a3d]
      : [0xffff9a1f, 0xffff6a3d, 0xfff2b01e, 0xffe8452c],
    brandColors: dark
      ? [0xffffffff, brandTinted(0xff9ec3ff), palette.secondary, palette.accent]
      : [palette.primary, palette.secondary, palette.accent, brandTinted(0xff5b6cff)],
    countdownColor: 0xffffffff,
    sparkIntensity: dark ? 0.9 : 0.45,
    toastDuration: 4000,
    shortDuration: 200,
    cardBorder: null,
    railStretch: noRailStretch,
    backdropGrid: NBackdropGrid.none,
  };
  /** What aurora and mono have in common. */
  const solid = {
    backdropStyle: "plain" as const,
    actionShadows: [],
    fieldFill: scheme.containerHigh,
    borderColor: scheme.outline,
    textButtonColor: palette.primary,
    sheetColor: scheme.container,
    accentSwatches: null,
    blurSigma: 0,
    badgeColor: scheme.error,
    onBadgeColor: scheme.onError,
    progressGradient: null,
    iconTileSize: 36,
    showMascot: false,
    dangerShadows: [],
  };

  // Every family returns and there is no default, so a family added to `NStyle` makes the compiler
  // ask for its case.
  switch (family) {
    // Doesn't take `solid`, so it has to name each of those fields itself. It is the only family
    // with accent swatches, a blur, shadows under actions and possibly the mascot.
    case "nebula":
      return new NTokens({
        ...shared,
        ...spaces(4, 8, 12, 16, 24),
        ...radii(8, 12, 16),
        ...heights(56, 44, 52),
        borderWidth: 1,
        surfaceStyle: "glass",
        cardShadows: [
          dark
            ? { x: 0, y: 10, blur: 30, color: 0x73000000 }
            : { x: 0, y: 10, blur: 28, color: withOpacity(action0, 0.1) },
        ],
        activeColor: dark ? brandTinted(0xff5e9bff) : action1,
        actionGradient: actionGradientFor(),
        backdropStyle: "space",
        sheetRadius: 24,
        actionShadows: [
          { x: 0, y: 8, blur: 24, color: withOpacity(palette.primary, 0.38) },
          { x: 0, y: 2, blur: 6, color: withOpacity(action1, 0.35) },
        ],
        fieldFill: dark ? withAlphaByte(palette.onDark, 18) : 0xd9ffffff,
        borderColor: brandTinted(dark ? 0x2eebf1fd : 0x383c50aa),
        textButtonColor: dark ? brandTinted(0xff5e9bff) : action0,
        sheetColor: brandTinted(dark ? 0xff09152e : 0xfffafbff),
        accentSwatches: accentSwatchesFor(dark),
        blurSigma: 24,
        badgeColor: palette.accent,
        onBadgeColor: palette.backgroundDark,
        progressGradient: horizontalGradient(palette.gradientBrand),
        iconTileSize: 44,
        showMascot: mascotEnabled.value,
        dangerGradient,
        dangerShadows: [{ x: 0, y: 10, blur: 28, color: withOpacity(0xffff5a6e, 0.42) }],
        sparkRate: 90,
      });
    // `solid` and the fields named here don't overlap: together with `shared` they complete the
    // set. The border width of 0 goes with the "card" style, which sets cards off by shadow alone.
    case "aurora":
      return new NTokens({
        ...shared,
        ...solid,
        ...spaces(5, 10, 14, 20, 30),
        ...radii(10, 16, 24),
        ...heights(56, 44, 52),
        borderWidth: 0,
        surfaceStyle: "card",
        cardShadows: [
          { x: 0, y: 1, blur: 2, color: dark ? 0x40000000 : withOpacity(palette.secondary, 0.06) },
          { x: 0, y: 6, blur: 20, color: dark ? 0x59000000 : withOpacity(palette.secondary, 0.07) },
        ],
        activeColor: palette.secondary,
        actionGradient: horizontalGradient([palette.primary, palette.secondary]),
        sheetRadius: 32,
        dangerGradient,
        sparkRate: 90,
      });
    // The null action gradient makes primary actions solid. On the way here from nebula
    // `sparkRate` sinks steadily, 90 to 45 at half way, while both gradients vanish at once at
    // that point.
    case "mono":
      return new NTokens({
        ...shared,
        ...solid,
        ...spaces(3, 6, 10, 14, 20),
        ...radii(4, 6, 8),
        ...heights(48, 38, 44),
        borderWidth: 0.5,
        surfaceStyle: "outlined",
        cardShadows: [],
        activeColor: scheme.onSurface,
        actionGradient: null,
        sheetRadius: 12,
        dangerGradient: null,
        sparkRate: 0,
      });
  }
}

/**
 * The names returned must be those of the token fields, as the result is spread into the set. All
 * parameters are numbers, so the compiler doesn't notice swapped ones: keep them from small to
 * large.
 */
function spaces(spaceXs: number, spaceS: number, spaceM: number, spaceL: number, spaceXl: number) {
  return { spaceXs, spaceS, spaceM, spaceL, spaceXl };
}

function radii(radiusS: number, radiusM: number, radiusL: number) {
  return { radiusS, radiusM, radiusL };
}

/**
 * The order is bar, control, button and not by size: 56, 44, 52 makes the button taller than the
 * control.
 */
function heights(barHeight: number, controlHeight: number, buttonHeight: number) {
  return { barHeight, controlHeight, buttonHeight };
}
