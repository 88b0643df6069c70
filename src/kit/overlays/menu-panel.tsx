/*
 * Draws the lines of a menu, with a search field on top if wanted, and handles choosing by pointer
 * and by keys. The focus stays on the field or the list while a highlighted item, kept in state,
 * moves through the lines; its id is passed on as the active descendant. Typing, arrow keys and
 * hovering all set that one highlight, and both Enter and a click end in the same choosing step.
 * Whether a line can be chosen is decided in one helper that all these paths share.
 */
import { type CSSProperties, type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from "react";
import { cssColor } from "../../base/color.ts";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { cssShadows } from "../../theme/box-shadow.ts";
import { backdropFilter } from "../../theme/theme-css.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NScrollHints } from "../content/lists/scroll-hints.tsx";
import { controlLabelsOf } from "../control-labels.ts";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { runAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import type { NSheetAction } from "./anchored-menu.tsx";
import styles from "./menu-panel.module.css";

/** The lines of a menu, for mouse, touch and keyboard. The menu closes before the chosen action runs. */
export function NMenuPanel(props: { items: readonly NSheetAction[]; filterable: boolean; close: () => void }) {
  const { items, filterable, close } = props;
  const context = useUiContext();
  const skin = skinTokensOf(context);
  const theme = useTheme();
  const [query, setQuery] = useState("");
  // Holds the item itself and not its position, so filtering can't shift the highlight to a
  // different line.
  const [highlighted, setHighlighted] = useState<NSheetAction | null>(null);
  const visible = matching(items, query);
  const id = useId();
  // Counts in the unfiltered list, so a row keeps its id and key while the query changes.
  const idOf = (item: NSheetAction) => `${id}${items.indexOf(item)}`;
  const list = useRef<HTMLDivElement>(null);
  const search = useRef<HTMLInputElement>(null);
  // The field exists only in a filterable menu; otherwise the list takes the focus, so that key
  // presses reach the panel.
  useLayoutEffect(() => (search.current ?? list.current)!.focus(), []);

  // A line that can't be chosen leaves the menu open. One without `onSelected` merely closes it.
  const choose = (item: NSheetAction) => {
    if (!canChoose(item)) return;
    close();
    if (item.onSelected) runAction(item.onSelected);
  };
  // Enter is left alone while an input method is composing, since it then confirms the text and
  // doesn't choose a line.
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step !== undefined) {
      const next = nextChoice(visible, highlighted, step);
      setHighlighted(next);
      // The row is already on the page, as the next item comes from the visible ones, so there is
      // no need to wait for the new highlight to render.
      if (next) document.getElementById(idOf(next))?.scrollIntoView({ block: "nearest" });
    } else if (event.key === "Enter" && highlighted && !event.nativeEvent.isComposing) choose(highlighted);
    else return;
    // Reached just by the keys handled above. Other keys have returned, so typing in the field
    // still works, while the arrows don't move its cursor.
    event.preventDefault();
  };
  // Matches against the new text, because `query` still holds the old one during this call.
  // Emptying the field highlights the first line that can be chosen, too.
  const filter = (text: string) => {
    setQuery(text);
    setHighlighted(matching(items, text).find(canChoose) ?? null);
  };

  const look = {
    "--text": cssColor(skin.text),
    "--muted": cssColor(skin.text3),
    "--accent": cssColor(skin.accent),
    "--accent-text": cssColor(skin.accentText),
    "--hover": cssColor(skin.hover),
    "--line": cssColor(skin.sideBorder),
    "--row-radius": `${Math.max(skin.radiusControl - 3, 0)}px`,
    borderColor: cssColor(skin.glassBorder),
    borderRadius: Math.min(skin.radiusControl + 3, skin.radiusCard),
    background: cssColor(skin.opaqueSurface),
    backdropFilter: backdropFilter(skin.blur2 / 2, theme.skin?.saturation),
    boxShadow: cssShadows(skin.cardShadow.shadows),
  } as CSSProperties;
  // The highlighted item may be missing from the visible ones when `items` has changed; then no id
  // is given, rather than one without an element.
  const active = highlighted && visible.includes(highlighted) ? idOf(highlighted) : undefined;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the list in it.
    <div className={styles.panel} style={look} onKeyDown={onKeyDown}>
      {filterable && (
        <input
          ref={search}
          className={styles.search}
          role="combobox"
          aria-expanded="true"
          aria-controls={id}
          aria-activedescendant={active}
          aria-label={controlLabelsOf(context).search}
          placeholder={controlLabelsOf(context).search}
          autoComplete="off"
          value={query}
          onChange={(event) => filter(event.target.value)}
        />
      )}
      <NScrollHints color={skin.sideBorder} style="line">
        <div ref={list} id={id} className={styles.list} role="menu" tabIndex={-1} aria-activedescendant={active}>
          {visible.map((item) =>
            item.label === "" ? (
              <hr key={idOf(item)} className={styles.separator} />
            ) : (
              <MenuRow
                key={idOf(item)}
                id={idOf(item)}
                item={item}
                highlighted={item === highlighted}
                onHover={() => setHighlighted(canChoose(item) ? item : null)}
                onChoose={() => choose(item)}
              />
            ),
          )}
        </div>
      </NScrollHints>
    </div>
  );
}

/**
 * An item with `checked` set, even to false, is announced as a checkbox; one without it is a plain
 * menu item. `leading` wins over `icon`.
 */
function MenuRow(props: {
  id: string;
  item: NSheetAction;
  highlighted: boolean;
  onHover: () => void;
  onChoose: () => void;
}) {
  const { id, item, highlighted, onHover, onChoose } = props;
  const { label, icon, leading, checked } = item;
  return (
    <button
      type="button"
      id={id}
      {...(checked === undefined ? { role: "menuitem" } : { role: "menuitemcheckbox", "aria-checked": checked })}
      tabIndex={-1}
      className={`${styles.row} ${highlighted ? styles.highlighted : ""}`}
      disabled={!canChoose(item)}
      onPointerEnter={onHover}
      onClick={onChoose}
    >
      <span className={styles.leading}>{leading ?? (icon && <NIcon glyph={icon} size={15} />)}</span>
      <span className={styles.label}>{label}</span>
      {checked && <NIcon glyph={glyphs.check} size={15} className={styles.check} />}
    </button>
  );
}

/**
 * An empty label marks a separator. `enabled` counts as true when it is left out.
 */
function canChoose(item: NSheetAction): boolean {
  return item.label !== "" && item.enabled !== false;
}

/**
 * Finds the query anywhere in a label, ignoring case and outer spaces: " ED " matches both "Edit"
 * and "Need". A blank query returns the list as it is, while any other drops the separators.
 */
function matching(items: readonly NSheetAction[], query: string): readonly NSheetAction[] {
  const wanted = query.trim().toLowerCase();
  return wanted === "" ? items : items.filter(({ label }) => label !== "" && label.toLowerCase().includes(wanted));
}

/** The next line that can be chosen, around both ends. */
function nextChoice(items: readonly NSheetAction[], from: NSheetAction | null, step: number): NSheetAction | null {
  const start = from ? items.indexOf(from) : -1;
  // Without a starting line in the list, the search begins just outside it: down tries index 0
  // first, up tries the last.
  const before = start >= 0 ? start : step > 0 ? -1 : items.length;
  for (let i = 1; i <= items.length; i++) {
    // Twice the length is added because a remainder in JavaScript can be negative. Going up from
    // index 0 of 3 gives (0 - 1 + 6) % 3 = 2, the last line. The final round returns to the start,
    // so a sole choice stays highlighted.
    const item = items[(before + i * step + items.length * 2) % items.length]!;
    if (canChoose(item)) return item;
  }
  // The list is empty or holds nothing that can be chosen, and the caller clears the highlight.
  return null;
}
