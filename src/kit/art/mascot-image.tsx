/*
 * Shows the brand's character for a mood, or the brand's logo when the theme's tokens turn the
 * character off. NMascotImage works out the glow's colours as CSS variables, builds the still
 * picture, and either shows it directly or hands it to the animation as its fallback. The still
 * picture finds its file through a table of words and asks for it at the screen's pixel ratio.
 */
import { type CSSProperties, useMemo } from "react";
import { cssColor, withOpacity } from "../../base/color.ts";
import { BrandLogo } from "../../brand/brand-logo-view.tsx";
import { themeOf } from "../../theme/app-theme.ts";
import { animationsAllowed } from "../../theme/motion.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { pictureAt } from "../../toolkit/picture-cache.ts";
import { Picture } from "../../toolkit/pictures.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useSelected } from "../../toolkit/use-value.ts";
import { useTheme } from "../use-theme.tsx";
import { NMascotAnimation } from "./mascot-animation.tsx";
import { moodSegments, type NMascotMood } from "./mascot-animation-state.ts";
import styles from "./mascot-image.module.css";

/**
 * Moods may share a picture: thinking shows the curious one. The Record type makes a mood without
 * an entry a compile error.
 */
const pictureWords: Readonly<Record<NMascotMood, string>> = {
  normal: "default",
  happy: "happy",
  curious: "curious",
  proud: "proud",
  thinking: "curious",
  sleepy: "sleepy",
  surprised: "surprised",
};

/**
 * The brand's character in a mood, `size` high, on a soft glow; its mark where the brand shows no character.
 * With `animate` it moves for a while, if the mood has a movement.
 */
export function NMascotImage({ mood, size, animate = false }: { mood: NMascotMood; size: number; animate?: boolean }) {
  const context = useUiContext();
  const { brightness, colors, tokens } = useTheme();
  // The result is unused: the call is here so that a change of reduced motion renders this again
  // and mascotAnimates is asked anew. It stands before the early return because hooks must run in
  // the same order on each render.
  useSelected(deviceFacts, (facts) => facts.value.reducedMotion);
  if (!tokens.showMascot) return <BrandLogo size={size * 0.6} />;
  const { primary, secondary } = colors;
  const glow = brightness === "dark" ? withOpacity(secondary, 0.45) : withOpacity(primary, 0.35);
  // The box is larger than the character, which leaves room for the glow: a size of 100 gives 140
  // by 120 pixels.
  const look = {
    width: 1.4 * size,
    height: 1.2 * size,
    "--glow": cssColor(glow),
    "--halo": cssColor(withOpacity(primary, 0.12)),
    "--rim": cssColor(withOpacity(primary, 0)),
  } as CSSProperties;
  const still = <NMascotStill mood={mood} size={size} />;
  const moves = animate && moodSegments[mood] !== undefined && mascotAnimates(context);
  return (
    <span className={styles.mascot} style={look} aria-hidden="true">
      {moves ? <NMascotAnimation mood={mood} size={size} fallback={still} /> : still}
    </span>
  );
}

/** Whether the character and its kin may move here. */
export function mascotAnimates(context: UiContext): boolean {
  return themeOf(context).tokens.showMascot && animationsAllowed();
}

export function NMascotStill({ mood, size }: { mood: NMascotMood; size: number }) {
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const word = pictureWords[mood];
  // Rounded up to whole pixels, so the request never falls below what the screen shows: 45 at a
  // ratio of 1.5 is 67.5, which becomes 68.
  const pixels = Math.ceil(size * pixelRatio);
  const source = useMemo(() => {
    const address = new URL(`../../../assets/brand/mascot-${word}.png`, import.meta.url).href;
    return pictureAt(address);
  }, [word]);
  return <Picture source={source} cover={{ width: 1, height: pixels }} style={{ width: "auto", height: size }} />;
}
