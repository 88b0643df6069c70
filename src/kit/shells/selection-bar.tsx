/*
 * Turns a list of actions into buttons, in one of two forms: a floating toolbar or, with `asRow`,
 * a plain row. Both place "select all" before the caller's actions and "clear" after them. In the
 * toolbar each press goes through `runAction`; the row hands the action to its desktop buttons
 * instead. `NBarSurface` stands apart from this and only wraps its children in a styled strip.
 */
import type { ReactNode } from "react";
import { NDesktopButton } from "../content/controls/desktop-button.tsx";
import { type Glyph, glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { NBottomBar } from "../overlays/bottom-bar.tsx";
import { type PressAction, runAction } from "../press.tsx";
import styles from "./selection-bar.module.css";

export interface NSelectionAction {
  /**
   * Also the React key of the button, so labels must differ within one bar; with `asRow`, from
   * `selectAllLabel` and `clearLabel` too.
   */
  readonly label: string;
  /** Null disables it. */
  readonly onTap: PressAction | null;
  /**
   * Appears in the floating form only: the row passes on just the label, the kind and the action.
   */
  readonly icon?: Glyph | null;
  readonly destructive?: boolean;
}

/**
 * Offers what can be done with the selected items of a list. It floats over the lower edge of its positioned parent;
 * with `asRow` it is an ordinary row in the layout.
 */
export function NSelectionBar(props: {
  /** How many are selected. */
  title: string;
  actions: readonly NSelectionAction[];
  selectAllLabel?: string | null;
  onSelectAll?: PressAction | null;
  clearLabel?: string | null;
  onClear?: PressAction | null;
  asRow?: boolean;
}) {
  const { title, actions, selectAllLabel, onSelectAll, clearLabel, onClear, asRow } = props;
  // Needs both the label and the handler. If either is missing or empty, the button is left out,
  // while an action of the caller whose `onTap` is null stays visible but disabled.
  const all =
    onSelectAll && selectAllLabel ? { label: selectAllLabel, onTap: onSelectAll, icon: glyphs.listChecks } : null;
  const none = onClear && clearLabel ? { label: clearLabel, onTap: onClear, icon: glyphs.x } : null;
  if (asRow) {
    return (
      <div className={styles.rowPlace}>
        <div className={styles.row}>
          <span className={styles.title}>{title}</span>
          {[all, ...actions, none].map(
            (action) =>
              action && (
                <NDesktopButton
                  key={action.label}
                  label={action.label}
                  kind={"destructive" in action && action.destructive ? "danger" : "secondary"}
                  onPressed={action.onTap}
                />
              ),
          )}
        </div>
      </div>
    );
  }
  // The title names the toolbar for screen readers, so the visible text is hidden from them and
  // isn't read twice.
  return (
    <div className={styles.place}>
      <NBottomBar>
        <div className={styles.margin}>
          <div className={styles.panel} role="toolbar" aria-label={title}>
            <span className={styles.title} aria-hidden="true">
              {title}
            </span>
            {all && <Action action={all} />}
            {actions.map((action) => (
              <Action key={action.label} action={action} />
            ))}
            {none && <Action action={none} className={styles.clear} />}
          </div>
        </div>
      </NBottomBar>
    </div>
  );
}

function Action({ action, className = "" }: { action: NSelectionAction; className?: string | undefined }) {
  const { label, onTap, icon, destructive } = action;
  return (
    <button
      type="button"
      className={`${styles.action} ${destructive ? styles.destructive : ""} ${className}`}
      disabled={!onTap}
      onClick={() => onTap && runAction(onTap)}
    >
      {icon && <NIcon glyph={icon} />}
      <span className={styles.label}>{label}</span>
    </button>
  );
}

/** The strip behind the controls of the browser's top or bottom bar. */
export function NBarSurface({ atTop = false, children }: { atTop?: boolean; children: ReactNode }) {
  return <div className={`${styles.surface} ${atTop ? styles.top : styles.bottom}`}>{children}</div>;
}
