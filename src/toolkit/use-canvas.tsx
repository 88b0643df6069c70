import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * The canvas on which a component draws in a layout effect of its own, after this hook.
 *
 * It is emptied when it leaves the page: the browser would keep its pixels until it collects garbage, and hundreds of
 * megabytes gather until then.
 */
export function useCanvas(): RefObject<HTMLCanvasElement | null> {
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const element = canvas.current!;
    return () => {
      element.width = 0;
      element.height = 0;
    };
  }, []);
  return canvas;
}
