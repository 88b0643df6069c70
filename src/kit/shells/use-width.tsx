import { type RefObject, useLayoutEffect, useRef } from "react";

/** Calls `onWidth` with the whole width of an element, at first before anything is shown, and whenever it changes. */
export function useWidth(element: RefObject<HTMLElement | null>, onWidth: (width: number) => void): void {
  const latest = useRef(onWidth);
  useLayoutEffect(() => {
    latest.current = onWidth;
  });
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    latest.current(current.getBoundingClientRect().width);
    // With its padding: what that leaves inside may depend on the answer, and would change back and forth for ever.
    const observer = new ResizeObserver(([entry]) => latest.current(entry!.borderBoxSize[0]!.inlineSize));
    observer.observe(current, { box: "border-box" });
    return () => observer.disconnect();
  }, [element]);
}
