import { type RefObject, useLayoutEffect, useRef } from "react";

/** Calls `onWidth` with the width of an element, at first before anything is shown, and whenever it changes. */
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
