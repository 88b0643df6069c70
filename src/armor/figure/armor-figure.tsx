import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { mascotAnimates } from "../../kit/art/mascot-image.tsx";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useOwned, useSelected } from "../../toolkit/use-value.ts";
import type { ArmorStance, FpItem, FpMode } from "../armor-vocabulary.ts";
import { ArmorBodyPainter } from "./armor-body-painter.tsx";
import { ArmorChipsPainter } from "./armor-chips-painter.tsx";
import { ArmorEffectsPainter } from "./armor-effects-painter.tsx";
import styles from "./armor-figure.module.css";
import type { FigureMotionLevel } from "./armor-figure-model.ts";
import { type ArmorFigureLink, ArmorFigureViewState, figureMotionLevelOf } from "./armor-figure-view-state.ts";
import {
  type ArmorChipText,
  type ArmorFigureFraming,
  type ArmorFigureLayout,
  CHIP_HEIGHT,
  type ChipLayout,
  computeFigureLayout,
} from "./figure-layout.ts";

export interface ArmorFigureProps {
  /** How each item is handled; of one without a mode sites read the real value. */
  readonly modes: Readonly<Partial<Record<FpItem, FpMode>>>;
  readonly stance: ArmorStance;
  readonly framing: ArmorFigureFraming;
  /** What stands beside the whole figure, where there is room for it. */
  readonly chips?: Readonly<Partial<Record<FpItem, ArmorChipText>>>;
  /** Tells the figure what sites read. */
  readonly link?: ArmorFigureLink;
  /** Without one it moves as much as skin and device want. */
  readonly motionLevel?: FigureMotionLevel;
  /** Puts the armor on when it is first shown. */
  readonly playIntro?: boolean;
  /** Its name for screen readers; without one they read the labels of the chips. */
  readonly semanticLabel?: string;
  /** In pixels. It is as wide as its place, and as high as it then needs unless that is too much. */
  readonly maxHeight?: number;
}

/**
 * The protection as a suit of armor: each plate is a trait of the device, its light says how that is handled, and an
 * empty place lets sites through.
 */
export function ArmorFigure(props: ArmorFigureProps) {
  const { modes, stance, framing, chips, link, playIntro = false, maxHeight = Number.POSITIVE_INFINITY } = props;
  const context = useUiContext();
  const { colors } = useTheme();
  useSelected(deviceFacts, (facts) => facts.value.reducedMotion);
  const frame = useRef<HTMLDivElement>(null);
  const [maxWidth, setMaxWidth] = useState<number | null>(null);
  useWidth(frame, setMaxWidth);
  const hasChips = chips !== undefined;
  const layout = useMemo(
    () => (maxWidth === null ? null : computeFigureLayout(framing === "bust", hasChips, maxHeight, maxWidth)),
    [framing, hasChips, maxHeight, maxWidth],
  );
  const settings = {
    modes,
    stance,
    layout,
    motionLevel: props.motionLevel ?? figureMotionLevelOf(context),
    idles: mascotAnimates(context),
    accent: colors.primary,
  };
  const state = useOwned(() => new ArmorFigureViewState(settings, playIntro, context.tickersEnabled));
  useLayoutEffect(() => state.update(settings));
  useLayoutEffect(() => {
    if (!link) return;
    link.attached = state;
    return () => {
      // Another figure may have taken over the link by now.
      if (link.attached === state) link.attached = null;
    };
  }, [link, state]);

  const label =
    props.semanticLabel ??
    Object.values(chips ?? {})
      .map((chip) => chip.label)
      .join(", ");
  return (
    <div
      ref={frame}
      className={styles.figure}
      style={{ height: layout?.height }}
      {...(label ? { role: "img", "aria-label": label } : { "aria-hidden": true })}
    >
      {layout && (
        <>
          <ArmorBodyPainter model={state.model} layout={layout} />
          <ArmorEffectsPainter model={state.model} layout={layout} />
          {layout.chips.size > 0 && <ArmorChipsPainter model={state.model} layout={layout} />}
          {[...layout.chips].map(([item, place]) => {
            const text = chips?.[item];
            return text && <Chip key={item} text={text} mode={modes[item] ?? "pass"} place={place} layout={layout} />;
          })}
        </>
      )}
    </div>
  );
}

function Chip(props: { text: ArmorChipText; mode: FpMode; place: ChipLayout; layout: ArmorFigureLayout }) {
  const { text, mode, place, layout } = props;
  const { side, textX, centreY } = place;
  const start = side === "left" ? layout.width - textX : textX;
  const maxWidth = Math.max(layout.chipWidth - 8, layout.width - start - 4);
  return (
    <div
      className={styles.chip}
      data-side={side}
      data-mode={mode}
      style={{ top: centreY - CHIP_HEIGHT / 2, [side === "left" ? "right" : "left"]: start, maxWidth }}
    >
      <div className={styles.title}>
        <span>{text.label}</span>
      </div>
      <div className={styles.detail}>
        <span>
          <b>{text.modeLabel}</b> · {text.detail}
        </span>
      </div>
    </div>
  );
}
