import { type PointerEvent, useRef } from "react";
import { pageTexts } from "./page-language.tsx";
import styles from "./selection-tools.module.css";
import type { EditCommand, PageSelection, SelectInput, SelectionEdge } from "./view-messages.ts";

/** What lies over text that was selected with a finger: a grip at each end, and what can be done with it. */
export function SelectionTools(props: {
  selection: PageSelection;
  select: (input: SelectInput) => void;
  edit: (command: EditCommand) => void;
}) {
  const { selection, select, edit } = props;
  const { start, end, place, hasText, editable } = selection;
  const texts = pageTexts();
  const commands: EditCommand[] = [
    ...(hasText && editable ? (["cut"] as const) : []),
    ...(hasText ? (["copy"] as const) : []),
    ...(editable ? (["paste"] as const) : []),
    "selectAll",
  ];
  // Without room above the selection the commands lie below it.
  const top = place.y >= 60 ? place.y - 56 : (end?.y ?? place.y) + 44;
  return (
    <>
      {start && <Grip edge="start" place={start} select={select} />}
      {end && <Grip edge="end" place={end} select={select} />}
      <div className={styles.row} style={{ top: `clamp(4px, ${top}px, 100% - 52px)` }}>
        <div className={styles.tools} role="toolbar" onPointerDown={keepFocus}>
          {commands.map((command) => (
            <button key={command} type="button" tabIndex={-1} onClick={() => edit(command)}>
              {texts[command]}
            </button>
          ))}
        </div>
      </div>
    </>
  );
}

/** Leaves the focus in the page's field, so that the keyboard still writes there. */
function keepFocus(event: PointerEvent): void {
  event.preventDefault();
}

function Grip({
  edge,
  place,
  select,
}: {
  edge: "start" | "end";
  place: SelectionEdge;
  select: (i: SelectInput) => void;
}) {
  /** From the finger to the middle of the line whose end it holds. */
  const reach = useRef<{ x: number; y: number } | null>(null);

  function move(event: PointerEvent, begins: boolean) {
    if (!reach.current) return;
    const { x, y } = reach.current;
    select({ type: "select", edge, begins, x: event.clientX + x, y: event.clientY + y });
  }

  return (
    <div
      className={styles[edge]}
      style={{ translate: `${place.x}px ${place.y}px` }}
      onPointerDown={(event) => {
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        reach.current = { x: place.x - event.clientX, y: place.y - place.height / 2 - event.clientY };
        move(event, true);
      }}
      onPointerMove={(event) => move(event, false)}
      onPointerUp={() => {
        reach.current = null;
      }}
    />
  );
}
