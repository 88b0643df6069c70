/*
 * Lists sites with a summary line each and unfolds their reads by day on a tap. Which sites are
 * open is kept in the list alone; a row gets a flag and a callback, and the details are drawn only
 * while it is open. Texts arrive finished in the entries, apart from the button's hint and the
 * labels of items and modes. A switch of protection goes up through onSwitch and is not remembered
 * here, so the new state shows once the caller passes changed entries.
 */
import { useId, useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorLabels } from "../armor-vocabulary.ts";
import { ArmorStatusPill, FpModeBadge, NIdentityAvatar, SiteName } from "./marks.tsx";
import type { SiteReadEntry } from "./site-read-entry.ts";
import styles from "./site-read-list.module.css";

/**
 * Passed down unchanged from the list through the row to the details, where both members are used.
 */
interface ListProps {
  readonly labels: ArmorLabels;
  /** Lets a site through, or protects it again; null while that can't be changed. */
  readonly onSwitch: ((host: string, isAllowed: boolean) => void) | null;
}

/** Sites that open on a tap. They stay open while others come and go. */
export function SiteReadList({ entries, ...props }: ListProps & { entries: readonly SiteReadEntry[] }) {
  // Holds hosts rather than positions, so a site stays open when the order changes. A host that
  // leaves the entries remains in the set and is open again if it returns.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  // The symmetric difference with one host adds it when it is missing and removes it when it is
  // there: with a.example open, a tap on b.example opens both, and a second tap closes b.example
  // again. It returns a new set, without which React would see no change and skip the update.
  return (
    <ul className={styles.list}>
      {entries.map((entry) => (
        <SiteReadRow
          key={entry.host}
          {...props}
          entry={entry}
          expanded={expanded.has(entry.host)}
          onToggle={() => setExpanded(expanded.symmetricDifference(new Set([entry.host])))}
        />
      ))}
    </ul>
  );
}

function SiteReadRow(props: ListProps & { entry: SiteReadEntry; expanded: boolean; onToggle: () => void }) {
  const { entry, expanded, onToggle } = props;
  const { host, items, total, modes, status, warns } = entry;
  const texts = pagesLocalizationsOf(useUiContext());
  // Ties the button to its details for screen readers. useId keeps the ids of several rows apart,
  // and aria-controls is set only while the element it points to exists.
  const detailsId = useId();
  // The avatar takes the host as both id and name, as a site has no identity of its own to show.
  // The pill is left out when the status is null, and its tone comes from warns, not from the
  // text. All props are handed on to the details, which need the labels and onSwitch.
  return (
    <li className={styles.site}>
      <button
        type="button"
        className={styles.header}
        aria-expanded={expanded}
        aria-controls={expanded ? detailsId : undefined}
        title={
          expanded
            ? texts.pick("收起明细", "收起明細", "Hide details")
            : texts.pick("展开明细", "展開明細", "Show details")
        }
        onClick={onToggle}
      >
        <Ink />
        <NIdentityAvatar spec={{ id: host, name: host, kind: "fixed" }} size={30} />
        <span className={styles.words}>
          <SiteName host={host} />
          <span className={styles.summary}>
            <span>{items}</span>
            <span> · {total}</span>
          </span>
        </span>
        {status !== null && <ArmorStatusPill tone={warns ? "warning" : "ok"} text={status} />}
        <NIcon glyph={expanded ? glyphs.chevronUp : glyphs.chevronDown} size={18} className={styles.chevron} />
      </button>
      {expanded && (
        <div id={detailsId}>
          <p className={styles.modes}>
            {modes.map(({ mode, text }) => (
              <FpModeBadge key={mode} mode={mode} label={text} />
            ))}
          </p>
          <SiteReadDetails {...props} />
        </div>
      )}
    </li>
  );
}

/**
 * The action is worded for the present state, so the button passes the opposite: an allowed site
 * calls onSwitch with false and is protected again.
 */
function SiteReadDetails({ entry, labels, onSwitch }: ListProps & { entry: SiteReadEntry }) {
  const { host, days, isAllowed, actionLabel } = entry;
  // The key of a read joins item and mode, since the item alone would clash if it was read in two
  // modes on one day. No action label means no button at all; a null onSwitch leaves the button in
  // place with nothing to call.
  return (
    <div className={styles.details}>
      {days.map(({ day, title, total, rows }) => (
        <section key={day}>
          <h3>
            <span>{title}</span>
            <span className={styles.count}>{total}</span>
          </h3>
          {rows.map(({ item, mode, count }) => (
            <p key={`${item} ${mode}`} className={styles.read}>
              <span>{labels.items[item]}</span>
              <span className={styles.count}>{count}</span>
              <FpModeBadge mode={mode} label={labels.results[mode]} />
            </p>
          ))}
        </section>
      ))}
      {actionLabel !== null && (
        <div className={styles.action}>
          <NDesktopButton
            kind="text"
            compact
            label={actionLabel}
            onPressed={onSwitch && (() => onSwitch(host, !isAllowed))}
          />
        </div>
      )}
    </div>
  );
}
