/*
 * Opens tall content as a popup, either as a centred panel over the whole app or as a sheet at the
 * bottom of the caller's navigator. Both frames take the focus when they mount and draw their own
 * entrance and exit from the animation of their route, which must therefore exist. The bottom
 * sheet has a second animation for its height: pulling changes it, a subscription copies it to a
 * CSS variable, and letting go either closes the sheet or settles it at its highest.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef } from "react";
import { cssColor, withOpacity } from "../../base/color.ts";
import { themeOf } from "../../theme/app-theme.ts";
import { cubicBezier, easeOut } from "../../toolkit/curves.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useAnimation, useMotion } from "../../toolkit/use-animation.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { controlLabelsOf } from "../control-labels.ts";
import { usePull } from "../pull.tsx";
import styles from "./draggable-sheet.module.css";
import { takeFirstFocus } from "./first-focus.tsx";
import { type PopupBuilder, pushPopup } from "./popup.tsx";
import { prefersFloatingSheets } from "./sheet-theme.ts";

/** Shows tall content that scrolls by itself: nearly as high as the screen on phones, a large card on desktops. */
export function showDraggableSheet<R = void>(context: UiContext, builder: PopupBuilder<R>): Promise<R | undefined> {
  const label = controlLabelsOf(context).dismiss;
  if (prefersFloatingSheets()) {
    const color = cssColor(withOpacity(themeOf(context).colors.scrim, 0.55));
    // The empty motion leaves the popup itself still, because the panel moves its own parts with
    // the route's animation.
    const look = { motion: () => ({}), barrier: { color, dismissible: true, label } };
    return pushPopup<R>(context, context.rootNavigator, look, (close) => (
      <NTallSheetPanel>{builder(close)}</NTallSheetPanel>
    ));
  }
  const barrier = { color: "var(--sheet-barrier)", dismissible: true, label };
  const look = { transitionMs: 250, motion: () => ({}), barrier };
  return pushPopup<R>(context, context.navigator, look, (close) => <TallBottomSheet>{builder(close)}</TallBottomSheet>);
}

/**
 * Rises a little above 1 before it ends, so the panel grows from 0.96 to slightly more than its
 * full size and then falls back to it.
 */
const overshoot = cubicBezier(0.2, 0.9, 0.25, 1.15);

function NTallSheetPanel({ children }: { children: ReactNode }) {
  const context = useUiContext();
  const { route } = context;
  const blur = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => takeFirstFocus(panel.current), []);
  // Blur and panel fade separately: inside of a half transparent element the blur would not reach the page below.
  useMotion(blur, route!.animation, (progress) => (progress === 1 ? {} : { opacity: progress }));
  useMotion(panel, route!.animation, (progress) =>
    progress === 1 ? {} : { opacity: progress, transform: `scale(${0.96 + 0.04 * overshoot(progress)})` },
  );
  return (
    <div className={styles.center}>
      <div ref={blur} className={styles.blur} />
      <div
        ref={panel}
        className={styles.panel}
        role="dialog"
        aria-modal="true"
        aria-label={controlLabelsOf(context).options}
        tabIndex={-1}
      >
        {children}
      </div>
    </div>
  );
}

/** The heights of the sheet, as shares of the height of the page. */
const START = 0.86;
/**
 * A pull that reaches this share asks to close at once, without waiting for the finger to lift.
 */
const LOWEST = 0.4;
const HIGHEST = 0.92;

function TallBottomSheet({ children }: { children: ReactNode }) {
  const context = useUiContext();
  const { navigator, route } = context;
  const place = useRef<HTMLDivElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const share = useAnimation({ durationMs: 250, value: START });
  const { safeArea } = useValue(deviceFacts);
  useLayoutEffect(() => takeFirstFocus(sheet.current), []);
  useMotion(sheet, route!.animation, (progress) =>
    progress === 1 ? {} : { transform: `translateY(${(1 - easeOut(progress)) * 100}%)` },
  );
  // Writes the share straight to the element, so a pull needs no new render. The first call sets
  // it before the first paint, as a subscription alone would wait for a change.
  useLayoutEffect(() => {
    const follow = () => sheet.current!.style.setProperty("--share", String(share.value));
    follow();
    return share.subscribe(follow);
  }, [share]);

  const settleAt = (target: number) => void share.animateTo(target, { durationMs: 250, curve: easeOut });
  // Also serves when the route stays: a refused close brings the sheet back to 0.86, not to where
  // the pull began.
  const close = () => {
    navigator.maybePop();
    // A guard may have refused.
    if (route!.isCurrent) settleAt(START);
  };
  usePull(sheet, {
    // Downwards is always allowed; upwards is refused once the sheet is at its highest.
    canMove: (direction) => direction > 0 || share.value < HIGHEST,
    move(distance) {
      // Once a pull has closed the sheet, the rest of the same gesture must not pop another route.
      if (!route!.isCurrent) return;
      // The distance counts from the last position, since it is taken off the current share. On a
      // place 1000 pixels high, 100 pixels down turn 0.86 into 0.76.
      const next = share.value - distance / place.current!.clientHeight;
      share.value = Math.min(Math.max(next, LOWEST), HIGHEST);
      if (next <= LOWEST) close();
    },
    end(fling) {
      if (!route!.isCurrent) return;
      // Without a fling the middle decides, which is 0.66: let go at 0.6 the sheet closes, at 0.7
      // it rises to 0.92. A fling upwards raises it from any height.
      if (fling > 0 || (fling === 0 && share.value < (LOWEST + HIGHEST) / 2)) close();
      else settleAt(HIGHEST);
    },
  });
  return (
    <div ref={place} className={styles.bottom} style={{ marginBlockStart: safeArea.top } as CSSProperties}>
      <div
        ref={sheet}
        className={styles.sheet}
        role="dialog"
        aria-modal="true"
        aria-label={controlLabelsOf(context).options}
        tabIndex={-1}
      >
        {children}
        <span className={styles.pill} />
      </div>
    </div>
  );
}
