import { type HTMLAttributes, type SyntheticEvent, useEffect, useRef, useState } from "react";
import { tellFailure } from "../base/failure-notice.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";

/** What a press does. It may return a promise: the person is told when it fails. */
export type PressAction = () => unknown;

export interface ScreenPosition {
  readonly x: number;
  readonly y: number;
}

export interface PressActions {
  readonly onTap?: PressAction | null | undefined;
  readonly onLongPress?: PressAction | null | undefined;
  /** The right mouse button, with the pointer's place on the screen. */
  readonly onSecondaryTap?: ((position: ScreenPosition) => unknown) | null | undefined;
}

const LONG_PRESS_MS = 500;
/** A finger that has moved further is scrolling. */
const SLOP = 18;

/**
 * Runs an action of the person, and tells them when it fails: screens catch only errors for which they have something
 * better to say. After a failure, `takeBack` undoes what the control shows already.
 */
export function runAction(action: PressAction, takeBack?: () => void): void {
  const fail = (error: unknown) => {
    takeBack?.();
    tellFailure(error, "action of a control");
  };
  try {
    const result = action();
    if (result instanceof Promise) result.catch(fail);
  } catch (error) {
    fail(error);
  }
}

/** For a control that is busy, and takes no other press, until the promise that its action returns has settled. */
export function useBusyPress(action: PressAction | null, label: string): [busy: boolean, press: () => void] {
  const context = useUiContext();
  const [busy, setBusy] = useState(false);

  async function press() {
    if (busy) return;
    try {
      const result = action?.();
      if (!(result instanceof Promise)) return;
      setBusy(true);
      await result;
    } catch (error) {
      tellFailure(error, `button "${label}"`);
    } finally {
      if (context.mounted) setBusy(false);
    }
  }
  return [busy, press];
}

/** Whether the element itself was pressed, and not a control inside of it, which handles its own presses. */
export function isOwn({ target, currentTarget }: Pick<SyntheticEvent | Event, "target" | "currentTarget">): boolean {
  return (target as Element).closest("button, a, input, select, textarea, [role], [tabindex]") === currentTarget;
}

/**
 * Makes any element pressable by touch, mouse, keyboard and screen reader: spread the result on it.
 *
 * The menu key, and the right button where it has nothing of its own to do, stand for a long press, which
 * a keyboard doesn't have. Without `onTap` the element can't take the focus.
 */
export function usePress(actions: PressActions): HTMLAttributes<HTMLElement> {
  const { onTap, onLongPress, onSecondaryTap } = actions;
  const latest = useRef(actions);
  useEffect(() => {
    latest.current = actions;
  });
  const hold = useRef<{ timer: ReturnType<typeof setTimeout>; x: number; y: number } | null>(null);
  const release = () => {
    clearTimeout(hold.current?.timer);
    hold.current = null;
  };
  useEffect(() => () => clearTimeout(hold.current?.timer), []);

  const press: HTMLAttributes<HTMLElement> = {};
  if (onTap) {
    press.role = "button";
    press.tabIndex = 0;
    press.onClick = (event) => {
      if (isOwn(event)) runAction(onTap);
    };
    press.onKeyDown = (event) => {
      if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
      event.preventDefault();
      if (!event.repeat) runAction(onTap);
    };
  }
  if (onLongPress) {
    press.onPointerDown = (event) => {
      if (event.button !== 0 || !event.isPrimary || !isOwn(event)) return;
      release();
      const timer = setTimeout(() => {
        hold.current = null;
        ignoreClickOfThisPress();
        runAction(() => latest.current.onLongPress?.());
      }, LONG_PRESS_MS);
      hold.current = { timer, x: event.clientX, y: event.clientY };
    };
    press.onPointerMove = (event) => {
      const start = hold.current;
      if (start && Math.hypot(event.clientX - start.x, event.clientY - start.y) > SLOP) release();
    };
    press.onPointerUp = release;
    press.onPointerCancel = release;
    press.onPointerLeave = release;
  }
  if (onLongPress || onSecondaryTap) {
    press.onContextMenu = (event) => {
      event.preventDefault();
      const { pointerType } = event.nativeEvent as PointerEvent;
      // Holding a finger also causes this event, but the timer above handles that.
      if (pointerType === "touch" || pointerType === "pen") return;
      if (onSecondaryTap) runAction(() => onSecondaryTap({ x: event.clientX, y: event.clientY }));
      else if (onLongPress) runAction(onLongPress);
    };
  }
  return press;
}

/** The click that ends a long press isn't a tap: neither on what was held nor on what has opened under the finger. */
export function ignoreClickOfThisPress(): void {
  const over = new AbortController();
  const listen = { capture: true, signal: over.signal };
  window.addEventListener("pointerdown", () => over.abort(), listen);
  window.addEventListener(
    "click",
    (event) => {
      // Keys and screen readers click without a press.
      if (event.detail === 0) return;
      event.stopPropagation();
      over.abort();
    },
    listen,
  );
}
