import type { AriaAttributes, AriaRole, CSSProperties, HTMLAttributes, ReactNode } from "react";
import { useState } from "react";
import { type Color, cssColor } from "../../../base/color.ts";
import { type PressActions, usePress } from "../../press.tsx";
import styles from "./tap-area.module.css";

/**
 * A pressable surface for content that draws its own look. It draws nothing itself but the ring that shows
 * where the keyboard's focus is.
 */
export function NTapArea({
  onTap,
  onLongPress,
  onSecondaryTap,
  focusColor,
  borderRadius,
  cursor,
  className,
  builder,
  ...aria
}: PressActions & {
  focusColor: Color;
  /** The corners of the focus ring. */
  borderRadius: number;
  cursor?: CSSProperties["cursor"];
  className?: string;
  builder: (hovered: boolean, focused: boolean) => ReactNode;
  /** "button" unless it is something else to people who can't see it. */
  role?: AriaRole;
} & AriaAttributes) {
  const [hovered, setHovered] = useState(false);
  const [focused, setFocused] = useState(false);
  const press = usePress({ onTap, onLongPress, onSecondaryTap });
  const follow: HTMLAttributes<HTMLElement> = {
    onPointerEnter: (event) => event.pointerType !== "touch" && setHovered(true),
    onPointerLeave: (event) => {
      press.onPointerLeave?.(event);
      setHovered(false);
    },
    onFocus: (event) => setFocused(event.currentTarget.matches(":focus-visible")),
    onBlur: () => setFocused(false),
  };
  const style = {
    borderRadius,
    cursor: cursor ?? (onTap ? "pointer" : undefined),
    "--focus-color": cssColor(focusColor),
  } as CSSProperties;
  return (
    <div
      {...press}
      {...aria}
      {...follow}
      className={`${styles.area} ${focused ? styles.focused : ""} ${className ?? ""}`}
      style={style}
    >
      {builder(hovered, focused)}
    </div>
  );
}
