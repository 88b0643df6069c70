/*
 * Draws one radio button for each quality and keeps no choice itself: the mark follows `selected`,
 * and a tap merely hands the quality to `onSelected`. The caller has to pass the new choice back
 * in, or the mark stays where it was.
 */
import { useId } from "react";
import { snifferLocalizationsOf } from "../base/localizations.ts";
import { Ink } from "../kit/ink.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { qualityNameOf, sizeTextOf } from "./medium-texts.ts";
import styles from "./quality-picker.module.css";
import type { Quality } from "./sniffed-item.ts";

/** The qualities of a film side by side; more than four scroll. */
export function QualityPicker(props: {
  qualities: readonly Quality[];
  /**
   * Matched by `variant` and not by identity, so an equal quality from a newer list is still
   * marked. Null counts too: it stands for the medium itself.
   */
  selected: Quality;
  onSelected: (quality: Quality) => void;
}) {
  const { qualities, selected, onSelected } = props;
  const context = useUiContext();
  // Radio buttons of one name exclude each other, so two pickers on the screen need different
  // names.
  const group = useId();
  return (
    <div
      className={styles.row}
      role="radiogroup"
      aria-label={snifferLocalizationsOf(context).pick("清晰度", "Quality")}
    >
      {qualities.map((quality) => (
        <label key={quality.variant} className={styles.quality} data-pressable>
          <Ink />
          <input
            type="radio"
            name={group}
            checked={quality.variant === selected.variant}
            onChange={() => onSelected(quality)}
          />
          <span className={styles.name}>{qualityNameOf(context, quality)}</span>
          <span className={styles.size}>{sizeTextOf(context, quality)}</span>
        </label>
      ))}
    </div>
  );
}
