import type { CSSProperties } from "react";
import { cssColor, withOpacity } from "../../base/color.ts";
import { GradientFill } from "../../theme/theme-provider.tsx";
import type { Glyph } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { fillBehindTexts } from "../text-fill.ts";
import { useTheme } from "../use-theme.tsx";
import styles from "./segmented-tabs.module.css";
import { segmentsOf } from "./segments.tsx";

/** A row of equal segments, one of them chosen: its highlight slides to the next one. */
export function NSegmentedTabs(props: {
  labels: readonly string[];
  icons?: readonly (Glyph | null)[] | null;
  /** The rounded form, which is as wide as its parent and moves with more spring. */
  pill?: boolean;
  height?: number;
  selectedIndex: number;
  onChanged: (index: number) => unknown;
}) {
  const { labels, icons, pill = false, height, onChanged } = props;
  const { actionGradient } = useTheme().tokens;
  if (labels.length === 0) return null;
  const selected = Math.min(Math.max(props.selectedIndex, 0), labels.length - 1);
  const look = {
    "--count": labels.length,
    "--selected": selected,
    "--selected-color": actionGradient ? "var(--color-on-action)" : undefined,
    "--glow": pill && actionGradient ? cssColor(withOpacity(actionGradient.colors[0]!, 0.7)) : undefined,
    height,
  } as CSSProperties;

  const { row, segment } = segmentsOf({ kind: "tabs", count: labels.length, selected, onChanged });
  const form = `${pill ? styles.pill : styles.plain} ${height === undefined ? "" : styles.fixed}`;
  return (
    <div className={`${styles.tabs} ${form}`}>
      <div className={styles.track} style={look} {...row}>
        <div className={styles.highlight}>
          {actionGradient && <GradientFill gradient={fillBehindTexts(actionGradient)} className={styles.fill} />}
        </div>
        {labels.map((label, i) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a segment whose text changes, such as a count, stays the same one.
            key={i}
            {...segment(i)}
            className={styles.segment}
          >
            {icons?.[i] && <NIcon glyph={icons[i]} />}
            <span className={styles.label} data-label={label}>
              {label}
            </span>
          </button>
        ))}
      </div>
    </div>
  );
}
