/*
 * Finds and draws the icons of search engines. engineImage picks a picture from what is at hand,
 * prefetchEngineIcons asks the favicon service for those that engines don't bring along, and
 * SearchEngineIcon draws the picture it is given. A coloured tile with a letter stands in while a
 * picture loads, when it fails and when there is none.
 */
import { type Color, cssColor } from "../base/color.ts";
import type { SearchEngine } from "../brand/search-engine.ts";
import { appServices } from "../data/app-services.ts";
import { useTheme } from "../kit/use-theme.tsx";
import type { Brightness } from "../toolkit/device-facts.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import { type PictureSource, pictureAt, pictureOf } from "../toolkit/picture-cache.ts";
import { Picture } from "../toolkit/pictures.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import styles from "./search-engine-icon.module.css";

/** The engine's own picture, else the icon of its site; null while there is neither. */
export function engineImage(engine: SearchEngine): PictureSource | null {
  if (engine.iconBytes) return pictureOf(`engine ${engine.id}`, new Uint8Array(engine.iconBytes));
  // Without app services or a favicon service the address is undefined, which ends as null like an
  // unknown icon.
  const address = appServices()?.favicons?.iconAddressFor(engine.originUrl);
  return address ? pictureAt(address) : null;
}

/** Gets the icons that are still missing, after the screen that shows them has been drawn. */
export function prefetchEngineIcons(engines: readonly SearchEngine[]): void {
  const favicons = appServices()?.favicons;
  const missing = engines.filter((engine) => engine.iconBytes === null);
  if (!favicons || missing.length === 0) return;
  // The fetches start together and none is awaited. Each failure is logged on its own, so one site
  // that doesn't answer doesn't keep the others from getting their icons.
  onNextFrame(() => {
    for (const { originUrl, iconUrl } of missing) {
      logFailure(favicons.fetchIcon(originUrl, iconUrl), "search engine icon not fetched: ");
    }
  });
}

/** A search engine as a small square: its picture, or the first letter of its name on a colour of its own. */
export function SearchEngineIcon(props: {
  /**
   * Chooses the tile's colour, so a renamed engine keeps it.
   */
  engineId: string;
  label: string;
  image: PictureSource | null;
  size?: number;
}) {
  const { engineId, label, image } = props;
  const { brightness, tokens } = useTheme();
  const size = props.size ?? tokens.spaceL + tokens.spaceS;
  // Device pixels, rounded up so the picture isn't too small: a size of 25 at a ratio of 1.5 gives
  // 38.
  const pixels = Math.ceil(size * useSelected(deviceFacts, ({ value }) => value.pixelRatio));
  const tile = (
    <span
      className={`${styles.tile} ${size < 0.8 * tokens.iconTileSize ? styles.small : ""}`}
      style={{
        borderRadius: Math.min(size * 0.3, tokens.radiusM),
        background: cssColor(tileColor(engineId, brightness)),
        color: brightness === "dark" ? "#202124" : "#ffffff",
      }}
    >
      {firstCharacter(label).toUpperCase()}
    </span>
  );
  // Hidden from screen readers, so the engine's name has to stand next to the icon as text.
  return (
    <span className={styles.icon} style={{ width: size, height: size }} aria-hidden="true">
      {image ? (
        <Picture
          source={image}
          cover={{ width: pixels, height: pixels }}
          fit="contain"
          className={styles.image}
          placeholder={tile}
          fallback={tile}
        />
      ) : (
        tile
      )}
    </span>
  );
}

/**
 * Segments are whole characters as a reader sees them, so an emoji or an accented letter made of
 * several code points isn't cut apart. Empty text gives an empty tile.
 */
function firstCharacter(text: string): string {
  const [first] = new Intl.Segmenter().segment(text);
  return first?.segment ?? "";
}

/**
 * Both lists need at least eight colours, because tileColor takes the hash modulo 8. Changing
 * their order gives engines other colours.
 */
const tileColors: Readonly<Record<Brightness, readonly Color[]>> = {
  light: [0xff1967d2, 0xffc5221f, 0xff9a5b00, 0xff188038, 0xffc2185b, 0xff8430ce, 0xff007b83, 0xffb04f00],
  dark: [0xff8ab4f8, 0xfff28b82, 0xfffdd663, 0xff81c995, 0xffff8bcb, 0xffc58af9, 0xff78d9ec, 0xfffcad70],
};

/** An engine has the same colour every time. */
function tileColor(engineId: string, brightness: Brightness): Color {
  // For "ab": 97, then 97 * 31 + 98 = 3105, and 3105 % 8 = 1, the second colour. The mask keeps
  // the number small and never negative, so the index is valid.
  let hash = 0;
  for (const character of engineId) hash = (hash * 31 + character.codePointAt(0)!) & 0xffff;
  return tileColors[brightness][hash % 8]!;
}
