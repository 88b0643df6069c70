import { useEffect } from "react";
import type { Navigator } from "./ui-context.ts";

/** How many steps back are caught before a touch or a key must renew the stock. */
const STEPS = 12;

/**
 * Takes the browser's back button and the Escape key as the phone's back button.
 *
 * The browser only gives the button to entries of its history that a page has added while it was being
 * used. So every touch and key fills up a small stock of entries, and each step back spends one.
 */
export function useBackPresses(navigator: Navigator): void {
  useEffect(() => {
    let step = stepOf(history.state);
    const fillUp = (event: PointerEvent | KeyboardEvent) => {
      // The mouse's and the keyboard's own ways back must not add to what they are about to spend.
      const isBack = event instanceof KeyboardEvent ? event.altKey || event.key === "Alt" : event.button > 0;
      if (isBack || step > STEPS / 2) return;
      while (step < STEPS) history.pushState({ ...history.state, backStep: ++step }, "");
    };
    const onPopState = (event: PopStateEvent) => {
      const before = step;
      step = stepOf(event.state);
      if (step < before) navigator.handleBack();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || event.isComposing || event.repeat) return;
      event.preventDefault();
      navigator.handleBack();
    };
    addEventListener("pointerup", fillUp, true);
    addEventListener("keydown", fillUp, true);
    addEventListener("keydown", onKeyDown);
    addEventListener("popstate", onPopState);
    return () => {
      removeEventListener("pointerup", fillUp, true);
      removeEventListener("keydown", fillUp, true);
      removeEventListener("keydown", onKeyDown);
      removeEventListener("popstate", onPopState);
    };
  }, [navigator]);
}

function stepOf(state: unknown): number {
  const { backStep } = (state ?? {}) as { backStep?: unknown };
  return typeof backStep === "number" ? backStep : 0;
}
