/*
 * Asks for one value out of a list and resolves to it, or to undefined when nothing was picked.
 * Where floating sheets are preferred, the options become menu lines whose actions write to a
 * local variable; otherwise a bottom sheet hands the answer over through its close function. Both
 * branches are awaited and leave their answer in that same variable, which then decides whether
 * the extra action runs and what is returned.
 */
import type { ReactNode } from "react";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { NListTile } from "../content/rows/list-tile.tsx";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { type PressAction, runAction } from "../press.tsx";
import { menuAnchor, menuSeparator, type NSheetAction, showAnchoredMenu } from "./anchored-menu.tsx";
import { showBottomSheet } from "./bottom-sheet.tsx";
import styles from "./choice-sheet.module.css";
import { NOptionSheet } from "./option-sheet.tsx";
import { prefersFloatingSheets } from "./sheet-theme.ts";

interface ChoiceOptions<T> {
  readonly leadingBuilder?: ((value: T) => ReactNode) | null;
  /** One more line, which leads elsewhere: `onExtra` runs when the sheet has closed. */
  readonly extraLabel?: string | null;
  readonly onExtra?: PressAction | null;
}

/**
 * Asks for one of several values; answers nothing when none was chosen. A sheet on phones, a menu where the
 * person pressed on desktops.
 */
export async function showChoiceSheet<T>(
  context: UiContext,
  options: readonly (readonly [value: T, label: string])[],
  current: T,
  title: string,
  { leadingBuilder, extraLabel, onExtra }: ChoiceOptions<T> = {},
): Promise<T | undefined> {
  // Without `onExtra` the label is dropped, so neither branch shows a line that would do nothing.
  const extra = onExtra ? extraLabel : null;
  // The value is wrapped in an object, so that a picked value of undefined or the string "extra"
  // isn't mistaken here for no choice or for the extra line.
  let chosen: { readonly value: T } | "extra" | undefined;
  if (prefersFloatingSheets()) {
    // With a `leadingBuilder` the place before the label is taken, so `checked` marks the current
    // value instead of an icon.
    const items = options.map(([value, label]): NSheetAction => {
      const isCurrent = Object.is(value, current);
      return {
        label,
        onSelected: () => {
          chosen = { value };
        },
        ...(leadingBuilder
          ? { leading: leadingBuilder(value), checked: isCurrent }
          : { icon: isCurrent ? glyphs.check : null }),
      };
    });
    const chooseExtra = () => {
      chosen = "extra";
    };
    if (extra) items.push(menuSeparator, { label: extra, icon: glyphs.settings, onSelected: chooseExtra });
    await showAnchoredMenu(context, items, menuAnchor(), { maxItems: 8 });
  } else {
    chosen = await showBottomSheet<typeof chosen>(
      context,
      (close) => (
        <div className={styles.sheet}>
          <h2 className={styles.title}>{title}</h2>
          <NOptionSheet
            options={options}
            selected={current}
            onSelected={(value) => close({ value })}
            label={title}
            leadingBuilder={leadingBuilder}
          />
          {extra && (
            <div className={styles.extra}>
              <NListTile
                title={extra}
                trailing={<NIcon glyph={glyphs.settings} size={24} className={styles.manage} />}
                onTap={() => close("extra")}
              />
            </div>
          )}
        </div>
      ),
      { label: title, maxHeight: "max(56.25%, 20rem)" },
    );
  }
  // Stands after the await, so the action starts once the menu or sheet has settled; the caller
  // still gets undefined.
  if (chosen === "extra" && onExtra) runAction(onExtra);
  return typeof chosen === "object" ? chosen.value : undefined;
}
