import type { ReactNode } from "react";
import { ThemeOfPlace } from "../../theme/theme-provider.tsx";
import type { Navigator, Route, RouteSpec, UiContext } from "../../toolkit/ui-context.ts";

/** Draws the content of a sheet or dialog. `close` closes it with a result. */
export type PopupBuilder<R> = (close: (result?: R) => void) => ReactNode;

/** Opens a sheet, dialog or menu over a navigator, in the colours of the place where it is opened. */
export function pushPopup<R>(
  context: UiContext,
  navigator: Navigator,
  look: Pick<RouteSpec<R>, "transitionMs" | "motion" | "barrier">,
  builder: PopupBuilder<R>,
): Promise<R | undefined> {
  return navigator.push<R>({
    kind: "popup",
    ...look,
    build: (route) => <ThemeOfPlace context={context}>{builder(closerOf(navigator, route))}</ThemeOfPlace>,
  });
}

/** Closes this route and no other: a second press must not close the page below. */
function closerOf<R>(navigator: Navigator, route: Route<R>): (result?: R) => void {
  return (result) => {
    if (route.isCurrent) navigator.pop(result);
  };
}
