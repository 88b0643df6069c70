import type { ReactNode } from "react";
import type { Navigator, Route } from "../../toolkit/ui-context.ts";

/** Draws what a sheet or dialog holds. `close` takes it away, with what it answers. */
export type PopupBuilder<R> = (close: (result?: R) => void) => ReactNode;

/** Closes this route and no other: one press too many must not take away the page below. */
export function closerOf<R>(navigator: Navigator, route: Route<R>): (result?: R) => void {
  return (result) => {
    if (route.isCurrent) navigator.pop(result);
  };
}
