import type { ReactNode } from "react";
import type { UiContext } from "../../../../toolkit/ui-context.ts";
import type { NativePageViewProps } from "../native-page-view-props.ts";
import type { ViewPlatform } from "../view-link.ts";
import type { PickerAnswer } from "../view-messages.ts";
import { PickerPlace, type Place } from "./picker-place.tsx";

/** Where the picker opens and what it can use. */
export interface AskContext {
  readonly ui: UiContext;
  readonly platform: ViewPlatform;
  /** Beside the mouse; null for the lower edge, where a thumb reaches it. */
  readonly near: Place | null;
  /** Whether the person has pressed keys last: then a frame marks what has the focus. */
  readonly usesKeys: boolean;
  readonly dress: NativePageViewProps["dress"];
  /** The height of what the app shows below the page. */
  readonly below: number;
}

export type Finish = (answer: PickerAnswer | null) => void;

/** Shows something over the page until `finish` is called, the person goes back, or `close` is called. */
export function openPicker(context: AskContext, label: string, build: (finish: Finish) => ReactNode) {
  const { ui, near, usesKeys, dress } = context;
  const navigator = ui.rootNavigator;
  const answer = navigator.push<PickerAnswer | null>({
    name: "page-picker",
    kind: "popup",
    transitionMs: 120,
    barrier: { dismissible: true, ...(!near && { color: "var(--sheet-barrier)" }) },
    build: () =>
      dress(
        <PickerPlace near={near} usesKeys={usesKeys} label={label}>
          {build((given) => navigator.pop(given))}
        </PickerPlace>,
      ),
  });
  const route = navigator.routes.at(-1)!;
  return { answer: answer.then((given) => given ?? null), close: () => navigator.remove(route) };
}
