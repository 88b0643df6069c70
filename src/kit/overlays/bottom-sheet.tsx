import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { type Curve, easeOut, linear } from "../../toolkit/curves.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useMotion } from "../../toolkit/use-animation.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { controlLabelsOf } from "../control-labels.ts";
import { usePull } from "../pull.tsx";
import styles from "./bottom-sheet.module.css";
import { takeFirstFocus } from "./first-focus.tsx";
import { type PopupBuilder, pushPopup } from "./popup.tsx";
import { clearToast } from "./toasts.tsx";

const TRANSITION_MS = 250;

/**
 * Shows a sheet that comes up from the bottom of the caller's navigator.
 *
 * It can be pulled down, and closes by a press beside it, unless it isn't `dismissible`. It takes the room
 * that its content needs, up to `maxHeight`.
 */
export function showBottomSheet<R>(
  context: UiContext,
  builder: PopupBuilder<R>,
  options: { label?: string; dismissible?: boolean; maxHeight?: string } = {},
): Promise<R | undefined> {
  const { label = controlLabelsOf(context).options, dismissible = true, maxHeight } = options;
  const bringToastBack = clearToast(context);
  const barrier = { color: "var(--sheet-barrier)", dismissible, label: controlLabelsOf(context).dismiss };
  const look = { transitionMs: TRANSITION_MS, motion: () => ({}), barrier };
  const closed = pushPopup<R>(context, context.navigator, look, (close) => (
    <BottomSheet label={label} dismissible={dismissible} maxHeight={maxHeight}>
      {builder(close)}
    </BottomSheet>
  ));
  void closed.then(bringToastBack);
  return closed;
}

function BottomSheet(props: {
  label: string;
  dismissible: boolean;
  maxHeight: string | undefined;
  children: ReactNode;
}) {
  const { label, dismissible, maxHeight, children } = props;
  const sheet = useRef<HTMLDivElement>(null);
  const handle = useSheetMotion(sheet, dismissible);
  useLayoutEffect(() => takeFirstFocus(sheet.current), []);
  const { safeArea, keyboardHeight } = useValue(deviceFacts);
  return (
    <div className={styles.place} style={{ paddingBlockStart: safeArea.top }}>
      <div
        ref={sheet}
        className={styles.sheet}
        style={{ maxHeight, paddingBlockEnd: Math.max(safeArea.bottom, keyboardHeight) }}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
      >
        {dismissible ? <div className={styles.handle} {...handle} /> : <div className={styles.noHandle} />}
        {children}
      </div>
    </div>
  );
}

/** Moves a sheet with its route, and lets it be pulled down. Spread the result on the sheet's handle. */
function useSheetMotion(sheet: RefObject<HTMLElement | null>, dismissible: boolean) {
  const { navigator, route } = useUiContext();
  const animation = route!.animation;
  const curve = useRef<Curve>(easeOut);
  useMotion(sheet, animation, (progress) =>
    progress === 1 ? {} : { transform: `translateY(${(1 - curve.current(progress)) * 100}%)` },
  );
  return usePull(
    sheet,
    dismissible
      ? {
          canMove: (direction) => direction > 0,
          move(distance) {
            const shown = curve.current(animation.value);
            // From now on the sheet follows the finger exactly.
            curve.current = linear;
            animation.value = Math.min(Math.max(shown - distance / sheet.current!.offsetHeight, 0), 1);
          },
          end(fling) {
            if (fling > 0 || (fling === 0 && animation.value < 0.5)) navigator.maybePop();
            // A guard may have refused.
            if (route!.isCurrent) void animation.animateTo(1, { durationMs: 200, curve: easeOut });
          },
        }
      : null,
  );
}
