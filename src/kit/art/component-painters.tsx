import { useRef } from "react";
import { type Color, cssColor, mixColors, withOpacity } from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import { GradientFill } from "../../theme/theme-provider.tsx";
import type { ValueListenable } from "../../toolkit/change-notifier.ts";
import { Painter } from "../../toolkit/painter.tsx";
import { useMotion } from "../../toolkit/use-animation.tsx";
import styles from "./component-painters.module.css";

/** Draws a dashed outline along the edges of its parent, which marks an empty place or one that can be moved. */
export function NDashedBorderPainter({ color, radius }: { color: Color; radius: number }) {
  return (
    <svg className={styles.dashed} aria-hidden="true">
      <rect x="0.75" y="0.75" rx={radius} stroke={cssColor(color)} />
    </svg>
  );
}

/** A ring that is filled from the top, clockwise, up to `fraction`. */
export function NUsageRingPainter(props: {
  fraction: number;
  trackColor: Color;
  colors: readonly Color[];
  className?: string;
}) {
  const { fraction, trackColor, colors, className } = props;
  return (
    <Painter
      className={className}
      inputs={[fraction, trackColor, colors]}
      paint={(canvas, { width, height }) => {
        const side = Math.min(width, height);
        const line = 0.075 * side;
        const [x, y, radius, top] = [width / 2, height / 2, (side - line) / 2, -Math.PI / 2];
        canvas.lineWidth = line;
        canvas.strokeStyle = cssColor(trackColor);
        canvas.beginPath();
        canvas.arc(x, y, radius, 0, 2 * Math.PI);
        canvas.stroke();
        if (!(fraction > 0)) return;
        // The round cap reaches back over the start, where the gradient's end must not show.
        const sweep = canvas.createConicGradient(top - line / 2 / radius, x, y);
        const last = Math.max(colors.length - 1, 1);
        colors.forEach((color, i) => {
          sweep.addColorStop(i / last, cssColor(color));
        });
        canvas.strokeStyle = sweep;
        canvas.lineCap = "round";
        canvas.beginPath();
        canvas.arc(x, y, radius, top, top + Math.min(fraction, 1) * 2 * Math.PI);
        canvas.stroke();
      }}
    />
  );
}

/** The glowing edge of a dark planet that rises from the bottom of its box. */
export function NHorizonGlowPainter(props: { background: Color; colors: readonly Color[]; className?: string }) {
  const { background, colors, className } = props;
  return (
    <Painter
      className={className}
      inputs={[background, colors]}
      paint={(canvas, { width, height }) => {
        const [first, last] = [colors[0]!, colors.at(-1)!];
        const sky = canvas.createLinearGradient(0, 0, 0, height);
        sky.addColorStop(0, cssColor(background));
        sky.addColorStop(1, cssColor(mixColors(background, first, 0.06)));
        canvas.fillStyle = sky;
        canvas.fillRect(0, 0, width, height);
        const planet = (color: Color, blur: number, smaller = 0) => {
          canvas.filter = blur > 0 ? `blur(${blur}px)` : "none";
          canvas.fillStyle = cssColor(color);
          canvas.beginPath();
          const [x, y] = [width - smaller, 0.8 * width - smaller];
          canvas.ellipse(width / 2, 0.86 * height + 0.8 * width, x, y, 0, 0, 2 * Math.PI);
          canvas.fill();
        };
        planet(withOpacity(last, 0.55), 0.18 * height);
        planet(withOpacity(first, 0.85), 0.05 * height);
        planet(background, 0, 1.5);
      }}
    />
  );
}

const lightBand: LinearGradient = {
  begin: [-0.906, -0.423],
  end: [0.906, 0.423],
  colors: [0x00ffffff, 0x00ffffff, 0x80ffffff, 0x00ffffff, 0x00ffffff],
  stops: [0, 0.3, 0.48, 0.62, 1],
};

/** A soft light over a coloured tile; while `intro` runs from 0 to 1, a bright band crosses it. */
export function NEntryGlossPainter({ radius, intro }: { radius: number; intro: ValueListenable<number> }) {
  const band = useRef<HTMLDivElement>(null);
  useMotion(band, intro, (progress) =>
    progress > 0 && progress < 1 ? { transform: `translateX(${(2.6 * progress - 1.3) * 100}%)` } : { opacity: 0 },
  );
  return (
    <div className={styles.gloss} style={{ borderRadius: radius }} aria-hidden="true">
      <div ref={band} className={styles.band}>
        <GradientFill gradient={lightBand} className={styles.band} />
      </div>
    </div>
  );
}
