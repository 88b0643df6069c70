/*
 * Draws a burning fuse, its sparks and a closing shine around a button. The burst keeps the
 * outline, the progress and the spark pool; the component lays an oversized canvas over the
 * button, and the paint function reads the burst anew at each repaint. Theme values are gathered
 * during render and handed to plain paint functions, which pass drawing state along on the same
 * canvas and so must set or reset alpha and blending in order. The shine is separate: it maps one
 * celebration value to styles of the button and of a light band.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { type Color, cssColor, withOpacity } from "../../base/color.ts";
import type { AnimationController } from "../../toolkit/animation-controller.ts";
import { easeInOut, easeOut } from "../../toolkit/curves.ts";
import { type Paint, Painter } from "../../toolkit/painter.tsx";
import { useMotion } from "../../toolkit/use-animation.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./countdown-fuse-view.module.css";
import { FUSE_DISTANCE, type NParticleBurst } from "./particle-burst.ts";

/** How far from the button sparks can be seen. */
const REACH = 160;
const TRAIL = 70;
/**
 * One stroke can have only one opacity, so the fading trail is drawn in short pieces, at most 18
 * for a length of 70.
 */
const TRAIL_STEP = 4;

/** Draws the fuse and its sparks around and over `children`, without taking presses. */
export function NFusePainter(props: { burst: NParticleBurst; counting: boolean; children: ReactNode }) {
  const { burst, counting } = props;
  const { brightness, colors, tokens } = useTheme();
  const button = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLDivElement>(null);

  // The canvas has `position: fixed`, so that it can't make anything scroll. Some ancestors, such as those with a
  // transform, then replace the window as its frame: so it is moved by the distance that is measured on the screen.
  useLayoutEffect(() => {
    // Corrects the position by the measured error instead of computing it, so it works whatever
    // frame the canvas is placed in. If the button is at 300 and the canvas at 0, x is 300 - 160 -
    // 0 = 140 and is added to the current offset, which counts as 0 while it is unset.
    const follow = () => {
      const target = button.current!.getBoundingClientRect();
      const { style } = canvas.current!;
      const own = canvas.current!.getBoundingClientRect();
      const [x, y] = [target.left - REACH - own.left, target.top - REACH - own.top];
      // Errors up to half a pixel are left alone, so that rounding doesn't cause a new style at
      // every call.
      if (Math.abs(x) > 0.5) style.left = `${(Number.parseFloat(style.left) || 0) + x}px`;
      if (Math.abs(y) > 0.5) style.top = `${(Number.parseFloat(style.top) || 0) + y}px`;
      style.width = `${target.width + 2 * REACH}px`;
      style.height = `${target.height + 2 * REACH}px`;
    };
    follow();
    const observer = new ResizeObserver(follow);
    observer.observe(button.current!);
    // The observer reports only changes of size. Following the burst too lets the canvas catch up
    // when the button has moved without being resized.
    const unsubscribe = burst.subscribe(follow);
    return () => {
      observer.disconnect();
      unsubscribe();
    };
  }, [burst]);

  // `sparksOn` decides between the glowing tip and a plain dot. Without a spark intensity the glow
  // is 0, which makes the halo invisible but leaves the core of the tip.
  const look: FuseLook = {
    fuse: colors.error,
    sparks: tokens.sparkColors,
    tip: tokens.countdownColor,
    dark: brightness === "dark",
    glow: tokens.sparkIntensity ?? 0,
    radius: tokens.radiusM + FUSE_DISTANCE,
    sparksOn: tokens.sparkRate > 0,
  };
  return (
    <div ref={button} className={styles.button}>
      {props.children}
      <div ref={canvas} className={styles.canvas}>
        <Painter paint={paintFuse(burst, look, counting)} inputs={[burst, counting, tokens, colors]} repaint={burst} />
      </div>
    </div>
  );
}

interface FuseLook {
  readonly fuse: Color;
  readonly sparks: readonly Color[];
  readonly tip: Color;
  readonly dark: boolean;
  readonly glow: number;
  readonly radius: number;
  readonly sparksOn: boolean;
}

/**
 * The colours are converted once for each call, outside the returned function, so repaints reuse
 * the strings.
 */
function paintFuse(burst: NParticleBurst, look: FuseLook, counting: boolean): Paint {
  const sparks = look.sparks.map(cssColor);
  const fuse = cssColor(withOpacity(look.fuse, look.dark ? 0.85 : 0.9));
  return (canvas, { width, height }) => {
    // Takes the margins off again to get the button's size: a canvas of 520 by 368 belongs to a
    // button of 200 by 48. This comes first because all that follows measures along the outline.
    burst.ensureOutline(width - 2 * REACH, height - 2 * REACH, look.radius);
    if (burst.length === 0) return;
    // From here on the origin is the button's top left corner, and negative coordinates reach into
    // the margin.
    canvas.translate(REACH, REACH);
    canvas.lineCap = "round";
    if (counting) {
      canvas.strokeStyle = fuse;
      canvas.lineWidth = 2.5;
      canvas.beginPath();
      // Only the unburnt rest is drawn: at progress 0.25 and length 400 it runs from 100 to 400.
      burst.fuseTail(canvas, burst.progress * burst.length, burst.length);
      canvas.stroke();
      if (look.sparksOn) paintTip(canvas, burst, look, sparks);
      else {
        const tip = burst.pointAt(burst.progress * burst.length);
        dot(canvas, tip.x, tip.y, 3, cssColor(look.fuse));
      }
    }
    // Doesn't depend on `counting`, so sparks that still live after the countdown are drawn to
    // their end.
    if (burst.live > 0) paintSparks(canvas, burst, sparks, look.dark);
  };
}

/**
 * Expects at least three spark colours, and the origin already moved to the button's corner.
 */
function paintTip(
  canvas: CanvasRenderingContext2D,
  burst: NParticleBurst,
  look: FuseLook,
  sparks: readonly string[],
): void {
  const end = burst.progress * burst.length;
  canvas.strokeStyle = sparks[2]!;
  canvas.lineWidth = 2;
  // With the tip at 100 the pieces start at 30, 34 and so on up to 98, and the last is cut off at
  // 100. Near the beginning the trail is shorter, as it can't start before 0.
  for (let start = Math.max(end - TRAIL, 0); start < end; start += TRAIL_STEP) {
    // Rises towards the tip: 0 at 70 behind it, about 0.53 at 2 behind it.
    canvas.globalAlpha = (1 - (end - start) / TRAIL) * 0.55;
    canvas.beginPath();
    burst.fuseTail(canvas, start, Math.min(start + TRAIL_STEP, end));
    canvas.stroke();
  }
  const { x, y } = burst.pointAt(end);
  const radius = 18 * burst.flicker;
  const glow = canvas.createRadialGradient(x, y, 0, x, y, radius);
  glow.addColorStop(0, cssColor(withOpacity(look.tip, 0.95)));
  glow.addColorStop(0.25, look.dark ? sparks[1]! : sparks[0]!);
  glow.addColorStop(1, cssColor(withOpacity(look.tip, 0)));
  canvas.globalAlpha = look.glow;
  canvas.globalCompositeOperation = look.dark ? "lighter" : "source-over";
  dot(canvas, x, y, radius, glow);
  // The core must be opaque and unblended, so the halo's settings end before it is drawn.
  canvas.globalAlpha = 1;
  canvas.globalCompositeOperation = "source-over";
  dot(canvas, x, y, 2.5, cssColor(look.tip));
}

function paintSparks(
  canvas: CanvasRenderingContext2D,
  burst: NParticleBurst,
  colors: readonly string[],
  dark: boolean,
): void {
  canvas.globalCompositeOperation = dark ? "lighter" : "source-over";
  for (const spark of burst.pool) {
    if (!spark.active) continue;
    // This is the quotient of `life` and `maxLife`. Opacity is full from 0.625 upwards; at 0.25 it
    // is 0.4.
    const age = spark.life / spark.maxLife;
    canvas.globalAlpha = Math.min(1, 1.6 * age);
    canvas.strokeStyle = colors[spark.colorIndex]!;
    canvas.lineWidth = spark.width;
    canvas.beginPath();
    canvas.moveTo(spark.x, spark.y);
    // The streak points back along the path: a horizontal speed of 200 gives a tail of 7 pixels.
    canvas.lineTo(spark.x - 0.035 * spark.vx, spark.y - 0.035 * spark.vy);
    canvas.stroke();
    if (!spark.special || age >= 0.5) continue;
    // Special sparks get a small cross below one half, with arms under 3.5 pixels that shrink
    // along with `age`.
    const arm = 7 * age;
    canvas.lineWidth = 1;
    canvas.beginPath();
    canvas.moveTo(spark.x - arm, spark.y);
    canvas.lineTo(spark.x + arm, spark.y);
    canvas.moveTo(spark.x, spark.y - arm);
    canvas.lineTo(spark.x, spark.y + arm);
    canvas.stroke();
  }
  canvas.globalAlpha = 1;
  canvas.globalCompositeOperation = "source-over";
}

function dot(
  canvas: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  fill: string | CanvasGradient,
): void {
  canvas.fillStyle = fill;
  canvas.beginPath();
  canvas.arc(x, y, radius, 0, 2 * Math.PI);
  canvas.fill();
}

/**
 * Grows from 0.96 to 1.025 in the first 60 percent, then settles at exactly 1, so dropping the
 * transform afterwards causes no jump.
 */
const ringOut = (part: number) =>
  part < 0.6 ? 0.96 + 0.065 * easeOut(part / 0.6) : 1.025 - 0.025 * easeInOut((part - 0.6) / 0.4);

/** At the end of the countdown the button bounces and a band of light crosses it. */
export function NCountdownShinePainter(props: { celebration: AnimationController; children: ReactNode }) {
  const { celebration, children } = props;
  const button = useRef<HTMLDivElement>(null);
  const band = useRef<HTMLDivElement>(null);
  useMotion(button, celebration, (value) => (value < 0.55 ? { transform: `scale(${ringOut(value / 0.55)})` } : {}));
  // The band travels from -120% to 260% of its own width. At 1, where the celebration also rests,
  // it is hidden.
  useMotion(band, celebration, (value) =>
    value < 1 ? { transform: `skewX(-18deg) translateX(${(1.9 * easeOut(value) - 0.6) * 200}%)` } : { opacity: 0 },
  );
  return (
    <div ref={button} className={styles.bouncing}>
      {children}
      <div className={styles.shine}>
        <div ref={band} className={styles.band} />
      </div>
    </div>
  );
}
