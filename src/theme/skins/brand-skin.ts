/*
 * Gives a skin's table of CSS values the hues of another palette, keeping its keys. Texts go
 * through `rotateText`, which turns a value that is one hex colour, or the six-digit hex and rgb
 * colours inside a longer one. The accent entries are spread in last, because they come straight
 * from the palette and must replace the turned ones.
 */
import {
  blueOf,
  type Color,
  colorOf,
  cssColor,
  fromHsl,
  greenOf,
  redOf,
  toHsl,
  withOpacity,
} from "../../base/color.ts";
import { brandHueOffset, defaultPalette, type NBrandPalette } from "../../brand/brand-palette.ts";
import { parseHexColor } from "./css-values.ts";
import type { SkinProperties, SkinValue } from "./skin-table.ts";

/**
 * The skin in the colours of another brand: every hue turns with the brand's, what means success or danger
 * stays, and the accents become the brand's own. For the default brand it is the same object.
 */
export function applyBrandToSkin(palette: NBrandPalette, properties: SkinProperties): SkinProperties {
  if (palette.primary === defaultPalette.primary) return properties;
  const offset = brandHueOffset(palette);
  const rotated = (color: Color): Color => {
    const hsl = toHsl(color);
    // Hue 300 with an offset of 90 gives 390 and wraps to 30.
    return fromHsl({ ...hsl, hue: (hsl.hue + offset) % 360 });
  };
  // Numbers pass unchanged, and so do keys with one of these words anywhere in them.
  const entries = Object.entries(properties).map(([key, value]): [string, SkinValue] =>
    typeof value !== "string" || /ok|danger|warn|close/.test(key) ? [key, value] : [key, rotateText(value, rotated)],
  );
  const gradient = palette.gradientBrand.map((color) => cssColor(color)).join(",");
  return {
    ...Object.fromEntries(entries),
    "--acc": cssColor(palette.primary),
    "--acc-text": cssColor(palette.primary),
    "--acc-soft": cssColor(withOpacity(palette.primary, 0.15)),
    "--acc-grad": `linear-gradient(135deg,${gradient})`,
    "--glow": cssColor(withOpacity(palette.primary, 0.35)),
    "--on-acc": "#ffffff",
  };
}

function rotateText(text: string, rotated: (color: Color) => Color): string {
  // A value that is a single colour may have three or eight digits, which the search below doesn't
  // match.
  const whole = text.startsWith("#") ? parseHexColor(text.slice(1)) : null;
  if (whole !== null) return cssColor(rotated(whole));
  return text
    .replace(/#[0-9a-fA-F]{6}\b/g, (hex) => cssColor(rotated(parseHexColor(hex.slice(1))!)))
    .replace(
      /rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*(?:,\s*([\d.]+)\s*)?\)/g,
      (_, red: string, green: string, blue: string, alpha = "1") => {
        // The alpha is written back from the text, so `.5` becomes `0.5` without being rounded to
        // a byte.
        const color = rotated(colorOf(Number(red), Number(green), Number(blue)));
        return `rgba(${redOf(color)},${greenOf(color)},${blueOf(color)},${Number(alpha)})`;
      },
    );
}
