import { type RefObject, useLayoutEffect, useRef } from "react";

/** Tells the width that an element gets, before anything is drawn with it. What fits depends on it, not on the screen. */
export function useWidth(element: RefObject<HTMLElement | null>, onWidth: (width: number) => void): void {
  const latest = useRef(onWidth);
  useLayoutEffect(() => {
    latest.current = onWidth;
  });
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    latest.current(current.getBoundingClientRect().width);
    const observer = new ResizeObserver(([entry]) => latest.current(entry!.contentRect.width));
    observer.observe(current);
    return () => observer.disconnect();
  }, [element]);
}
