import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { appForeground } from "../../base/app-foreground.ts";
import { animationsAllowed } from "../../theme/motion.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { TickerMode, useUiContext } from "../../toolkit/ui-context.tsx";
import { useSelected, useValue } from "../../toolkit/use-value.ts";

/** Stands around the content of every route: nothing in it moves while the app isn't in front. */
export function AppRootWrapper({ children }: { children: ReactNode }) {
  return <TickerMode enabled={useValue(appForeground)}>{children}</TickerMode>;
}

export interface BoundedMotion {
  readonly keyframes: Keyframe[] | PropertyIndexedKeyframes;
  /** How long the movement takes once. With `reverse` every second one leads back. */
  readonly periodMs: number;
  /** How long it is repeated; the period in which this time runs out is the last one. */
  readonly budgetMs: number;
  readonly reverse?: boolean;
  readonly easing?: string;
  /** Moves this part of the element instead of the element. */
  readonly pseudoElement?: string;
}

/**
 * Moves an element again and again for a limited time, then lets it rest in its own style.
 *
 * The browser moves it beside the app's own work, so it runs smoothly while a page loads. It stands still
 * on covered pages and in the background, and goes on with the time that it has left.
 */
export function useBoundedMotion(element: RefObject<Element | null>, motion: BoundedMotion, onDone?: () => void): void {
  const { tickersEnabled } = useUiContext();
  const inFront = useValue(appForeground);
  const runs = useValue(tickersEnabled) && inFront;
  useSelected(deviceFacts, (facts) => facts.value.reducedMotion);
  const allowed = animationsAllowed();
  const animation = useRef<Animation | null>(null);
  const latest = useRef({ motion, onDone });
  useLayoutEffect(() => {
    latest.current = { motion, onDone };
  });
  useLayoutEffect(() => {
    if (!allowed || !element.current) return;
    const { keyframes, periodMs, budgetMs, reverse, easing, pseudoElement } = latest.current.motion;
    const playing = element.current.animate(keyframes, {
      duration: periodMs,
      iterations: Math.ceil(budgetMs / periodMs),
      direction: reverse ? "alternate" : "normal",
      easing,
      pseudoElement,
    });
    playing.onfinish = () => latest.current.onDone?.();
    animation.current = playing;
    return () => {
      playing.onfinish = null;
      playing.cancel();
    };
  }, [element, allowed]);
  useEffect(() => {
    const playing = animation.current;
    // An animation that has ended would begin again when it is asked to play.
    if (!playing || playing.playState === "finished" || playing.playState === "idle") return;
    if (runs) playing.play();
    else playing.pause();
  }, [runs]);
}
