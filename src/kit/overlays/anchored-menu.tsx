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

/** The height up to which a button counts as small, in pixels: higher ones are rows or cards. */
const SMALL = 56;

let lastPress: (() => MenuAnchor) | null = null;
addEventListener(
  "pointerdown",
  (event) => {
    lastPress = anchorOf(event);
  },
  { capture: true, passive: true },
);

/** The pressed place, which moves with what is there when the screen turns. */
function anchorOf({ clientX, clientY, button, target }: PointerEvent): () => MenuAnchor {
  const pressed = target instanceof Element ? target : document.documentElement;
  const control = button === 0 ? pressed.closest("button") : null;
  const before = (control ?? pressed).getBoundingClientRect();
  return () => {
    const now = (control ?? pressed).getBoundingClientRect();
    // What was pressed may be gone by now.
    const box = now.width > 0 ? now : before;
    const x = box.left + Math.min(clientX - before.left, box.width);
    // A menu opens at a place, or below its own small button: it must not cover the row that it is about.
    if (control && before.height <= SMALL) return { x, y: box.bottom, top: box.top };
    return { x, y: box.top + Math.min(clientY - before.top, box.height) };
  };
}

/** Where a menu opens: where the person last pressed. */
export function menuAnchor(): () => MenuAnchor {
  return (
    lastPress ??
    (() => {
      const { width, height } = deviceFacts.value;
      return { x: width / 2, y: height / 3 };
    })
  );
}

/**
 * Opens a small menu at a place on the screen. Settles when it has closed.
 *
 * With more than `maxItems` lines that can be chosen it offers a field to filter them.
 */
export async function showAnchoredMenu(
  context: UiContext,
  items: readonly NSheetAction[],
  anchor: () => MenuAnchor,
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

function MenuPlace({ anchor, children }: { anchor: () => MenuAnchor; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const menu = element.current!;
    const screen = menu.offsetParent!;
    // It may also be turned, or a keyboard may take its lower half.
    const sizes = new ResizeObserver(() => {
      const size = { width: menu.offsetWidth, height: menu.offsetHeight };
      const place = placeMenu(anchor(), size, { width: screen.clientWidth, height: screen.clientHeight });
      menu.style.left = `${place.x}px`;
      menu.style.top = `${place.y}px`;
    });
    sizes.observe(screen);
    return () => sizes.disconnect();
  }, [anchor]);
  return (
    <div ref={element} className={styles.place}>
      {children}
    </div>
  );
}
