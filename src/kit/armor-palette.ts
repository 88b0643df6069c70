import type { Color } from "../base/color.ts";
import { themeOf } from "../theme/app-theme.ts";
import type { UiContext } from "../toolkit/ui-context.ts";

/**
 * Colours that mean the same in every skin: violet is noise, cyan a common value, grey the real one, and orange warns,
 * mostly that real values get out. An ink is written on the wash of its colour.
 */
export interface ArmorPalette {
  readonly violet: Color;
  readonly violetInk: Color;
  readonly violetWash: Color;
  readonly cyan: Color;
  readonly cyanInk: Color;
  readonly cyanWash: Color;
  readonly grey: Color;
  readonly greyInk: Color;
  readonly greyWash: Color;
  readonly orange: Color;
  readonly orangeWash: Color;
  readonly orangeLine: Color;
}

const dark: ArmorPalette = {
  violet: 0xff8b7cff,
  violetInk: 0xffb9acff,
  violetWash: 0x298b7cff,
  cyan: 0xff1fc2db,
  cyanInk: 0xff67e3f3,
  cyanWash: 0x241fc2db,
  grey: 0xff56657f,
  greyInk: 0xff94a3b8,
  greyWash: 0x1f94a3b8,
  orange: 0xfffb923c,
  orangeWash: 0x1ffb923c,
  orangeLine: 0x52fb923c,
};

const light: ArmorPalette = {
  violet: 0xff7c5cff,
  violetInk: 0xff5b3fd9,
  violetWash: 0x1f7c5cff,
  cyan: 0xff0ea5c6,
  cyanInk: 0xff0e7490,
  cyanWash: 0x1f0ea5c6,
  grey: 0xffa3aec2,
  greyInk: 0xff64748b,
  greyWash: 0x1f94a3b8,
  orange: 0xffc2410c,
  orangeWash: 0x1aea580c,
  orangeLine: 0x47ea580c,
};

export function armorPaletteOf(context: UiContext): ArmorPalette {
  return themeOf(context).brightness === "dark" ? dark : light;
}
