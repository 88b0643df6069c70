import { type ReactNode, useLayoutEffect, useRef } from "react";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { controlLabelsOf } from "../control-labels.ts";
import type { Glyph } from "../glyphs.ts";
import type { PressAction } from "../press.tsx";
import styles from "./anchored-menu.module.css";
import { NMenuPanel } from "./menu-panel.tsx";
import { type MenuAnchor, placeMenu } from "./place-menu.ts";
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

let lastPress: MenuAnchor | null = null;
addEventListener(
  "pointerdown",
  ({ clientX: x, clientY: y, button, target }) => {
    const control = button === 0 && target instanceof Element ? target.closest("button") : null;
    const box = control?.getBoundingClientRect();
    // A menu opens at a place, or below its own small button: it must not cover the row that it is about.
    lastPress = box && box.height <= SMALL ? { x, y: box.bottom, top: box.top } : { x, y };
  },
  { capture: true, passive: true },
);

/** The height up to which a button counts as small, in pixels: higher ones are rows or cards. */
const SMALL = 56;

/** Where a menu opens: where the person last pressed. */
export function menuAnchor(): MenuAnchor {
  const { width, height } = deviceFacts.value;
  return lastPress ?? { x: width / 2, y: height / 3 };
}

/**
 * Opens a small menu at a place on the screen. Settles when it has closed.
 *
 * With more than `maxItems` lines that can be chosen it offers a field to filter them.
 */
export async function showAnchoredMenu(
  context: UiContext,
  items: readonly NSheetAction[],
  anchor: MenuAnchor,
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

function MenuPlace({ anchor, children }: { anchor: MenuAnchor; children: ReactNode }) {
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
