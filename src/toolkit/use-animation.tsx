import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { AnimationController, type Movement } from "./animation-controller.ts";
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

/** Enough of them that the straight movement from one to the next looks like the curve. */
const KEYFRAMES = 32;

/**
 * Like `useMotion`, for opacity and transforms: on the way to a target the browser moves the element by itself, so
 * that it runs smoothly while the app is busy. At 1 it rests without any style.
 */
export function useSmoothMotion(
  element: RefObject<HTMLElement | null>,
  animation: AnimationController,
  motion: (value: number) => MotionStyle,
): void {
  const played = useRef<{ readonly movement: Movement; readonly playing: Animation } | null>(null);
  useMotion(element, animation, (value) => {
    const { movement, elapsed } = animation;
    if (movement !== (played.current?.movement ?? null)) {
      played.current?.playing.cancel();
      played.current = movement && { movement, playing: play(element.current!, movement, elapsed, motion) };
    }
    return movement || value === 1 ? {} : motion(value);
  });
}

function play(element: HTMLElement, movement: Movement, elapsed: number, motion: (value: number) => MotionStyle) {
  const { start, target, durationMs, curve } = movement;
  const keyframes = Array.from({ length: KEYFRAMES }, (_, i) =>
    motion(start + (target - start) * curve(i / (KEYFRAMES - 1))),
  );
  const playing = element.animate(keyframes as Keyframe[], { duration: durationMs, fill: "both" });
  // The browser's animation starts at the same moment as the controller's, however long the first frame takes.
  playing.startTime = (document.timeline.currentTime as number) - elapsed;
  return playing;
}
