import { type PointerEvent, useRef, useState } from "react";
import styles from "./player-seek-bar.module.css";

/** How far a film has been played and loaded, from 0 to 1. A finger on it chooses another place. */
export function PlayerSeekBar(props: {
  value: number;
  buffered: number;
  /** Where the film is while another place is being chosen. */
  mark: number | null;
  onChange: (value: number) => void;
  /** Without one the place can't be chosen. */
  onChangeEnd: ((value: number) => void) | null;
  onCancel: () => void;
  label: string;
  /** The place as a time. */
  valueText: string;
  compact: boolean;
}) {
  const { value, buffered, mark, onChange, onChangeEnd, onCancel, label, valueText, compact } = props;
  const bar = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<number | null>(null);
  const shown = clamp(dragged ?? value);

  const drag = (event: PointerEvent) => {
    const { left, width } = bar.current!.getBoundingClientRect();
    const place = width > 0 ? clamp((event.clientX - left) / width) : 0;
    setDragged(place);
    onChange(place);
    return place;
  };
  const end = (finish: (place: number) => void) => (event: PointerEvent) => {
    if (dragged === null) return;
    // Where the finger has left, which a slow phone may not have drawn yet.
    const place = event.type === "pointerup" ? drag(event) : dragged;
    setDragged(null);
    finish(place);
  };
  const percent = (part: number) => `${clamp(part) * 100}%`;
  return (
    <div
      ref={bar}
      className={`${styles.bar} ${compact ? styles.compact : ""} ${dragged === null ? "" : styles.dragging}`}
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(shown * 100)}
      aria-valuetext={valueText}
      aria-disabled={!onChangeEnd || undefined}
      onPointerDown={(event) => {
        if (!onChangeEnd || event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        drag(event);
      }}
      onPointerMove={(event) => dragged !== null && drag(event)}
      onPointerUp={end((place) => onChangeEnd?.(place))}
      onPointerCancel={end(onCancel)}
    >
      <div className={styles.track}>
        <div className={styles.buffered} style={{ width: percent(buffered) }} />
        <div className={styles.played} style={{ width: percent(shown) }} />
        {mark !== null && <div className={styles.mark} style={{ insetInlineStart: percent(mark) }} />}
        {!compact && <div className={styles.thumb} style={{ insetInlineStart: `calc((100% - 14px) * ${shown})` }} />}
      </div>
    </div>
  );
}

function clamp(value: number): number {
  return Math.min(Math.max(value, 0), 1);
}
