import type { Color } from "../../../base/color.ts";
import type { NHue } from "../../../brand/brand-palette.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { Picture } from "../../../toolkit/pictures.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { useTheme } from "../../use-theme.tsx";
import { NIconTile } from "../rows/icon-tile.tsx";

export interface PictureTileLook {
  /** An icon or a letter for when there is no picture. */
  readonly fallback: Glyph | string;
  readonly hue?: NHue;
  readonly size?: number;
  readonly foreground?: Color;
}

/** The picture by which one knows a site, on a tile. */
export function NPictureTile({ picture, fallback, ...look }: PictureTileLook & { picture: PictureSource | null }) {
  const { iconTileSize } = useTheme().tokens;
  const { size = iconTileSize } = look;
  const pixels = size * useSelected(deviceFacts, ({ value }) => value.pixelRatio);
  const sign = typeof fallback === "number" ? <NIcon glyph={fallback} size={size / 2} /> : fallback;
  return (
    <NIconTile {...look}>
      {picture ? (
        <Picture
          source={picture}
          cover={{ width: pixels, height: pixels }}
          fit="contain"
          style={{ width: size * SHARE, height: size * SHARE }}
          fallback={sign}
        />
      ) : (
        sign
      )}
    </NIconTile>
  );
}

/** The part of the tile that a picture takes. */
const SHARE = 0.62;
