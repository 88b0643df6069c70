import type { ReactNode } from "react";
import type { NHue } from "../../../brand/brand-palette.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { Picture } from "../../../toolkit/pictures.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import { NDashedBorderPainter } from "../../art/component-painters.tsx";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { prefersFloatingSheets } from "../../overlays/sheet-theme.ts";
import { type PressAction, runAction, usePress } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import { NBadge } from "../rows/badges.tsx";
import { NIconTile } from "../rows/icon-tile.tsx";
import { NAnimatedLauncherTile } from "./animated-launcher-tile.tsx";
import type { NEntryArt } from "./entry-look.ts";
import styles from "./launcher-tile.module.css";

export interface LauncherTileData {
  readonly icon: Glyph;
  /** Stands in place of the icon. */
  readonly picture?: PictureSource | null;
  readonly title: string;
  readonly hue?: NHue;
  readonly badgeText?: string | null;
  readonly count?: number;
  readonly onTap?: PressAction | null;
  readonly onLongPress?: PressAction | null;
  /** Makes the tile a glossy one, with colours that follow from this number: its place. */
  readonly colorSeed?: number | null;
  /** Makes the tile a glossy one, with the colours and the movement of what it stands for. */
  readonly art?: NEntryArt | null;
  /** Makes the tile the free place behind the last glossy one. */
  readonly placeholder?: boolean;
}

/** What only glossy tiles show. */
export interface GlossyTileData {
  readonly statusLabel?: string | null;
  readonly progress?: number | null;
  readonly progressText?: string | null;
  readonly busy?: boolean;
  /** Shown below the tile while the mouse is over it. */
  readonly hoverCard?: ReactNode;
  /** Its place in the order in which the tiles of a grid appear. */
  readonly entranceIndex?: number | null;
  readonly disabled?: boolean;
}

/** One place to go to, with its name: a site, a page of the app, or the place where a new one is added. */
export function NLauncherTile(
  props: LauncherTileData &
    GlossyTileData & {
      onRemove?: PressAction | null;
      removeLabel?: string;
      editing?: boolean;
    },
) {
  const { title, badgeText, onTap, onLongPress, onRemove, removeLabel } = props;
  const press = usePress({
    onTap,
    // On desktops the right button opens the menu, so holding the left one does nothing.
    onLongPress: prefersFloatingSheets() ? null : onLongPress,
    onSecondaryTap: onLongPress,
  });
  if (onTap) press["aria-label"] = badgeText ? `${title} ${badgeText}` : title;
  const isGlossy = typeof props.colorSeed === "number" || Boolean(props.art) || props.placeholder === true;
  return (
    <div className={styles.tile}>
      {isGlossy ? <NAnimatedLauncherTile tile={props} press={press} /> : <FlatTile {...props} press={press} />}
      {badgeText && (
        <span className={`${styles.badge} ${isGlossy ? "" : styles.raised}`} aria-hidden="true">
          <NBadge text={badgeText} tone="neutral" />
        </span>
      )}
      {onRemove && (
        <button
          type="button"
          className={styles.remove}
          title={removeLabel}
          aria-label={`${removeLabel ?? ""} ${title}`}
          onClick={() => runAction(onRemove)}
        >
          <NIcon glyph={glyphs.x} />
        </button>
      )}
    </div>
  );
}

function FlatTile(props: LauncherTileData & { editing?: boolean; press: ReturnType<typeof usePress> }) {
  const { icon, picture, title, hue, count, editing, press } = props;
  const { colors, tokens } = useTheme();
  const size = tokens.iconTileSize + tokens.spaceS + 2;
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const pixels = Math.ceil((size / 2) * pixelRatio);
  return (
    <div {...press} className={styles.flat}>
      <Ink />
      {picture ? (
        <NIconTile hue={hue} count={count} size={size}>
          <Picture
            source={picture}
            cover={{ width: pixels, height: pixels }}
            fit="contain"
            style={{ width: size / 2, height: size / 2, borderRadius: tokens.radiusS }}
            fallback={<NIcon glyph={icon} size={size / 2} />}
          />
        </NIconTile>
      ) : (
        <NIconTile icon={icon} hue={hue} count={count} size={size} />
      )}
      <span className={styles.title}>{title}</span>
      {editing && <NDashedBorderPainter color={colors.outlineVariant} radius={tokens.radiusL} />}
    </div>
  );
}
