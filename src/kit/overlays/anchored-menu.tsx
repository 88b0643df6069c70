import { type ReactNode, useLayoutEffect, useRef } from "react";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { controlLabelsOf } from "../control-labels.ts";
import type { Glyph } from "../glyphs.ts";
import type { PressAction, ScreenPosition } from "../press.tsx";
import styles from "./anchored-menu.module.css";
import { NMenuPanel } from "./menu-panel.tsx";
import { placeMenu } from "./place-menu.ts";
import { pushPopup } from "./popup.tsx";

/** One line of a menu. */
export interface NSheetAction {
  readonly label: string;
  /** Runs when the menu has closed. */
  readonly onSelected?: PressAction | null;
  readonly enabled?: boolean;
  readonly icon?: Glyph | null;
  /** Stands in place of the icon. */
  readonly leading?: ReactNode;
  readonly checked?: boolean;
}

export const menuSeparator: NSheetAction = { label: "", enabled: false };

let lastPointerDown: ScreenPosition | null = null;
addEventListener(
  "pointerdown",
  (event) => {
    lastPointerDown = { x: event.clientX, y: event.clientY };
  },
  { capture: true, passive: true },
);

/** Where a menu opens: where the person last pressed. */
export function menuAnchor(): ScreenPosition {
  const { width, height } = deviceFacts.value;
  return lastPointerDown ?? { x: width / 2, y: height / 3 };
}

/**
 * Opens a small menu at a place on the screen. Settles when it has closed.
 *
 * With more than `maxItems` lines that can be chosen it offers a field to filter them.
 */
export async function showAnchoredMenu(
  context: UiContext,
  items: readonly NSheetAction[],
  anchor: ScreenPosition,
  { maxItems }: { maxItems?: number } = {},
): Promise<void> {
  const filterable = maxItems !== undefined && items.filter((item) => item.label !== "").length > maxItems;
  const look = { transitionMs: 120, barrier: { dismissible: true, label: controlLabelsOf(context).dismiss } };
  await pushPopup(context, context.rootNavigator, look, (close) => (
    <MenuPlace anchor={anchor}>
      <NMenuPanel items={items} filterable={filterable} close={close} />
    </MenuPlace>
  ));
}

function MenuPlace({ anchor, children }: { anchor: ScreenPosition; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { style, offsetWidth, offsetHeight, offsetParent } = element.current!;
    const screen = { width: offsetParent!.clientWidth, height: offsetParent!.clientHeight };
    const place = placeMenu(anchor, { width: offsetWidth, height: offsetHeight }, screen);
    style.left = `${place.x}px`;
    style.top = `${place.y}px`;
  }, [anchor]);
  return (
    <div ref={element} className={styles.place}>
      {children}
    </div>
  );
}
