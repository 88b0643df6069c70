import { type CSSProperties, type ReactNode, useMemo } from "react";
import { type Color, cssColor } from "../../base/color.ts";
import { type ArmorPalette, armorPaletteOf } from "../../kit/armor-palette.ts";
import { skinTokensOf } from "../../theme/app-theme.ts";
import type { NSkinTokens } from "../../theme/skins/skin-tokens.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./armor-colors.module.css";

const skinColors = {
  text: "text",
  text2: "text-2",
  text3: "text-3",
  accent: "accent",
  accentText: "accent-text",
  accentSoft: "accent-soft",
  onAccent: "on-accent",
  glass: "glass",
  glassBorder: "glass-border",
  segmentBackground: "segment",
  segmentOn: "segment-on",
  segmentOnText: "segment-on-text",
  inputBorder: "input-border",
  sideBorder: "line",
  ok: "ok",
} as const satisfies Partial<Record<keyof NSkinTokens, string>>;

/** Gives the colours of skin and armor to the style sheets below, as `--skin-text-2` and `--armor-violet-ink`, and the text size. */
export function ArmorColors({ className, children }: { className?: string; children: ReactNode }) {
  const context = useUiContext();
  const skin = skinTokensOf(context);
  const palette = armorPaletteOf(context);
  const style = useMemo(() => variablesOf(skin, palette), [skin, palette]);
  return (
    <div className={`${styles.colors} ${className ?? ""}`} style={style}>
      {children}
    </div>
  );
}

function variablesOf(skin: NSkinTokens, palette: ArmorPalette): CSSProperties {
  const variables: Record<string, string> = {
    "--skin-radius-card": `${skin.radiusCard}px`,
    "--skin-radius-pill": `${skin.radiusPill}px`,
  };
  for (const [key, name] of Object.entries(skinColors) as [keyof typeof skinColors, string][]) {
    variables[`--skin-${name}`] = cssColor(skin[key]);
  }
  for (const [name, color] of Object.entries(palette) as [string, Color][]) {
    variables[`--armor-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`] = cssColor(color);
  }
  return variables as CSSProperties;
}
