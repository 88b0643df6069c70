/*
 * Draws the options of a select field as a listbox and turns presses into an answer of indices.
 * With a single choice the first press finishes. With several, presses only change the local set
 * until the person confirms or cancels. Focus lies on the rows themselves, so `moveInList` needs
 * no state of its own and reads the position from the document; the page menu shares it.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { pageTexts } from "../page-language.tsx";
import type { Picker } from "../view-messages.ts";
import type { Finish } from "./open-picker.tsx";
import styles from "./pickers.module.css";

type Options = Extract<Picker, { kind: "options" }>;

/** The list of a page's select field. */
export function OptionList({ picker: { options, multiple, label }, finish }: { picker: Options; finish: Finish }) {
  const texts = pageTexts();
  const list = useRef<HTMLDivElement>(null);
  // Indices count all entries, group headings included, because the answer refers to positions in
  // `options`. Filtering the headings out before counting would shift every later index.
  const [chosen, setChosen] = useState(
    () => new Set(options.flatMap((option, index) => (option.selected && !option.isGroup ? [index] : []))),
  );

  // Runs once, before the first paint, so the list never appears at the wrong place. Focusing
  // without scrolling keeps the centred position.
  useLayoutEffect(() => {
    const first = list.current!.querySelector<HTMLElement>('[aria-selected="true"]') ?? rowsOf(list.current!)[0];
    first?.scrollIntoView({ block: "center" });
    first?.focus({ preventScroll: true });
  }, []);

  function choose(index: number) {
    if (!multiple) return finish({ kind: "options", chosen: [index] });
    // A copy, since React skips the update when it gets the same set again. `delete` answers false
    // for an index that wasn't chosen, which is then added.
    const changed = new Set(chosen);
    if (!changed.delete(index)) changed.add(index);
    setChosen(changed);
  }

  return (
    <>
      <div
        ref={list}
        className={styles.list}
        role="listbox"
        tabIndex={-1}
        aria-label={label}
        aria-multiselectable={multiple}
        onKeyDown={moveInList}
      >
        {options.map((option, index) =>
          option.isGroup ? (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes while it is open.
            <div key={index} className={styles.group} role="presentation">
              {option.text}
            </div>
          ) : (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes while it is open.
              key={index}
              type="button"
              role="option"
              className={`${styles.row} ${option.inGroup ? styles.inGroup : ""}`}
              aria-selected={chosen.has(index)}
              disabled={option.disabled}
              onClick={() => choose(index)}
            >
              <span className={multiple ? styles.box : styles.dot} aria-hidden="true" />
              <span className={styles.text}>{option.text || "\u00a0"}</span>
            </button>
          ),
        )}
      </div>
      {multiple && (
        <div className={styles.actions}>
          <button type="button" onClick={() => finish(null)}>
            {texts.cancel}
          </button>
          <button type="button" onClick={() => finish({ kind: "options", chosen: [...chosen] })}>
            {texts.done}
          </button>
        </div>
      )}
    </>
  );
}

/**
 * Headings are no buttons and disabled options don't match, so keys pass over both.
 */
function rowsOf(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>("button:enabled")];
}

/** Arrows go through the rows, and a letter to the next one that begins with it. */
export function moveInList(event: KeyboardEvent<HTMLElement>): void {
  const rows = rowsOf(event.currentTarget);
  // -1 while the list itself has the focus: then both arrows lead to the first row.
  const at = rows.indexOf(document.activeElement as HTMLElement);
  const targets: Record<string, HTMLElement | undefined> = {
    ArrowDown: rows[Math.min(at + 1, rows.length - 1)],
    ArrowUp: rows[Math.max(at - 1, 0)],
    Home: rows[0],
    End: rows.at(-1),
  };
  // Space is left out because it presses the focused button, and Ctrl because it belongs to
  // shortcuts.
  const letter = event.key.length === 1 && event.key !== " " && !event.ctrlKey ? event.key.toLowerCase() : null;
  const begins = (row: HTMLElement) => row.textContent?.trim().toLowerCase().startsWith(letter!);
  // The search starts behind the focused row and comes to that row last. With row 2 of 5 focused,
  // the order is 3, 4, 0, 1, 2, so the same letter pressed again goes round all matches.
  const target = letter ? [...rows.slice(at + 1), ...rows.slice(0, at + 1)].find(begins) : targets[event.key];
  // Keys without a target, such as Tab and Enter, keep their usual effect.
  if (!target) return;
  event.preventDefault();
  target.focus();
}
