/*
 * Shows a folder path as a row that adapts to its own measured width. The width is kept in state,
 * and each change of it renders again, with `splitCrumbs` dividing the path into a head, a hidden
 * middle and a tail. The hidden crumbs move to an action sheet behind an ellipsis button.
 */
import { useRef, useState } from "react";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { type PressAction, runAction } from "../kit/press.tsx";
import { useWidth } from "../kit/shells/use-width.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./drive-breadcrumb-bar.module.css";
import { splitCrumbs } from "./split-crumbs.ts";

/**
 * The bar tells crumbs apart by identity, so each needs to be an object of its own, even where two
 * folders share a label.
 */
export interface DriveCrumb {
  readonly label: string;
  /** Null for the place that one is at. */
  readonly onTap: PressAction | null;
}

/** The way from the top level to a folder. Where it is long, its middle waits behind a button. */
export function DriveBreadcrumbBar({ crumbs }: { crumbs: readonly DriveCrumb[] }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { spaceXs, spaceS, spaceL } = useTheme().tokens;
  const bar = useRef<HTMLElement>(null);
  // Before the first measurement the split assumes unlimited room.
  const [width, setWidth] = useState(Number.POSITIVE_INFINITY);
  useWidth(bar, setWidth);
  const { head, hidden, tail } = splitCrumbs(crumbs, width, {
    separator: 14 + 2 * spaceXs,
    overflow: 2 * spaceS + spaceL,
  });
  // `--before` counts the items ahead of the last one, with the ellipsis button as one: 1 in the
  // head, 3 hidden and 2 in the tail give 1 + 1 + 2 - 1 = 3. Keys are places in the whole path, so
  // they don't shift when the split changes.
  return (
    <nav ref={bar} className={styles.bar} aria-label={texts.pick("位置", "Location")}>
      <ol style={{ "--before": head.length + Math.min(hidden.length, 1) + tail.length - 1 } as object}>
        {head.map((crumb) => (
          <Crumb key={crumbs.indexOf(crumb)} crumb={crumb} isLast={false} />
        ))}
        {hidden.length > 0 && (
          <li className={styles.hidden}>
            <button
              type="button"
              aria-label={texts.pick("更多", "More")}
              onClick={() => runAction(() => showHiddenCrumbs(context, hidden))}
            >
              <NIcon glyph={glyphs.ellipsis} />
            </button>
          </li>
        )}
        {tail.map((crumb) => (
          <Crumb key={crumbs.indexOf(crumb)} crumb={crumb} isLast={crumb === crumbs.at(-1)} />
        ))}
      </ol>
    </nav>
  );
}

/**
 * `onTap` decides between button and plain text; only the text form can carry `aria-current`.
 */
function Crumb({ crumb: { label, onTap }, isLast }: { crumb: DriveCrumb; isLast: boolean }) {
  return (
    <li className={isLast ? styles.last : ""}>
      {onTap ? (
        <button type="button" onClick={() => runAction(onTap)}>
          {label}
        </button>
      ) : (
        <span aria-current={isLast ? "location" : undefined}>{label}</span>
      )}
    </li>
  );
}

/**
 * Crumbs without an action stay listed but disabled, with an empty function in place of the null.
 */
async function showHiddenCrumbs(context: UiContext, crumbs: readonly DriveCrumb[]): Promise<void> {
  await showActionSheet(
    context,
    crumbs.map(({ label, onTap }) => ({ icon: glyphs.folder, label, onTap: onTap ?? (() => {}), enabled: !!onTap })),
  );
}
