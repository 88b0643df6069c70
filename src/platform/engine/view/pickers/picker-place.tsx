/*
 * Frames a picker as a modal dialog. Without a point the stylesheet alone places it; with one, the
 * box is positioned by script, since its size is known only after layout.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styles from "./pickers.module.css";

/** A point of the app's page. */
export interface Place {
  readonly x: number;
  readonly y: number;
}

const MARGIN = 8;

/** The surface of a picker: a sheet at the lower edge, or a box beside the mouse that stays inside the window. */
export function PickerPlace(props: { near: Place | null; usesKeys: boolean; label: string; children: ReactNode }) {
  const { near, label, children } = props;
  // Begins with how the picker was opened and turns on at the first key, even one that a child
  // handles; it never turns off again.
  const [usesKeys, setUsesKeys] = useState(props.usesKeys);
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!near) return;
    const element = box.current!;
    const room = element.parentElement!;
    // With a size of 200 in a space of 1000, 950 becomes 792. If the box is larger than the space,
    // the outer `max` wins and keeps its start visible.
    const within = (at: number, size: number, space: number) => Math.max(Math.min(at, space - size - MARGIN), MARGIN);
    // Observing also reports once at the beginning, which sets the first position. Later calls
    // follow a growing box or a resized window.
    const sizes = new ResizeObserver(() => {
      element.style.left = `${within(near.x, element.offsetWidth, room.clientWidth)}px`;
      element.style.top = `${within(near.y, element.offsetHeight, room.clientHeight)}px`;
    });
    sizes.observe(element);
    sizes.observe(room);
    return () => sizes.disconnect();
  }, [near]);
  return (
    <div className={near ? styles.free : styles.low} onKeyDownCapture={() => setUsesKeys(true)}>
      <div
        ref={box}
        className={`${styles.picker} ${usesKeys ? styles.keys : ""}`}
        role="dialog"
        aria-modal="true"
        aria-label={label || undefined}
      >
        {label && <h2 className={styles.label}>{label}</h2>}
        {children}
      </div>
    </div>
  );
}
