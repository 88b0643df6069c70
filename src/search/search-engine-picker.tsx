/*
 * A button that shows the engine a search box asks, and opens a sheet with the others. The owner
 * holds the choice: `selectedId` comes in, a tap runs `choose`, and the id picked in the sheet
 * goes out through `onSelected`, so the button itself changes only when new props arrive. Its
 * label, icon and name come from the same option that the sheet marks as selected.
 */
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import { runAction } from "../kit/press.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { SearchEngineIcon } from "./search-engine-icon.tsx";
import styles from "./search-engine-picker.module.css";

export interface EnginePickerOption {
  readonly id: string;
  readonly name: string;
  readonly image: PictureSource | null;
}

/** Shows in a search box which engine it asks, and offers the others. With one engine there is nothing to pick. */
export function SearchEnginePicker(props: {
  options: readonly EnginePickerOption[];
  selectedId: string;
  onSelected: (id: string) => void;
  title: string;
  compact?: boolean;
  iconOnly?: boolean;
  /** The line that leads to the list of engines, where there is a way there. */
  manageLabel: string;
  onManage: (() => void) | null;
}) {
  const { options, selectedId, onSelected, title, compact, iconOnly, manageLabel, onManage } = props;
  const context = useUiContext();
  const { spaceL } = useTheme().tokens;
  // An id that is no longer among the options falls back to the first one, so the button still has
  // something to show. `selected` is undefined only for an empty list.
  const selected = options.find(({ id }) => id === selectedId) ?? options[0];
  if (!selected || options.length < 2) return null;

  const choose = async () => {
    const id = await showChoiceSheet(
      context,
      options.map((option) => [option.id, option.name] as const),
      selected.id,
      title,
      {
        // The sheet is built from these same `options`, so each id it passes back is found here.
        leadingBuilder: (id) => iconOf(options.find((option) => option.id === id)!),
        extraLabel: manageLabel,
        onExtra: onManage,
      },
    );
    // Undefined means that the sheet ended without a choice, and the selection stays.
    if (id !== undefined) onSelected(id);
  };
  return (
    <button
      type="button"
      className={`${styles.picker} ${compact ? styles.compact : ""}`}
      aria-label={iconOnly ? `${title} ${selected.name}` : title}
      onClick={() => runAction(choose)}
    >
      <Ink />
      {iconOf(selected, iconOnly ? spaceL : undefined)}
      {!iconOnly && <span className={styles.name}>{selected.name}</span>}
      <NIcon glyph={glyphs.chevronDown} size={16} className={styles.more} />
    </button>
  );
}

function iconOf({ id, name, image }: EnginePickerOption, size?: number) {
  return <SearchEngineIcon engineId={id} label={name} image={image} size={size} />;
}
