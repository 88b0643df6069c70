import type { KeyboardEvent, ReactNode } from "react";
import { NListTile } from "../content/rows/list-tile.tsx";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import styles from "./option-sheet.module.css";

/** Options for a sheet, one of them marked. Choosing one doesn't close the sheet: `onSelected` does. */
export function NOptionSheet<T>(props: {
  options: readonly (readonly [value: T, label: string])[];
  selected: T | null;
  onSelected: (value: T) => unknown;
  enabled?: boolean;
  /** Names the group of options to people who can't see it. */
  label: string;
  leadingBuilder?: ((value: T) => ReactNode) | null | undefined;
}) {
  const { options, selected, onSelected, enabled = true, label, leadingBuilder } = props;
  return (
    <div
      ref={showSelected}
      className={styles.options}
      role="radiogroup"
      aria-label={label}
      aria-disabled={!enabled || undefined}
      onKeyDown={moveThroughOptions}
    >
      {options.map((option) => {
        const [value, text] = option;
        const isSelected = Object.is(value, selected);
        return (
          <NListTile
            key={options.indexOf(option)}
            title={text}
            leading={leadingBuilder?.(value)}
            trailing={isSelected && <NIcon glyph={glyphs.check} size={24} className={styles.check} />}
            role="radio"
            aria-checked={isSelected}
            onTap={enabled ? () => onSelected(value) : null}
          />
        );
      })}
    </div>
  );
}

/** Scrolls to the selected option, which may stand below the visible part of the list. */
function showSelected(list: HTMLElement | null): void {
  const selected = list?.querySelector("[aria-checked=true]");
  if (!list || !selected) return;
  // `scrollIntoView` would also move the sheet, which is still coming in.
  list.scrollTop = selected.getBoundingClientRect().bottom - list.getBoundingClientRect().top - list.clientHeight / 2;
}

function moveThroughOptions(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step === undefined) return;
  event.preventDefault();
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=radio]")];
  const next = options.indexOf(event.target as HTMLElement) + step;
  options.at(next % options.length)?.focus();
}
