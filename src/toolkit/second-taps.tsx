import { type MouseEvent, type PointerEvent, useLayoutEffect, useRef } from "react";

export const DOUBLE_TAP_DISTANCE = 40;
const DOUBLE_TAP_MS = 500;
/**
 * Pauses up to this length are drumming: tapping one place on and on, as games on web pages want it. Somebody who drums
 * notices what has opened under the finger only after `SEEN_WHILE_DRUMMING_MS`.
 */
const DRUMMING_MS = 350;
const SEEN_WHILE_DRUMMING_MS = 1500;
/** So soon after a tap that has closed something, the next one at the same place was meant for that, too. */
export const CLOSED_MS = 350;
/** When a finger or the mouse came down last, for a tap or for anything else. */
let pressedAt = 0;
/** The last tap, with the pause between it and the press before, and the tap before that. */
let newestTap = { x: 0, y: 0, time: 0, pause: 0, name: "" };
let tapBefore = newestTap;

/**
 * Keeps taps from a route that were meant for what was there before it was in front. Only taps at the place of the last
 * one can be such, and of these:
 *
 * | the last tap has                | these don't count                                                            |
 * | ------------------------------- | ---------------------------------------------------------------------------- |
 * | opened the route                | what came before it was drawn, a quick second tap, and drumming for a moment |
 * | closed what lay above the route | a quick second tap, except on the same control: "Back", and "Back" again     |
 */
export function useSecondTaps(isOpenedByTap: boolean, current: boolean) {
  const openedAt = useRef(0);
  const wasCovered = useRef(false);
  useLayoutEffect(() => {
    if (!current) wasCovered.current = true;
    else if (isOpenedByTap || wasCovered.current) openedAt.current = performance.now();
  }, [isOpenedByTap, current]);

  /** Whether the newest tap may have been meant for what was there before. */
  const mayBeLate = () =>
    Math.hypot(newestTap.x - tapBefore.x, newestTap.y - tapBefore.y) < DOUBLE_TAP_DISTANCE &&
    openedAt.current >= tapBefore.time;
  /** Who goes back twice, or closes one thing after the other, taps the same control in each. */
  const isForClosed = () =>
    newestTap.time - tapBefore.time < CLOSED_MS && (newestTap.name === "" || newestTap.name !== tapBefore.name);

  const onPointerDownCapture = (event: PointerEvent) => {
    const { clientX: x, clientY: y, timeStamp: time, target } = event;
    // What lies in a route finds the press noted by it.
    if (time !== pressedAt) {
      tapBefore = newestTap;
      newestTap = { x, y, time, pause: time - pressedAt, name: controlName(target as Element) };
      pressedAt = time;
    }
    if (!wasCovered.current || !mayBeLate() || !isForClosed()) return;
    // Web pages take the press itself, and never a click.
    event.stopPropagation();
    // Nor does the focus leave the page that has just got it.
    event.preventDefault();
  };
  const onClickCapture = (event: MouseEvent) => {
    // The clicks of keyboards and screen readers have no pointer type: they always count.
    const { pointerType } = event.nativeEvent as globalThis.PointerEvent;
    if (!pointerType || !mayBeLate()) return;
    const { time, pause } = newestTap;
    // `detail` says little about fingers: the browser counts their taps only up to three, and then anew.
    const isFinger = pointerType === "touch";
    const isSecond = time - tapBefore.time < DOUBLE_TAP_MS && (isFinger || event.detail > 1);
    const isDrumming = isFinger && pause < DRUMMING_MS && time < openedAt.current + SEEN_WHILE_DRUMMING_MS;
    const isLate = wasCovered.current ? isSecond && isForClosed() : time <= openedAt.current || isSecond || isDrumming;
    if (!isLate) return;
    event.preventDefault();
    event.stopPropagation();
    // The next tap, too, is compared with the one that has opened the route.
    newestTap = tapBefore;
  };
  // Somebody who types into the route has seen it: from now on every tap counts.
  const onInputCapture = () => {
    openedAt.current = 0;
  };
  return { onPointerDownCapture, onClickCapture, onInputCapture };
}

/**
 * Keeps the second of two quick taps from what comes to the place of a row or a tile that the first has removed: the
 * result is for the `onClickCapture` of the list, of which `count` tells how much is in it.
 */
export function useSecondTapsOnGone(count: number): (event: MouseEvent) => void {
  const lastCount = useRef(count);
  const goneAt = useRef(Number.NEGATIVE_INFINITY);
  const lastTap = useRef({ x: 0, y: 0 });
  useLayoutEffect(() => {
    if (count < lastCount.current) goneAt.current = performance.now();
    lastCount.current = count;
  }, [count]);
  return (event) => {
    const { clientX: x, clientY: y, timeStamp } = event;
    const isSamePlace = Math.hypot(x - lastTap.current.x, y - lastTap.current.y) < DOUBLE_TAP_DISTANCE;
    lastTap.current = { x, y };
    const { pointerType } = event.nativeEvent as globalThis.PointerEvent;
    if (pointerType && isSamePlace && timeStamp < goneAt.current + CLOSED_MS) event.stopPropagation();
  };
}

function controlName(target: Element): string {
  const control = target.closest("button, [role=button]");
  return control?.getAttribute("aria-label") ?? control?.textContent ?? "";
}
