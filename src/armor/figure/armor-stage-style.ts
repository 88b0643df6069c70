import type { Color } from "../../base/color.ts";
import { themeOf } from "../../theme/app-theme.ts";
import type { BoxShadow } from "../../theme/box-shadow.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";

/** The card on which the armor's figure stands: a dark one also in a light theme. */
export interface ArmorStageStyle {
  /** From the light behind the figure outwards. */
  readonly centre: Color;
  readonly middle: Color;
  readonly edge: Color;
  /** How dark its corners are, from 0 to 1. */
  readonly vignette: number;
  /** How strongly the ground below the figure shines in the theme's colour, from 0 to 1. */
  readonly floorGlow: number;
  readonly radius: number;
  readonly shadows: readonly BoxShadow[];
}

const dark: ArmorStageStyle = {
  centre: 0xff17203a,
  middle: 0xff0b1122,
  edge: 0xff060912,
  vignette: 0,
  floorGlow: 0,
  radius: 14,
  shadows: [],
};

const light: ArmorStageStyle = {
  centre: 0xff33406a,
  middle: 0xff262f50,
  edge: 0xff1a2036,
  vignette: 0.38,
  floorGlow: 1,
  radius: 18,
  shadows: [{ x: 0, y: 18, blur: 34, spread: -22, color: 0x8c1a2036 }],
};

export function armorStageStyleOf(context: UiContext): ArmorStageStyle {
  return themeOf(context).brightness === "dark" ? dark : light;
}
