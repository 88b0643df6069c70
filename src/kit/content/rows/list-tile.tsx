import type { AriaAttributes, AriaRole, CSSProperties, ReactNode } from "react";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { FileName } from "./file-name.tsx";
import styles from "./list-tile.module.css";

/** One row of a list: leading part, texts, trailing part. With `onTap` or `onLongPress` it can be pressed. */
export function NListTile(
  props: {
    title: string;
    titleStyle?: CSSProperties;
    /** Cut with an ellipsis; without a limit the title takes the lines that it needs. */
    titleMaxLines?: number;
    /** Whether the title is the name of a file: on one line, its ending always in sight. */
    titleIsFileName?: boolean;
    subtitle?: string | null;
    subtitleMaxLines?: number;
    /** Stands under the subtitle. */
    extras?: ReactNode;
    leading?: ReactNode;
    leadingGap?: number;
    /** Controls in it take their own presses; elsewhere a press on it is one on the row. */
    trailing?: ReactNode;
    trailingGap?: number;
    crossAlignment?: "start" | "center" | "end";
    onTap?: PressAction | null;
    onLongPress?: PressAction | null;
    className?: string;
    /** "button" unless a row that can be pressed is something else to people who can't see it. */
    role?: AriaRole;
  } & AriaAttributes,
) {
  const { title, titleStyle, titleMaxLines, titleIsFileName, subtitle, subtitleMaxLines = 1, extras, ...parts } = props;
  const { leading, leadingGap, trailing, trailingGap, crossAlignment = "center", ...control } = parts;
  const { onTap, onLongPress, className, ...aria } = control;
  const press = usePress({ onTap, onLongPress });
  const pressable = Boolean(onTap || onLongPress);
  return (
    <div className={`${styles.tile} ${className ?? ""}`} style={{ alignItems: crossAlignment }}>
      <div {...press} {...aria} className={styles.main} data-pressable={pressable || undefined}>
        {pressable && <Ink />}
        {leading && (
          <div className={styles.leading} style={{ marginInlineEnd: leadingGap }}>
            {leading}
          </div>
        )}
        <div className={styles.texts}>
          <div className={styles.title} style={{ ...lines(titleMaxLines), ...titleStyle }}>
            {titleIsFileName ? <FileName name={title} /> : title}
          </div>
          {subtitle && (
            <div className={styles.subtitle} style={lines(subtitleMaxLines)}>
              {subtitle}
            </div>
          )}
          {extras}
        </div>
      </div>
      {trailing && (
        <div className={styles.trailing} style={{ marginInlineStart: trailingGap }}>
          {trailing}
        </div>
      )}
    </div>
  );
}

function lines(count: number | undefined): CSSProperties | undefined {
  // A single line is cut right at the edge, and not at the last place before it where the text could wrap.
  if (count === 1) return { whiteSpace: "nowrap", textOverflow: "ellipsis" };
  return count === undefined ? undefined : { display: "-webkit-box", WebkitLineClamp: count };
}
