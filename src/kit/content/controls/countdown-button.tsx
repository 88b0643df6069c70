/*
 * Shows an action button that stays disabled while its own countdown runs, and then gives it the
 * real action. The countdown drives the label and the fuse, whose burst and celebration go to the
 * two painters around the button. When the count reaches 0, a copy of the waiting button fades out
 * over the live one, unless reduced motion is on.
 */
import { useLayoutEffect, useState } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { useOwned, useSelected } from "../../../toolkit/use-value.ts";
import { CountdownFuse } from "../../art/countdown-fuse.ts";
import { NCountdownShinePainter, NFusePainter } from "../../art/countdown-fuse-view.tsx";
import type { PressAction } from "../../press.tsx";
import type { NTone } from "../../tone.ts";
import { useTheme } from "../../use-theme.tsx";
import { NActionButton } from "./action-button.tsx";
import { NCountdown } from "./countdown.ts";
import styles from "./countdown-button.module.css";

/** A button for what can't be undone: it can't be pressed before its countdown has run out. */
export function NCountdownButton(props: {
  label: string;
  onPressed: PressAction;
  /** Read once: changing it doesn't begin anew. */
  seconds: number;
  tone: NTone;
  busy?: boolean;
  /** Names the waiting button to people who can't see it. */
  countingLabel?: ((seconds: number) => string) | null;
}) {
  const { label, onPressed, seconds, tone, busy = false, countingLabel } = props;
  const { tokens } = useTheme();
  const countdown = useOwned(() => new NCountdown(seconds));
  const fuse = useOwned(() => new CountdownFuse(countdown));
  const remaining = useSelected(countdown, () => countdown.remaining);
  const calm = useSelected(deviceFacts, reducedMotion);
  const counting = remaining >= 1;
  // As a layout effect this configures the fuse before the browser paints, and again when reduced
  // motion or the theme's spark rate changes.
  useLayoutEffect(() => fuse.configure(!calm, tokens.sparkRate), [fuse, calm, tokens.sparkRate]);

  // The waiting form fades out over the one that can be pressed.
  const [fading, setFading] = useState(false);
  const [wasCounting, setWasCounting] = useState(counting);
  // Setting state while rendering makes React render again before it commits, so the fading copy
  // is already there when the live button first appears. `wasCounting` has to follow at once, or
  // the condition would hold again on each pass.
  if (wasCounting !== counting) {
    setWasCounting(counting);
    setFading(!counting && !calm);
  }
  const text = counting ? `${label} (${remaining})` : label;
  const look = {
    filled: true,
    danger: tone === "danger",
    gradient: tokens.dangerGradient,
    shadows: tokens.dangerShadows,
    tabularFigures: true,
  };
  // `busy` is held back while counting, because a busy `NActionButton` isn't disabled even when
  // its `onPressed` is null. The outgoing copy carries the label of the last second, "(1)";
  // `inert` keeps it from taking presses or focus meant for the button below, and the end of its
  // animation removes it.
  return (
    <NFusePainter burst={fuse.burst} counting={counting}>
      <NCountdownShinePainter celebration={fuse.celebration}>
        <NActionButton
          {...look}
          label={text}
          semanticLabel={counting && countingLabel ? `${text}, ${countingLabel(remaining)}` : undefined}
          onPressed={counting ? null : onPressed}
          busy={busy && !counting}
        />
        {fading && (
          <div className={styles.outgoing} inert onAnimationEnd={() => setFading(false)}>
            <NActionButton {...look} label={`${label} (1)`} onPressed={null} />
          </div>
        )}
      </NCountdownShinePainter>
    </NFusePainter>
  );
}
