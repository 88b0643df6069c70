import { type PointerEvent, useLayoutEffect, useRef, useState } from "react";
import styles from "./suggestion-list.module.css";
import type { FieldSuggestions, KeyInput } from "./view-messages.ts";

const GAP = 4;
/** The largest height of the list: four rows and a half, so that the person sees that there are more. */
const HEIGHT = 216;
const ROW = 48;
const WIDTH = 240;
const MARGIN = 8;

/** What the page suggests for its field, below it or above, wherever there is room. The field keeps the keyboard. */
export function SuggestionList(props: {
  suggestions: FieldSuggestions;
  choose: (value: string | null) => void;
  takeKeys: (wants: (key: KeyInput) => boolean) => () => void;
}) {
  const { suggestions, choose, takeKeys } = props;
  const { field, options } = suggestions;
  const list = useRef<HTMLDivElement>(null);
  const [marked, setMarked] = useState(-1);

  useLayoutEffect(() => {
    const element = list.current!;
    const { style } = element;
    const view = element.parentElement!;
    const sizes = new ResizeObserver(() => {
      style.display = "";
      const room = { above: field.y - 2 * GAP, below: view.clientHeight - field.y - field.height - 2 * GAP };
      const isBelow = room.below >= Math.min(element.scrollHeight, HEIGHT) || room.below >= room.above;
      const height = Math.min(isBelow ? room.below : room.above, HEIGHT);
      style.top = isBelow ? `${field.y + field.height + GAP}px` : "auto";
      style.bottom = isBelow ? "auto" : `calc(100% - ${field.y - GAP}px)`;
      style.maxHeight = `${height}px`;
      // There is no list for a field that isn't in sight, or that fills the view.
      if (height < ROW || field.y + field.height < 0) style.display = "none";
    });
    sizes.observe(view);
    return () => sizes.disconnect();
  }, [field]);

  useLayoutEffect(
    () =>
      takeKeys(({ key, modifiers }) => {
        const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
        if (modifiers !== 0) return false;
        if (key === "Escape") choose(null);
        else if (key === "Enter" && marked >= 0) choose(options[marked]!.value);
        else if (steps[key]) {
          const next = Math.min(Math.max(marked + steps[key], -1), options.length - 1);
          setMarked(next);
          list.current!.children[next]?.scrollIntoView({ block: "nearest" });
        } else return false;
        return true;
      }),
    [takeKeys, choose, options, marked],
  );

  const width = Math.max(field.width, WIDTH);
  return (
    <div
      ref={list}
      className={styles.list}
      style={{
        left: `max(${MARGIN}px, min(${field.x}px, 100% - ${width + MARGIN}px))`,
        width: `min(${width}px, 100% - ${2 * MARGIN}px)`,
      }}
      role="listbox"
      onPointerDown={keepFocus}
    >
      {options.map(({ value, label }, index) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: other options make another list.
          key={index}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={index === marked}
          onClick={() => choose(value)}
        >
          <span>{value}</span>
          {label && <small>{label}</small>}
        </button>
      ))}
    </div>
  );
}

function keepFocus(event: PointerEvent): void {
  event.preventDefault();
}
