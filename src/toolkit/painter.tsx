import { type CSSProperties, useEffect, useLayoutEffect, useRef } from "react";
import styles from "./canvas.module.css";
import type { Listener, Unsubscribe } from "./change-notifier.ts";
import { paintSoon } from "./frame-ticker.ts";
import type { PictureSize } from "./picture-cache.ts";
import { useCanvas } from "./use-canvas.tsx";

/** Draws into an empty canvas. All lengths are CSS pixels. */
export type Paint = (canvas: CanvasRenderingContext2D, size: PictureSize) => void;

/**
 * A surface that is drawn by a function, sharp on every screen.
 *
 * It draws again when its size changes, when one of the `inputs` does, or when `repaint` notifies; the
 * function itself may be a new one each time.
 */
export function Painter(props: {
  paint: Paint;
  inputs: readonly unknown[];
  repaint?: { subscribe(listener: Listener): Unsubscribe };
  className?: string;
  style?: CSSProperties;
}) {
  const { paint, inputs, repaint, className, style } = props;
  const element = useCanvas();
  const painted = useRef({ paint, inputs, draw: () => {} });

  useLayoutEffect(() => {
    const before = painted.current.inputs;
    painted.current.paint = paint;
    painted.current.inputs = inputs;
    const same = before.length === inputs.length && before.every((input, at) => Object.is(input, inputs[at]));
    if (!same) paintSoon(painted.current.draw);
  });

  useLayoutEffect(() => {
    const canvas = element.current!;
    const context = canvas.getContext("2d")!;
    const size = { width: 0, height: 0 };
    const draw = () => {
      context.reset();
      // New inputs may come before the first size is known: nothing can be drawn then.
      if (size.width === 0 || size.height === 0 || canvas.width === 0 || canvas.height === 0) return;
      context.scale(canvas.width / size.width, canvas.height / size.height);
      painted.current.paint(context, { ...size });
    };
    painted.current.draw = draw;
    // The observer reports each size, the first one too, before the frame is shown: no frame is without a drawing.
    const observer = new ResizeObserver(([entry]) => {
      size.width = entry!.contentRect.width;
      size.height = entry!.contentRect.height;
      canvas.width = Math.round(size.width * devicePixelRatio);
      canvas.height = Math.round(size.height * devicePixelRatio);
      draw();
    });
    // This box also changes when the page moves to a screen with another pixel ratio.
    observer.observe(canvas, { box: "device-pixel-content-box" });
    return () => observer.disconnect();
  }, [element]);

  useEffect(() => repaint?.subscribe(() => paintSoon(painted.current.draw)), [repaint]);

  return <canvas ref={element} className={`${styles.canvas} ${className ?? ""}`} style={style} />;
}
