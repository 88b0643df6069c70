import { type ReactNode, useLayoutEffect, useRef } from "react";
import type { Route } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";

interface BottomBar {
  readonly element: HTMLElement;
  readonly route: Route<unknown> | null;
}

/** The bars at the bottom of all pages, whether they can be seen or not. */
const bottomBarRegistry = new Set<BottomBar>();

/** Stands around whatever lies at the bottom of a page, so that toasts appear above it. */
export function NBottomBar({ children }: { children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  const { route } = useUiContext();
  useLayoutEffect(() => {
    const bar = { element: element.current!, route };
    bottomBarRegistry.add(bar);
    return () => {
      bottomBarRegistry.delete(bar);
    };
  }, [route]);
  return <div ref={element}>{children}</div>;
}

/** The upper edge of the highest bar of this route; infinity without one. */
export function highestBottomBar(route: Route<unknown> | null): number {
  let top = Number.POSITIVE_INFINITY;
  for (const bar of bottomBarRegistry) {
    const box = bar.element.getBoundingClientRect();
    if (bar.route === route && box.height > 0) top = Math.min(top, box.top);
  }
  return top;
}
