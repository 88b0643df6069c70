import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { AnimationController } from "./animation-controller.ts";
import type { ValueListenable } from "./change-notifier.ts";
import { FrameTicker } from "./frame-ticker.ts";
import type { MotionStyle } from "./ui-context.ts";
import { useUiContext } from "./ui-context.tsx";
import { useOwned } from "./use-value.ts";

/** An animation that belongs to the component and stands still while tickers are off around it. */
export function useAnimation(options: { durationMs: number; value?: number }): AnimationController {
  const { tickersEnabled } = useUiContext();
  const animation = useOwned(() => new AnimationController({ ...options, enabled: tickersEnabled }));
  useLayoutEffect(() => {
    animation.durationMs = options.durationMs;
  }, [animation, options.durationMs]);
  return animation;
}

/** Calls `onTick` once a frame while `running`, with the milliseconds since the start and since the last tick. */
export function useTicker(running: boolean, onTick: (elapsed: number, delta: number) => void): void {
  const { tickersEnabled } = useUiContext();
  const latest = useRef(onTick);
  useLayoutEffect(() => {
    latest.current = onTick;
  });
  useEffect(() => {
    if (!running) return;
    const ticker = new FrameTicker((elapsed, delta) => latest.current(elapsed, delta), tickersEnabled);
    ticker.start();
    return () => ticker.stop();
  }, [running, tickersEnabled]);
}

/** Styles an element after a moving value, frame by frame, without drawing its component again. */
export function useMotion(
  element: RefObject<HTMLElement | null>,
  value: ValueListenable<number>,
  motion: (value: number) => MotionStyle,
): void {
  const latest = useRef({ value, motion });
  const styled = useRef<readonly [string, unknown][]>([]);
  const [move] = useState(() => () => {
    const { style } = element.current ?? {};
    if (!style) return;
    const next = Object.entries(latest.current.motion(latest.current.value.value));
    for (const [name] of styled.current) style.removeProperty(name);
    for (const [name, setting] of next) style.setProperty(name, String(setting));
    styled.current = next;
  });
  useLayoutEffect(() => {
    latest.current = { value, motion };
    move();
  });
  useLayoutEffect(() => value.subscribe(move), [value, move]);
}
