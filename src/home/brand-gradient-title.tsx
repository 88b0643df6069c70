/*
 * Puts a left-to-right gradient behind a text, with colours that depend on the current palette and
 * the theme's brightness.
 */
import { cssColor } from "../base/color.ts";
import { currentPalette, readableOnBrand } from "../brand/brand-palette.ts";
import { useTheme } from "../kit/use-theme.tsx";
import type { Brightness } from "../toolkit/device-facts.ts";
import { useValue } from "../toolkit/use-value.ts";
import styles from "./brand-gradient-title.module.css";

/** A name in the brand's colours, in the font of what surrounds it. */
export function BrandGradientTitle({ text }: { text: string }) {
  const { brightness } = useTheme();
  const palette = useValue(currentPalette);
  const colors = titleColors(palette, brightness).map(cssColor);
  return (
    <span className={styles.title} style={{ backgroundImage: `linear-gradient(to right, ${colors.join(", ")})` }}>
      {text}
    </span>
  );
}

function titleColors(palette: typeof currentPalette.value, brightness: Brightness) {
  const { isDefault, gradientBrand, gradientAction } = palette;
  if (brightness === "dark") {
    // The default palette's brand colours are used unchanged on dark; those of another palette go
    // through readableOnBrand one by one.
    return isDefault ? gradientBrand : gradientBrand.map((color) => readableOnBrand(palette, color));
  }
  // On light, the default palette keeps just the middle colour of its action gradient, between two
  // fixed ones.
  return isDefault ? [0xff2b5fd6, gradientAction[1]!, 0xff9b3dc0] : gradientAction;
}
