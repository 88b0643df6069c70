/*
 * Draws a glossy tile and lets one intro value drive two things: the glyph's motion through
 * entryMotion, and the gloss through a faster copy of that value from glossOf. Sizes are worked
 * out from a tile 62 wide, and the shifts in the motion strings depend on the --unit property that
 * is set here. Busy comes before the rest: it swaps the glyph for a loader, leaves out picture and
 * progress, and changes the motion.
 */
import { type CSSProperties, useMemo, useRef } from "react";
import { type Color, cssColor } from "../../../base/color.ts";
import { cssGradient } from "../../../theme/gradients.ts";
import type { ValueListenable } from "../../../toolkit/change-notifier.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { Picture } from "../../../toolkit/pictures.tsx";
import { useMotion } from "../../../toolkit/use-animation.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import { NEntryGlossPainter } from "../../art/component-painters.tsx";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { entryMotion, type NEntryArt } from "./entry-look.ts";
import styles from "./entry-tile.module.css";

/** Where the pointer stands over a tile: from -0.5 to 0.5 each way, 0 in the middle. */
export interface Tilt {
  readonly x: number;
  readonly y: number;
}

/** A glossy coloured square with a glyph that has a small entrance of its own. It leans away from the pointer. */
export function NEntryTile(props: {
  icon: Glyph;
  /** Stands in place of the icon. */
  picture?: PictureSource | null;
  art: NEntryArt;
  colors: readonly [Color, Color];
  size: number;
  label?: string | null;
  count?: number;
  progress?: number | null;
  /**
   * Needs a progress to be shown, and gives way to a count above 0.
   */
  progressText?: string | null;
  busy?: boolean;
  tilt: Tilt;
  pressed: boolean;
  /** From 0 to 1; a tile at rest stands at 1. */
  intro: ValueListenable<number>;
}) {
  const { icon, picture, art, colors, size, label, count = 0, busy = false, tilt, pressed, intro } = props;
  // With null here, one check further down hides the bar, the text and the lifted place of a busy
  // tile.
  const progress = busy ? null : (props.progress ?? null);
  const glyph = useRef<HTMLSpanElement>(null);
  useMotion(glyph, intro, (value) => entryMotion(art, busy, value));
  // Kept for as long as intro is the same object, so that a render doesn't hand the painter a new
  // listenable.
  const gloss = useMemo(() => glossOf(intro), [intro]);
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  // The picture is decoded for half the tile in device pixels: a size of 62 at a ratio of 2 gives
  // 62.
  const pixels = Math.ceil((size / 2) * pixelRatio);

  const [first, last] = colors;
  const isLeaning = pressed || tilt.x !== 0 || tilt.y !== 0;
  // At the right edge tilt.x is 0.5, which turns the tile by 0.192 rad, about 11 degrees.
  const lean = `translateY(-${pressed ? 3 : 0}px) rotateX(${-0.384 * tilt.y}rad) rotateY(${0.384 * tilt.x}rad)`;
  // A tile of 93 has a unit of 1.5px. Text stops shrinking at 9px, which a tile of 50 would fall
  // below with 8.06.
  const look = {
    "--unit": `${size / 62}px`,
    "--text-size": `${Math.max(9, (size * 10) / 62)}px`,
    "--ink": cssColor(last),
    backgroundImage: cssGradient({ begin: [-0.57, -1], end: [0.57, 1], colors: [first, last], stops: null }, 1, 1),
    transform: isLeaning ? `perspective(320px) ${lean}` : undefined,
  } as CSSProperties;
  // Serves both as the glyph itself and as the fallback of a picture.
  const symbol = <NIcon glyph={busy ? glyphs.loader : icon} size={0.45 * size} className={styles.icon} />;
  return (
    <span className={styles.tile} style={look}>
      <NEntryGlossPainter radius={(20 * size) / 62} intro={gloss} />
      {progress !== null && <NEntryProgressBar value={progress} />}
      <span className={`${styles.place} ${label || progress !== null ? styles.lifted : ""}`}>
        <span ref={glyph} className={styles.glyph}>
          {picture && !busy ? (
            <Picture
              source={picture}
              cover={{ width: pixels, height: pixels }}
              fit="contain"
              className={styles.picture}
              fallback={symbol}
            />
          ) : (
            symbol
          )}
        </span>
      </span>
      {label && <span className={`${styles.pill} ${styles.label}`}>{label}</span>}
      {count > 0 ? (
        <span className={`${styles.pill} ${styles.count}`}>{count > 99 ? "99+" : count}</span>
      ) : (
        progress !== null && props.progressText && <span className={styles.percent}>{props.progressText}</span>
      )}
    </span>
  );
}

function NEntryProgressBar({ value }: { value: number }) {
  return (
    <span className={styles.track}>
      <span className={styles.bar} style={{ width: `${Math.min(Math.max(value, 0), 1) * 100}%` }} />
    </span>
  );
}

/** The light crosses the tile in the first part of the intro. */
function glossOf(intro: ValueListenable<number>): ValueListenable<number> {
  // Reaches 1 at intro 0.615, which is 0.8 of the 1.3 seconds, and stays there. Nothing is stored:
  // the value is worked out on each read, and listeners are attached to intro itself.
  return {
    get value() {
      return Math.min((intro.value * 1.3) / 0.8, 1);
    },
    subscribe: (listener) => intro.subscribe(listener),
  };
}
