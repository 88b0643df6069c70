import type { ReactNode } from "react";
import type { NHue } from "../../../brand/brand-palette.ts";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import type { PressAction } from "../../press.tsx";
import { NIconTile } from "./icon-tile.tsx";
import styles from "./info-row.module.css";
import { NListTile } from "./list-tile.tsx";

/** A row of a settings page: icon, title, what it says, and a control or the way on. */
export function NInfoRow(props: {
  title: string;
  titleLines?: number;
  subtitle?: string | null;
  subtitleLines?: number;
  icon?: Glyph | null;
  hue?: NHue;
  /** Stands in place of the icon. */
  leading?: ReactNode;
  /** Shows the leading part as a 16:9 picture. */
  wideLeading?: boolean;
  /** Small parts under the texts. */
  chips?: readonly ReactNode[];
  trailing?: ReactNode;
  /** The distance of the trailing part: a badge needs some, while controls have room around them already. */
  trailingGap?: number;
  /** Shows that a press leads on. */
  chevron?: boolean;
  onTap?: PressAction | null;
  onLongPress?: PressAction | null;
}) {
  const { title, titleLines = 1, subtitle, subtitleLines = 2, icon, hue } = props;
  const { leading, wideLeading, chips, trailing, chevron } = props;
  // The `NListGroup` around the rows starts its dividers where the texts begin, which this class tells.
  const inset = leading && wideLeading ? "n-text-after-picture" : leading || icon ? "n-text-after-tile" : undefined;
  return (
    <NListTile
      className={inset}
      title={title}
      titleMaxLines={titleLines}
      subtitle={subtitle}
      subtitleMaxLines={subtitleLines}
      extras={chips && chips.length > 0 && <div className={styles.chips}>{chips}</div>}
      leading={
        leading ? (
          <div className={wideLeading ? styles.wide : styles.square}>{leading}</div>
        ) : (
          icon && <NIconTile icon={icon} hue={hue} />
        )
      }
      trailing={
        (trailing || chevron) && (
          <>
            {trailing}
            {chevron && <NIcon glyph={glyphs.chevronRight} size={24} className={styles.chevron} />}
          </>
        )
      }
      trailingGap={props.trailingGap ?? 0}
      onTap={props.onTap}
      onLongPress={props.onLongPress}
    />
  );
}
