/*
 * Shows actions, with optional sections around them, as a menu, a floating sheet or a bottom
 * sheet. Within a sheet, control takes two ways. Entries, links, the account and the bookmark
 * button hand their action to `choose`, which closes the sheet with that action as its result, and
 * `showActionSheet` runs it afterwards. Toggles and the stepper call the app while the sheet stays
 * open: they keep the shown value in their own state and put it back when the call fails.
 */
import { type ReactNode, useState } from "react";
import type { NHue } from "../../brand/brand-palette.ts";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { Switch } from "../content/controls/switch.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { NIconTile } from "../content/rows/icon-tile.tsx";
import { NInfoRow } from "../content/rows/info-row.tsx";
import { NPictureTile } from "../content/tiles/picture-tile.tsx";
import { type Glyph, glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { Ink } from "../ink.tsx";
import { type PressAction, runAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./action-sheet.module.css";
import { menuAnchor, menuSeparator, type NSheetAction, showAnchoredMenu } from "./anchored-menu.tsx";
import { showBottomSheet } from "./bottom-sheet.tsx";
import { showFloatingSheet } from "./floating-sheet.tsx";
import type { PopupBuilder } from "./popup.tsx";
import { prefersFloatingSheets } from "./sheet-theme.ts";

export interface NMenuEntry {
  readonly icon: Glyph;
  /**
   * Also the React key of the entry in a sheet, so it must be unique within its section.
   */
  readonly label: string;
  /**
   * In a sheet it is handed over as the result and not called by the pressed button, so it can
   * open another popup without this one in the way.
   */
  readonly onTap: PressAction;
  /** Whether it is switched on at the moment. */
  readonly active?: boolean;
  /**
   * Left out, it counts as true.
   */
  readonly enabled?: boolean;
  /** Whether it deletes or removes something. */
  readonly destructive?: boolean;
}

/** What the actions are for, where it isn't a page. */
export interface NSheetSubject {
  /**
   * Also names a bottom sheet that has no header.
   */
  readonly title: string;
  readonly subtitle: string;
  /** 56 pixels wide and high. */
  readonly picture: ReactNode;
}

/** The page that the actions are for. */
export interface NActionSheetHeader {
  readonly title: string;
  /**
   * Shown on one line. The colour of the fallback tile is computed from it, too.
   */
  readonly subtitle: string;
  /** Else the first letter of the title stands for it. */
  readonly picture?: PictureSource | null;
  /**
   * Colours the button only. It needs no state in the sheet, as a press on the button closes the
   * sheet before the bookmark changes.
   */
  readonly bookmarked: boolean;
  readonly bookmarkLabel: string;
  readonly onToggleBookmark: PressAction | null;
}

export interface NToggleEntry {
  readonly icon: Glyph;
  readonly label: string;
  /**
   * Read once, when the sheet opens. From then on the sheet keeps its own value, and a new one
   * given here isn't taken over.
   */
  readonly value: boolean;
  /** May answer a promise: when it fails, the switch goes back. */
  readonly onChanged: (value: boolean) => unknown;
  readonly enabled?: boolean;
}

/** Something that is set in steps, each with the text that names it. */
export interface NStepperRow {
  readonly label: string;
  /**
   * Each text is also a React key, so no two may be the same.
   */
  readonly values: readonly string[];
  /**
   * May lie outside of `values`: the stepper then begins at the nearest end.
   */
  readonly index: number;
  /** May answer a promise: when it fails, the stepper goes back. */
  readonly onChanged: (index: number) => unknown;
  readonly decreaseLabel: string;
  readonly increaseLabel: string;
}

/**
 * Stands last in the sheet, below the entries and settings.
 */
export interface NAccountHeader {
  readonly text: string;
  readonly onTap: PressAction;
  readonly avatar: ReactNode;
  readonly label: string;
}

interface Sections {
  readonly header?: NActionSheetHeader | null;
  /** Menus do without it: they open at what they are for. */
  readonly subject?: NSheetSubject | null;
  readonly quickActions?: readonly NMenuEntry[];
  readonly stepper?: NStepperRow | null;
  readonly toggles?: readonly NToggleEntry[];
  readonly links?: readonly NMenuEntry[];
  readonly account?: NAccountHeader | null;
}

/**
 * Offers what can be done with a page, an item or the whole app. On desktops plain entries open as a menu
 * where the person pressed.
 *
 * Settles when the sheet has closed. Only then the chosen entry runs; toggles and the stepper act at once and leave the
 * sheet open.
 */
export async function showActionSheet(
  context: UiContext,
  entries: readonly NMenuEntry[],
  sections: Sections = {},
): Promise<void> {
  const { header, subject, quickActions = [], stepper, toggles = [], links = [], account } = sections;
  const floats = prefersFloatingSheets();
  // A menu has only plain lines, so whatever needs a header, a switch, a stepper or an account row
  // takes a sheet even on a desktop. A subject alone doesn't prevent the menu, it is just not
  // shown there.
  if (floats && !header && toggles.length === 0 && !stepper && !account) {
    await showAnchoredMenu(context, menuItems([quickActions, entries, links]), menuAnchor());
    return;
  }
  // `close` serves as `choose`: the action passed to it becomes the result of the sheet that is
  // awaited below.
  const content: PopupBuilder<PressAction> = (close) => (
    <ActionSheet entries={entries} sections={sections} choose={close} />
  );
  const chosen = await (floats
    ? showFloatingSheet(context, content)
    : showBottomSheet<PressAction>(context, (close) => <div className={styles.scroller}>{content(close)}</div>, {
        label: header?.title ?? subject?.title,
        maxHeight: "85%",
      }));
  // Closing the sheet without a choice leaves nothing to run.
  if (chosen) runAction(chosen);
}

/**
 * Joins the sections into one list with a separator between them. Empty ones are dropped first, so
 * that none leaves a separator at the top or two in a row: `[[], [a], [b, c]]` becomes a,
 * separator, b, c. The marks `active` and `destructive` aren't carried over.
 */
function menuItems(sections: readonly (readonly NMenuEntry[])[]): NSheetAction[] {
  return sections
    .filter((entries) => entries.length > 0)
    .flatMap((entries, i) => [
      ...(i > 0 ? [menuSeparator] : []),
      ...entries.map(({ label, onTap, enabled, icon }) => ({ label, onSelected: onTap, enabled, icon })),
    ]);
}

/** `choose` closes the sheet and keeps what is then to be done. */
interface Choosing {
  readonly choose: (action: PressAction) => void;
}

function ActionSheet(props: { entries: readonly NMenuEntry[]; sections: Sections } & Choosing) {
  const { entries, sections, choose } = props;
  const { header, subject, quickActions = [], stepper, toggles = [], links = [], account } = sections;
  return (
    <div className={`${styles.sheet} ${subject ? styles.about : ""}`}>
      {header && <Header header={header} choose={choose} />}
      {subject && (
        <div className={styles.subject}>
          {subject.picture}
          <div>
            <div className={styles.subjectTitle}>{subject.title}</div>
            <div className={styles.subjectDetail}>{subject.subtitle}</div>
          </div>
        </div>
      )}
      {quickActions.length > 0 && (
        <div className={styles.quickActions}>
          {quickActions.map((entry) => (
            <RaisedCell key={entry.label} enabled={entry.enabled} onTap={() => choose(entry.onTap)}>
              <span className={styles.quickAction}>
                <NIcon glyph={entry.icon} size={20} className={styles.icon} />
                <span className={`${styles.label} ${entry.active ? styles.active : ""}`}>{entry.label}</span>
              </span>
            </RaisedCell>
          ))}
        </div>
      )}
      {entries.length > 0 && (
        <div className={styles.grid}>
          {entries.map((entry) => (
            <EntryTile key={entry.label} entry={entry} choose={choose} />
          ))}
        </div>
      )}
      {(toggles.length > 0 || links.length > 0 || stepper) && (
        <QuickSettings toggles={toggles} links={links} stepper={stepper} choose={choose} />
      )}
      {account && (
        <div className={styles.account}>
          <NInfoRow
            title={account.text}
            titleLines={2}
            leading={account.avatar}
            trailing={<span className={styles.accountLabel}>{account.label}</span>}
            chevron
            onTap={() => choose(account.onTap)}
          />
        </div>
      )}
    </div>
  );
}

/**
 * There must be four, as `sum & 3` picks one by the last two bits. A subtitle "ab" has the sum 97
 * + 98 = 195, and 195 & 3 is 3: cyan.
 */
const hues: readonly NHue[] = ["blue", "purple", "pink", "cyan"];

function Header({ header, choose }: { header: NActionSheetHeader } & Choosing) {
  const { title, subtitle, picture = null, bookmarked, bookmarkLabel, onToggleBookmark } = header;
  const { tokens } = useTheme();
  // Takes a whole character as a person sees it, so an emoji or a letter with combining accents
  // isn't cut apart. An empty title has no segment and falls back to "?".
  const [first] = new Intl.Segmenter().segment(title);
  // The same address always has the same colour.
  const sum = Array.from({ length: subtitle.length }, (_, i) => subtitle.charCodeAt(i)).reduce((a, b) => a + b, 0);
  return (
    <div className={styles.header}>
      <NInfoRow
        title={title}
        subtitle={subtitle}
        subtitleLines={1}
        leading={
          <NPictureTile
            picture={picture}
            fallback={first?.segment.toUpperCase() ?? "?"}
            hue={hues[sum & 3]!}
            size={tokens.iconTileSize - 8}
            foreground={tokens.activeColor}
          />
        }
        trailing={
          <NToolbarButton
            icon={glyphs.bookmark}
            label={bookmarkLabel}
            color={bookmarked ? tokens.warning : undefined}
            onPressed={onToggleBookmark && (() => choose(onToggleBookmark))}
          />
        }
      />
    </div>
  );
}

/**
 * Where an entry is both active and destructive, the active hue wins. `aria-pressed` is left out
 * unless the entry is active, so that plain actions aren't announced as toggles that are off.
 */
function EntryTile({ entry, choose }: { entry: NMenuEntry } & Choosing) {
  const { icon, label, onTap, active = false, enabled = true, destructive = false } = entry;
  const { colors, tokens } = useTheme();
  return (
    <button
      type="button"
      className={`${styles.entry} ${active ? styles.active : ""} ${destructive ? styles.destructive : ""}`}
      disabled={!enabled}
      aria-pressed={active || undefined}
      onClick={() => choose(onTap)}
    >
      <Ink />
      <NIconTile
        icon={icon}
        hue={active ? "purple" : destructive ? "pink" : "blue"}
        active={active}
        size={tokens.iconTileSize - 4}
        foreground={active ? colors.primary : colors.onSurface}
      />
      <span className={styles.label}>{label}</span>
    </button>
  );
}

/** Toggles, links and the stepper. They show a change at once: the app may take its time, or refuse it. */
function QuickSettings(
  props: {
    toggles: readonly NToggleEntry[];
    links: readonly NMenuEntry[];
    stepper: NStepperRow | null | undefined;
  } & Choosing,
) {
  const { toggles, links, stepper, choose } = props;
  // Matched to `toggles` by position and filled only at the first render, so the list must keep
  // its length and order while the sheet is open.
  const [values, setValues] = useState(() => toggles.map((toggle) => toggle.value));
  // Changes one position and leaves the others as they are then, so a late failure can't undo
  // another switch: from `[false, false]`, flipping 0 and then 1 gives `[true, true]`, and a
  // failure of the first leaves `[false, true]`. `with` copies the array, without which React
  // would see no change.
  const flip = (at: number) => {
    const value = !values[at];
    const show = (shown: boolean) => setValues((old) => old.with(at, shown));
    show(value);
    runAction(
      () => toggles[at]!.onChanged(value),
      () => show(!value),
    );
  };
  // The `Switch` gets no handler of its own: the cell around it is the button and takes the press.
  return (
    <div className={styles.settings}>
      {toggles.map(({ icon, label, enabled }, i) => (
        <RaisedCell key={label} enabled={enabled} checked={values[i]} onTap={() => flip(i)}>
          <SettingLine icon={icon} label={label}>
            <Switch value={values[i]!} enabled={enabled} />
          </SettingLine>
        </RaisedCell>
      ))}
      {links.map(({ icon, label, enabled, onTap }) => (
        <RaisedCell key={label} enabled={enabled} onTap={() => choose(onTap)}>
          <SettingLine icon={icon} label={label}>
            <NIcon glyph={glyphs.chevronRight} size={18} className={styles.chevron} />
          </SettingLine>
        </RaisedCell>
      ))}
      {stepper && <Stepper stepper={stepper} />}
    </div>
  );
}

function Stepper({ stepper }: { stepper: NStepperRow }) {
  const { label, values, onChanged, decreaseLabel, increaseLabel } = stepper;
  const { activeColor } = useTheme().tokens;
  // This is -1 when there are no values.
  const last = values.length - 1;
  // Keeps the start within the list: of five values, 9 becomes 4 and -2 becomes 0. With no values
  // it is 0, and both buttons get null, since 0 is neither above 0 nor below -1.
  const [index, setIndex] = useState(Math.max(Math.min(stepper.index, last), 0));
  // Makes the handler for one step. `index` is the one of the render that made it, so a step from
  // 2 to 3 that fails shows 2 again.
  const move = (to: number) => () => {
    setIndex(to);
    runAction(
      () => onChanged(to),
      () => setIndex(index),
    );
  };
  return (
    <RaisedCell className={styles.stepper}>
      <SettingLine icon={glyphs.type} label={label}>
        <span className={styles.steps}>
          <NToolbarButton
            icon={glyphs.aArrowDown}
            label={decreaseLabel}
            color={activeColor}
            onPressed={index > 0 ? move(index - 1) : null}
          />
          <output className={styles.values}>
            {values.map((value, i) => (
              <span key={value} hidden={i !== index}>
                {value}
              </span>
            ))}
          </output>
          <NToolbarButton
            icon={glyphs.aArrowUp}
            label={increaseLabel}
            color={activeColor}
            onPressed={index < last ? move(index + 1) : null}
          />
        </span>
      </SettingLine>
    </RaisedCell>
  );
}

/**
 * Built of spans because it also lies within the button of a `RaisedCell`, where HTML allows no
 * block elements such as `div`.
 */
function SettingLine({ icon, label, children }: { icon: Glyph; label: string; children: ReactNode }) {
  return (
    <span className={styles.line}>
      <NIcon glyph={icon} size={18} className={styles.icon} />
      <span className={styles.lineLabel}>{label}</span>
      {children}
    </span>
  );
}

/** A cell of the sheet: with `onTap` it is a button, with `checked`, too, a switch. */
function RaisedCell(props: {
  onTap?: () => void;
  /**
   * False is not the same as left out: false makes a switch that is off, undefined a plain button.
   * Without `onTap` neither this nor `enabled` has an effect.
   */
  checked?: boolean | undefined;
  enabled?: boolean | undefined;
  className?: string | undefined;
  children: ReactNode;
}) {
  const { onTap, checked, enabled = true, className = "", children } = props;
  // The stepper takes this way: it holds two buttons, and a button must not contain others.
  if (!onTap) return <div className={`${styles.cell} ${className}`}>{children}</div>;
  return (
    <button
      type="button"
      {...(checked !== undefined && { role: "switch", "aria-checked": checked })}
      className={`${styles.cell} ${className}`}
      disabled={!enabled}
      onClick={onTap}
    >
      <Ink />
      {children}
    </button>
  );
}
