import type { BrandPack } from "../base/brand-pack.ts";
import { alphaOf, type Color, transparent } from "../base/color.ts";

/** How far rails of items stretch when they are pulled beyond their end. */
export interface NRailStretch {
  readonly amount: number;
  readonly durationMs: number;
}

export type NBackdropGridKind = "none" | "dots" | "lines";

/** The fine pattern behind the content of pages. */
export interface NBackdropGrid {
  readonly kind: NBackdropGridKind;
  /** Between two dots or lines. */
  readonly gap: number;
  /** The size of a dot or the width of a line. */
  readonly weight: number;
  readonly color: Color;
}

/** What a brand may add to the look of every skin. */
export interface NAppearance {
  readonly railStretch: NRailStretch;
  readonly backdrop: { readonly light: NBackdropGrid; readonly dark: NBackdropGrid };
}

export const noRailStretch: NRailStretch = { amount: 0, durationMs: 0 };
export const noBackdropGrid: NBackdropGrid = { kind: "none", gap: 0, weight: 0, color: transparent };

const railStretches: ReadonlyMap<string, NRailStretch> = new Map([
  ["none", noRailStretch],
  ["elastic", { amount: 0.45, durationMs: 170 }],
]);

const backdrops: ReadonlyMap<string, NAppearance["backdrop"]> = new Map([
  ["none", { light: noBackdropGrid, dark: noBackdropGrid }],
  [
    "fine-dots",
    {
      light: { kind: "dots", gap: 3, weight: 2, color: 0x0d000000 },
      dark: { kind: "dots", gap: 3, weight: 2, color: 0x0fffffff },
    },
  ],
]);

const appearances = new Map<string, NAppearance>();

/** The same names give the same object; unknown ones count as "none". */
export function appearanceFromNames(backdropName: string, railStretchName: string): NAppearance {
  const backdrop = backdrops.has(backdropName) ? backdropName : "none";
  const railStretch = railStretches.has(railStretchName) ? railStretchName : "none";
  const key = `${backdrop} ${railStretch}`;
  let appearance = appearances.get(key);
  if (!appearance) {
    appearance = { railStretch: railStretches.get(railStretch)!, backdrop: backdrops.get(backdrop)! };
    appearances.set(key, appearance);
  }
  return appearance;
}

export const emptyAppearance = appearanceFromNames("none", "none");

export function appearanceOfBrand(brand: BrandPack): NAppearance {
  return appearanceFromNames(brand.backdrop, brand.railStretch);
}

export function isGridVisible(grid: NBackdropGrid): boolean {
  return grid.kind !== "none" && grid.gap >= 2 && grid.weight > 0 && alphaOf(grid.color) > 0;
}
