/*
 * Turns what the route and the app say about visibility into calls of `PageVisit.setVisible`,
 * which does the reporting. The children are rendered unchanged.
 */
import { type ReactNode, useEffect, useState } from "react";
import { appHidden } from "../base/app-foreground.ts";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import { PageVisit } from "./page-visit.ts";

/** Shows `children` and reports how long the page named `pageName` was in sight. */
export function TrackedPage({ pageName, children }: { pageName: string; children: ReactNode }) {
  const { route } = useUiContext();
  // The initializer runs once per mounted component, so the visit keeps its first `pageName` even
  // if the prop changes.
  const [visit] = useState(() => new PageVisit(pageName));
  const covered = useValue(route?.covered ?? never);
  const transition = useValue(route?.transition ?? shown);
  const hidden = useValue(appHidden);
  const visible = !covered && !hidden && transition !== "leaving" && transition !== "gone";
  // The cleanup also ends the stay on unmount. If the effect is set up again at once, false and
  // true fall together before the visit's microtask looks.
  useEffect(() => {
    visit.setVisible(visible);
    return () => visit.setVisible(false);
  }, [visit, visible]);
  return children;
}

/**
 * Stands in where there is no route, as `shown` does; being constants, both stay the same object
 * across renders.
 */
const never: ValueListenable<boolean> = { value: false, subscribe: () => () => {} };
const shown: ValueListenable<string> = { value: "shown", subscribe: () => () => {} };
