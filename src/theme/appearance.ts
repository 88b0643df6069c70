import { alphaOf, type Color, transparent } from "../base/color.ts";
import type { BrandPack } from "../brand/brand-pack.ts";

/** How far rails of items stretch when they are pulled beyond their end. */
export interface NRailStretch {
  readonly amount: number;
  readonly durationMs: number;
}

export type NBackdropGridKind = "none" | "dots" | "lines";

/** The fine pattern behind the content of pages. */
export class NBackdropGrid {
  static readonly none = new NBackdropGrid("none", 0, 0, transparent);

  readonly kind: NBackdropGridKind;
  /** Between two dots or lines. */
  readonly gap: number;
  /** The size of a dot or the width of a line. */
  readonly weight: number;
  readonly color: Color;

  constructor(kind: NBackdropGridKind, gap: number, weight: number, color: Color) {
    this.kind = kind;
    this.gap = gap;
    this.weight = weight;
    this.color = color;
  }

  get isVisible(): boolean {
    return this.kind !== "none" && this.gap >= 2 && this.weight > 0 && alphaOf(this.color) > 0;
  }
}

export interface NBackdropPreset {
  readonly light: NBackdropGrid;
  readonly dark: NBackdropGrid;
}

export const noRailStretch: NRailStretch = { amount: 0, durationMs: 0 };

const railStretches: ReadonlyMap<string, NRailStretch> = new Map([
  ["none", noRailStretch],
  ["elastic", { amount: 0.45, durationMs: 170 }],
]);

const backdrops: ReadonlyMap<string, NBackdropPreset> = new Map([
  ["none", { light: NBackdropGrid.none, dark: NBackdropGrid.none }],
  [
    "fine-dots",
    { light: new NBackdropGrid("dots", 3, 2, 0x0d000000), dark: new NBackdropGrid("dots", 3, 2, 0x0fffffff) },
  ],
]);

/** What a brand may add to the look of every skin. */
export class NAppearance {
  static readonly #made = new Map<string, NAppearance>();

  readonly railStretch: NRailStretch;
  readonly backdrop: NBackdropPreset;

  private constructor(railStretch: NRailStretch, backdrop: NBackdropPreset) {
    this.railStretch = railStretch;
    this.backdrop = backdrop;
  }

  /** The same names give the same object; unknown ones count as "none". */
  static fromNames(backdropName: string, railStretchName: string): NAppearance {
    const backdrop = backdrops.has(backdropName) ? backdropName : "none";
    const railStretch = railStretches.has(railStretchName) ? railStretchName : "none";
    const key = `${backdrop} ${railStretch}`;
    let appearance = NAppearance.#made.get(key);
    if (!appearance) {
      appearance = new NAppearance(railStretches.get(railStretch)!, backdrops.get(backdrop)!);
      NAppearance.#made.set(key, appearance);
    }
    return appearance;
  }

  static ofBrand(brand: BrandPack): NAppearance {
    return NAppearance.fromNames(brand.backdrop, brand.railStretch);
  }

  static get empty(): NAppearance {
    return NAppearance.fromNames("none", "none");
  }
}
