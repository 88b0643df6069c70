import { type MouseEvent, type PointerEvent, useRef } from "react";
import styles from "./player-gestures.module.css";
import type { PlayerViewState } from "./player-view-state.ts";

/** A finger that has moved further drags. */
const SLOP = 18;
const DOUBLE_TAP_MS = 300;
const DOUBLE_TAP_DISTANCE = 100;

type Drag = "seek" | "volume" | "nothing";

interface Touch {
  readonly id: number;
  readonly startX: number;
  readonly startY: number;
  x: number;
  y: number;
  /** Null until it has moved far enough. */
  drag: Drag | null;
}

/** What fingers and the mouse do on the film itself. A tap is answered at once, also when it turns out to be a double one. */
export function PlayerGestures({ view }: { view: PlayerViewState }) {
  const touch = useRef<Touch | null>(null);
  const hasDragged = useRef(false);
  const lastTap = useRef({ at: Number.NEGATIVE_INFINITY, x: 0, y: 0 });

  const begin = (event: PointerEvent) => {
    if (event.button !== 0 || !event.isPrimary) return;
    const { pointerId: id, clientX: x, clientY: y } = event;
    event.currentTarget.setPointerCapture(id);
    touch.current = { id, startX: x, startY: y, x, y, drag: null };
  };
  const move = ({ pointerId, clientX: x, clientY: y }: PointerEvent) => {
    const current = touch.current;
    if (current?.id !== pointerId) return;
    current.drag ??= dragOf(current, x, y, view);
    if (current.drag === null) return;
    if (current.drag === "seek") view.dragSeek(x - current.x);
    else if (current.drag === "volume") view.dragVolume(x, y - current.y);
    Object.assign(current, { x, y });
  };
  const end = ({ pointerId }: PointerEvent) => {
    const current = touch.current;
    if (current?.id !== pointerId) return;
    touch.current = null;
    hasDragged.current = current.drag !== null;
    if (current.drag === "seek") view.endSeek();
  };
  // On the click, not when the finger is lifted: the click would then hit the control that has just appeared there.
  const tap = ({ clientX: x, clientY: y, timeStamp: at }: MouseEvent) => {
    if (hasDragged.current) return;
    const last = lastTap.current;
    const isSecond = at - last.at < DOUBLE_TAP_MS && Math.hypot(x - last.x, y - last.y) < DOUBLE_TAP_DISTANCE;
    lastTap.current = { at: isSecond ? Number.NEGATIVE_INFINITY : at, x, y };
    if (isSecond && view.isInteractive) view.onDoubleTap(x);
    else view.onTap();
  };
  const cancel = () => {
    if (touch.current?.drag === "seek") view.previewSeek(null);
    touch.current = null;
  };
  return (
    <div
      className={styles.gestures}
      aria-hidden
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={cancel}
      onClick={tap}
    />
  );
}

function dragOf({ startX, startY }: Touch, x: number, y: number, view: PlayerViewState): Drag | null {
  const [across, down] = [Math.abs(x - startX), Math.abs(y - startY)];
  if (Math.max(across, down) < SLOP) return null;
  if (across > down) return view.isSeekable ? "seek" : "nothing";
  return view.isInteractive ? "volume" : "nothing";
}
