import { type RefObject, useLayoutEffect, useRef } from "react";

/** Calls `update` once at the start, whenever the element is scrolled, and when it or its content changes its size. */
export function useScroll(scroller: RefObject<HTMLElement | null>, update: (element: HTMLElement) => void): void {
  const latest = useRef(update);
  useLayoutEffect(() => {
    latest.current = update;
  });
  useLayoutEffect(() => {
    const element = scroller.current!;
    const follow = () => latest.current(element);
    follow();
    element.addEventListener("scroll", follow, { passive: true });
    const sizes = new ResizeObserver(follow);
    sizes.observe(element);
    sizes.observe(element.firstElementChild!);
    return () => {
      element.removeEventListener("scroll", follow);
      sizes.disconnect();
    };
  }, [scroller]);
}
