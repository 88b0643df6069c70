import { type CSSProperties, useRef } from "react";
import { cssColor, withOpacity } from "../../../base/color.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { Picture } from "../../../toolkit/pictures.tsx";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import { NIcon } from "../../icon.tsx";
import { useBox } from "../../use-box.tsx";
import { useTheme } from "../../use-theme.tsx";
import { BusyCover } from "../controls/busy-cover.tsx";
import { fileKindColor, fileKindIcons, type NFileKind, thumbDecodeWidth } from "./file-kinds.ts";
import styles from "./file-thumbnail.module.css";

/** What stands in front of a file: its picture if it has one, else the icon of its kind. */
export function NListRow(props: {
  kind: NFileKind;
  picture?: PictureSource | null;
  /** The side of a square; without one it takes the width that it gets. */
  size?: number;
  /** Width to height, where there is no `size`. */
  aspectRatio?: number;
  /** This label and `durationLabel` stand in the lower corners, unless the thumbnail is small. */
  label?: string | null;
  durationLabel?: string | null;
  radius?: number;
  /** Whether the person has tapped the file and it is about to open. */
  busy?: boolean;
}) {
  const { kind, picture, size, aspectRatio = 1, label, durationLabel, busy = false } = props;
  const context = useUiContext();
  const { tokens } = useTheme();
  const frame = useRef<HTMLSpanElement>(null);
  const box = useBox(frame);
  const width = size ?? box?.width ?? 0;
  const isCompact = width > 0 && width < tokens.controlHeight + tokens.spaceM;
  const iconSize = width <= 0 ? tokens.spaceXl : Math.min(Math.max(width * 0.42, tokens.spaceL), 2 * tokens.spaceXl);
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const pixels = thumbDecodeWidth(width, pixelRatio);
  const color = fileKindColor(context, kind);
  const look: CSSProperties = {
    width: size ?? "100%",
    aspectRatio: size === undefined ? aspectRatio : 1,
    borderRadius: props.radius,
    background: cssColor(withOpacity(color, 0.14)),
    color: cssColor(color),
  };
  return (
    <span ref={frame} className={styles.thumbnail} style={look}>
      <NIcon glyph={fileKindIcons[kind]} size={iconSize} />
      {picture && width > 0 && (
        <Picture
          source={picture}
          cover={{ width: pixels, height: Math.ceil(pixels / aspectRatio) }}
          className={styles.picture}
        />
      )}
      {!isCompact && label && <NOverlayLabel text={label} className={styles.start} />}
      {!isCompact && durationLabel && <NOverlayLabel text={durationLabel} className={styles.end} />}
      {busy && <BusyCover />}
    </span>
  );
}

/** A few letters on a dark pill, to be read on any picture. */
export function NOverlayLabel({ text, className }: { text: string; className?: string }) {
  return <span className={`${styles.label} ${className ?? ""}`}>{text}</span>;
}
