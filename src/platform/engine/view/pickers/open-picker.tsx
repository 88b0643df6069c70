import type { ReactNode } from "react";
import type { UiContext } from "../../../../toolkit/ui-context.ts";
import type { ViewPlatform } from "../view-link.ts";
import type { PickerAnswer } from "../view-messages.ts";
import { PickerPlace, type Place } from "./picker-place.tsx";

/** Where the picker opens and what it can use. */
export interface AskContext {
  readonly ui: UiContext;
  readonly platform: ViewPlatform;
  /** Beside the mouse; null for the lower edge, where a thumb reaches it. */
  readonly near: Place | null;
}

export type Finish = (answer: PickerAnswer | null) => void;

/** Shows something over the page until `finish` is called, the person goes back, or `close` is called. */
export function openPicker({ ui, near }: AskContext, label: string, build: (finish: Finish) => ReactNode) {
  const navigator = ui.rootNavigator;
  const answer = navigator.push<PickerAnswer | null>({
    name: "page-picker",
    kind: "popup",
    transitionMs: 120,
    barrier: { dismissible: true, ...(!near && { color: "rgb(0 0 0 / 0.4)" }) },
    build: () => (
      <PickerPlace near={near} label={label}>
        {build((given) => navigator.pop(given))}
      </PickerPlace>
    ),
  });
  const route = navigator.routes.at(-1)!;
  return { answer: answer.then((given) => given ?? null), close: () => navigator.remove(route) };
}
