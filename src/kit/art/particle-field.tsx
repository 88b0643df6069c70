/*
 * Paints 140 small lights whose places and brightness follow from the time alone, so nothing is
 * carried from one picture to the next. The driver runs the animation, its value is turned into
 * milliseconds in `time`, and a change of `time` is the painter's signal to repaint.
 */
import { useLayoutEffect, useState } from "react";
import { alphaOf, type Color, cssColor, withOpacity } from "../../base/color.ts";
import { fullMotion } from "../../theme/motion.ts";
import type { NSkinTokens } from "../../theme/skins/skin-tokens.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { type Paint, Painter } from "../../toolkit/painter.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useAnimation } from "../../toolkit/use-animation.tsx";
import { useOwned } from "../../toolkit/use-value.ts";
import { LoopingAnimationDriver } from "./looping-animation-driver.ts";
import styles from "./particle-field.module.css";
import { randomSource } from "./random-source.ts";

const PLAY_MS = 15_000;
/** No more than some 30 pictures a second. */
const STEP_MS = 33;

/** Small lights that rise and twinkle for a while over a skin's backdrop, where it wants full motion. */
export function NParticleField({ skin }: { skin: NSkinTokens }) {
  return fullMotion(skin) && <RisingLights color={skin.star} />;
}

function RisingLights({ color }: { color: Color }) {
  const context = useUiContext();
  const animation = useAnimation({ durationMs: PLAY_MS });
  const driver = useOwned(() => new LoopingAnimationDriver(animation, { budgetMs: PLAY_MS, restValue: 1 }));
  const [time] = useState(() => new ValueNotifier(0));
  // Declared before the effect that enables the driver: effects run in the order written, so the
  // subscription is in place when the animation starts.
  useLayoutEffect(
    () =>
      animation.subscribe(() => {
        const now = animation.value * PLAY_MS;
        // Small changes are skipped, but one that arrives when the animation has stopped always
        // passes, or the field could rest on an outdated picture. The absolute difference also
        // lets the jump back to 0 through when the loop starts over.
        if (!animation.isAnimating || Math.abs(now - time.value) >= STEP_MS) time.value = now;
      }),
    [animation, time],
  );
  useLayoutEffect(() => driver.setEnabled(context), [driver, context]);
  return <Painter className={styles.field} inputs={[color]} repaint={time} paint={paintLights(color, time)} />;
}

interface NBackdropParticle {
  /** Places as shares of the field. */
  readonly x: number;
  readonly y: number;
  readonly radius: number;
  /**
   * Units of the 900 high field per sixtieth of a second: at 0.1 a light rises 90 in 15 seconds.
   */
  readonly speed: number;
  readonly phase: number;
}

/**
 * The fixed seed gives the same field each time. The numbers are drawn in the order of the
 * properties, so reordering them changes every light.
 */
const particles: readonly NBackdropParticle[] = (() => {
  const random = randomSource(7);
  return Array.from({ length: 140 }, () => ({
    x: random(),
    y: random(),
    radius: 0.3 + 1.4 * random(),
    speed: 0.02 + 0.12 * random(),
    phase: 6.28 * random(),
  }));
})();

/** Draws the lights, whose places and speeds are meant for a field of 1440 × 900, on one of any size. */
function paintLights(color: Color, time: ValueNotifier<number>): Paint {
  return (canvas, { width, height }) => {
    const scale = Math.max(width / 1440, height / 900);
    for (const { x, y, radius, speed, phase } of particles) {
      // The remainder of a negative number is negative in JavaScript, hence the second one: 45
      // less 90 is -45, which becomes 855, and the light comes in again from below.
      const risen = (((y * 900 - speed * time.value * 0.06) % 900) + 900) % 900;
      // Swings between 0.25 and 0.8, so no light goes out entirely.
      const twinkle = (Math.sin(time.value / 900 + phase) * 0.5 + 0.5) * 0.55 + 0.25;
      canvas.fillStyle = cssColor(withOpacity(color, (alphaOf(color) / 255) * twinkle));
      canvas.beginPath();
      canvas.arc(x * width, (risen * height) / 900, Math.min(Math.max(radius * scale, 0.6), 1.6), 0, 2 * Math.PI);
      canvas.fill();
    }
  };
}
