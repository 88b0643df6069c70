import { cssColor } from "../../base/color.ts";
import { segmentsOf } from "../../kit/shells/segments.tsx";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { cssShadows } from "../../theme/box-shadow.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./segmented-choice.module.css";

/** A choice between a few words. */
export function ArmorSegmentedChoice(props: {
  /** Parts of the page, or values of a setting. */
  kind: "tabs" | "choice";
  /** The name of the choice for screen readers. */
  name: string;
  labels: readonly string[];
  selected: number;
  /** Without it the choice is only shown. */
  onSelect: ((index: number) => unknown) | null;
  /** As wide as its place. */
  expand?: boolean;
  /** Looks faded, since the choice has no effect at present. It can still be changed. */
  disabled?: boolean;
  /** A segment that warns while it is selected. */
  warning?: number;
}) {
  const { kind, name, labels, selected, onSelect, expand = false, disabled = false, warning } = props;
  const { segmentOnShadow } = skinTokensOf(useUiContext());
  const { row, segment } = segmentsOf({ kind, name, count: labels.length, selected, onChanged: onSelect });
  const { shadows, ringColor } = segmentOnShadow;
  const look = {
    boxShadow: cssShadows(shadows),
    borderColor: ringColor === null ? "transparent" : cssColor(ringColor),
  };
  return (
    <div {...row} className={`${styles.track} ${expand ? styles.expand : ""} ${disabled ? styles.disabled : ""}`}>
      {labels.map((label, i) => (
        <button
          key={label}
          {...segment(i)}
          className={`${styles.segment} ${i === warning ? styles.warning : ""}`}
          style={i === selected ? look : undefined}
        >
          <span data-label={label}>{label}</span>
        </button>
      ))}
    </div>
  );
}
