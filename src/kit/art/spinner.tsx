/*
 * Paints a full ring with a coloured arc over it, and turns the element that holds the painting
 * instead of redrawing the arc at each angle. One turn takes 2 seconds, so the time allowed is
 * enough for ten.
 */
import { useRef } from "react";
import { type Color, cssColor } from "../../base/color.ts";
import { type Paint, Painter } from "../../toolkit/painter.tsx";
import { useTheme } from "../use-theme.tsx";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./spinner.module.css";

/** The part of the circle that turns. */
const ARC = 3.7699;

/** A turning arc in the brand's colours, for up to 20 seconds; then it rests and says so. */
export function NSpinner(props: { size: number; onTimeout?: (() => void) | undefined; label?: string }) {
  // Without a label, or with an empty one, the spinner is hidden from screen readers.
  const { size, onTimeout, label } = props;
  const element = useRef<HTMLSpanElement>(null);
  const { colors: scheme, tokens } = useTheme();
  const [track, { colors }] = [scheme.outlineVariant, tokens.brandGradient];
  useBoundedMotion(element, { keyframes: { rotate: ["0turn", "1turn"] }, periodMs: 2000, budgetMs: 20_000 }, onTimeout);
  return (
    <span
      ref={element}
      className={styles.spinner}
      style={{ width: size, height: size }}
      role="progressbar"
      aria-label={label}
      aria-hidden={!label}
    >
      <Painter paint={paintSpinner(track, colors)} inputs={[track, colors]} />
    </span>
  );
}

function paintSpinner(track: Color, colors: readonly Color[]): Paint {
  return (canvas, { width, height }) => {
    const side = Math.min(width, height);
    const line = side / 8;
    // A stroke lies half outside its radius, so the radius is shortened to keep it in the box: a
    // side of 80 gives a line of 10 and a radius of 35, which reaches 40.
    const [x, y, radius] = [width / 2, height / 2, (side - line) / 2];
    canvas.lineWidth = line;
    canvas.strokeStyle = cssColor(track);
    canvas.beginPath();
    canvas.arc(x, y, radius, 0, 2 * Math.PI);
    canvas.stroke();
    // The round caps reach over both ends, where the gradient must not begin anew.
    const cap = line / 2 / radius;
    const sweep = canvas.createConicGradient(-cap, x, y);
    // Turns an angle on the arc into a share of the gradient, which starts one cap earlier. With a
    // cap of 0.143 the colours run from about 0.023 to 0.623, and each cap keeps the colour of its
    // end.
    const place = (angle: number) => (angle + cap) / (2 * Math.PI);
    colors.forEach((color, i) => {
      // The lower limit of 1 avoids dividing zero by zero when there is a single colour.
      sweep.addColorStop(place((ARC * i) / Math.max(colors.length - 1, 1)), cssColor(color));
    });
    canvas.strokeStyle = sweep;
    canvas.lineCap = "round";
    canvas.beginPath();
    canvas.arc(x, y, radius, 0, ARC);
    canvas.stroke();
  };
}
