/*
 * Draws the suggestions below a search box, section by section, with chips above rows. The rows
 * are numbered through all sections, and that number ties the parts together: it makes the element
 * id, decides which row looks selected and finds the row to scroll to. The selection belongs to
 * the caller, which passes `selectedIndex`; this code only shows it and brings the row into view.
 * Taps go to the callbacks of the items and sections.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { NScrollHints } from "../kit/content/lists/scroll-hints.tsx";
import { NCoverImage } from "../kit/content/titles/cover-image.tsx";
import { NTitleCover } from "../kit/content/titles/title-cover.tsx";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { runAction } from "../kit/press.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import styles from "./search-suggestion-list.module.css";
import { countSuggestionItems, type SuggestionItem, type SuggestionSection } from "./suggestion-section.ts";

/** The id of a row's element, by which the field tells screen readers which row is selected. */
export function suggestionRowId(index: number): string {
  // Built from the running number and not from the item's own id, so the field can name the
  // selected row knowing nothing but its index. The same string is used as a CSS selector below.
  return `search-suggestion-${index}`;
}

/**
 * The panel that hangs below a search box. A tap leaves the focus in the box: whoever handles it decides what comes
 * next.
 */
export function SearchSuggestionList(props: {
  sections: readonly SuggestionSection[];
  /** Counts the rows of all sections; -1 for none. */
  selectedIndex: number;
  /** By default a part of the screen. */
  maxHeight?: number | undefined;
}) {
  const { sections, selectedIndex, maxHeight } = props;
  const { colors } = useTheme();
  const panel = useRef<HTMLDivElement>(null);
  // Runs after the rows are in the document and before painting, so the selected row doesn't first
  // appear out of view. An index of -1 matches no element and nothing scrolls. With `nearest`, a
  // row that is fully visible stays where it is.
  useLayoutEffect(() => {
    panel.current!.querySelector(`#${suggestionRowId(selectedIndex)}`)?.scrollIntoView({ block: "nearest" });
  }, [selectedIndex]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: nobody presses the panel itself.
    <div
      ref={panel}
      className={styles.panel}
      style={{ maxHeight: maxHeight ?? "60vh" }}
      onMouseDown={(event) => event.preventDefault()}
    >
      <NScrollHints color={colors.outlineVariant} style="line">
        <div className={styles.sections}>
          {sections.map((section, i) => (
            <Section
              // biome-ignore lint/suspicious/noArrayIndexKey: a section is known by its place.
              key={i}
              section={section}
              firstIndex={countSuggestionItems(sections.slice(0, i))}
              selectedIndex={selectedIndex}
            />
          ))}
        </div>
      </NScrollHints>
    </div>
  );
}

/**
 * `firstIndex` is the number of rows in the sections before this one; chips don't count. After a
 * section with 3 rows this one starts at 3, and its second row has index 4.
 */
function Section(props: { section: SuggestionSection; firstIndex: number; selectedIndex: number }) {
  const { section, firstIndex, selectedIndex } = props;
  const { title, chips = [], onChipTap, items = [] } = section;
  // A section without content leaves no title behind. It adds 0 to the count, so the numbers after
  // it stay right.
  if (chips.length === 0 && items.length === 0) return null;
  return (
    <section aria-label={title}>
      {title && <h3 className={styles.title}>{title}</h3>}
      {chips.length > 0 && (
        <div className={styles.chips}>
          {chips.map((chip) => (
            <button
              key={chip}
              type="button"
              className={styles.chip}
              disabled={!onChipTap}
              onClick={() => runAction(() => onChipTap?.(chip))}
            >
              <Ink />
              <span>{chip}</span>
            </button>
          ))}
        </div>
      )}
      {items.map((item, i) => (
        <Row key={item.id} item={item} index={firstIndex + i} selected={firstIndex + i === selectedIndex} />
      ))}
    </section>
  );
}

function Row({ item, index, selected }: { item: SuggestionItem; index: number; selected: boolean }) {
  const { text, subtitle, rank, highlight, onTap } = item;
  return (
    <button
      type="button"
      id={suggestionRowId(index)}
      className={`${styles.row} ${selected ? styles.selected : ""}`}
      onClick={() => runAction(onTap)}
    >
      {leadingOf(item)}
      {rank !== undefined && <span className={`${styles.rank} ${rank <= 3 ? styles.top : ""}`}>{rank}</span>}
      <span className={styles.text}>{marked(text, highlight)}</span>
      {subtitle && <span className={styles.subtitle}>{subtitle}</span>}
    </button>
  );
}

/**
 * An icon wins over any picture. Without an icon, a row gets a thumbnail if it has a picture or
 * asks for the room.
 */
function leadingOf({ icon, image, showThumbnail, text }: SuggestionItem): ReactNode {
  if (icon) return <NIcon glyph={icon} size={18} className={styles.icon} />;
  if (!image && !showThumbnail) return null;
  // Serves twice: as the whole thumbnail when there is no picture, and as the fallback of one.
  const frame = <NTitleCover title={text} showText={false} />;
  return <span className={styles.thumbnail}>{image ? <NCoverImage source={image} fallback={frame} /> : frame}</span>;
}

/** What was typed stands out where the text has it for the first time. */
function marked(text: string, highlight = ""): ReactNode {
  const wanted = highlight.trim().toLowerCase();
  const lower = text.toLowerCase();
  // The place is found in the lower-case text but used to cut the original, so both must have the
  // same length. Lower-casing "İ" makes it longer, and such a text is shown without bold. For "Big
  // Cat" and " cat " the start is 4 and the end 7.
  const start = wanted === "" || lower.length !== text.length ? -1 : lower.indexOf(wanted);
  if (start < 0) return text;
  const end = start + wanted.length;
  return (
    <>
      {text.slice(0, start)}
      <b>{text.slice(start, end)}</b>
      {text.slice(end)}
    </>
  );
}
