/*
 * Turns the data of a launcher tile into a pressable tile that moves. Pointer events update the
 * hover and tilt state, which goes down to `NEntryTile` together with the `intro` animation; a
 * placeholder gets a plain free place instead. The handlers wrap those from `press`, so they are
 * spread in first and then replaced. Reduced motion stops the intro, the tilt and the entrance,
 * but the hover card still opens.
 */
import { type HTMLAttributes, type PointerEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { useAnimation } from "../../../toolkit/use-animation.tsx";
import { NDashedBorderPainter } from "../../art/component-painters.tsx";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { useWidth } from "../../shells/use-width.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./animated-launcher-tile.module.css";
import { entryColors } from "./entry-look.ts";
import { NEntryTile, type Tilt } from "./entry-tile.tsx";
import { HoverCard } from "./hover-card.tsx";
import type { GlossyTileData, LauncherTileData } from "./launcher-tile.tsx";

/**
 * One shared object, so setting it again on a tile that is already level causes no new render.
 */
const level: Tilt = { x: 0, y: 0 };
const INTRO_MS = 1300;
const ENTRANCE_MS = 600;
const ENTRANCE_STEP_MS = 50;

/** A glossy tile with its name. It plays its small entrance when it is touched, and follows the mouse. */
export function NAnimatedLauncherTile(props: {
  tile: LauncherTileData & GlossyTileData;
  press: HTMLAttributes<HTMLElement>;
}) {
  const { tile, press } = props;
  const { tokens } = useTheme();
  const element = useRef<HTMLDivElement>(null);
  const glyph = useRef<HTMLDivElement>(null);
  const [isNarrow, setNarrow] = useState(false);
  const [isHovered, setHovered] = useState(false);
  const [tilt, setTilt] = useState(level);
  // Starts at its end value, so the tile is at rest until `playIntro` rewinds it.
  const intro = useAnimation({ durationMs: INTRO_MS, value: 1 });
  // The limit is the large glyph of 62 px plus `spaceL` on both sides; below it the glyph shrinks
  // to 54 px.
  useWidth(element, (width) => setNarrow(width < 2 * tokens.spaceL + 62));
  useEntrance(element, tile.entranceIndex ?? null);

  const isStill = tile.placeholder === true || reducedMotion();
  const playIntro = () => {
    if (isStill) return;
    intro.value = 0;
    void intro.forward();
  };
  // Starts with the first value, so a tile that is already busy when it appears doesn't play.
  const wasBusy = useRef(tile.busy);
  // Runs after every render and plays only on the step from idle to busy, not for as long as the
  // tile stays busy.
  useLayoutEffect(() => {
    if (tile.busy && !wasBusy.current) playIntro();
    wasBusy.current = tile.busy;
  });

  const follow = (event: PointerEvent) => {
    if (event.pointerType === "touch" || isStill) return;
    const box = glyph.current!.getBoundingClientRect();
    // Measured from the middle of the glyph, not of the tile: with a left edge at 100 and a width
    // of 62, a mouse at 131 gives 0, and one at 200 gives 1.11, which is clamped to 0.5.
    const x = clamp((event.clientX - box.left) / box.width - 0.5);
    const y = clamp((event.clientY - box.top) / box.height - 0.5);
    // Returning the old object lets React skip the render while the mouse moves where both values
    // stay clamped.
    setTilt((old) => (old.x === x && old.y === y ? old : { x, y }));
  };
  const size = isNarrow ? 54 : 62;
  const art = tile.art ?? "plain";
  const touch: HTMLAttributes<HTMLElement> = {
    ...press,
    onClick: (event) => {
      playIntro();
      press.onClick?.(event);
    },
    onPointerEnter: (event) => {
      // A touch plays the intro through `onClick` instead, and so never opens the hover card.
      if (event.pointerType === "touch") return;
      setHovered(true);
      playIntro();
    },
    onPointerMove: (event) => {
      press.onPointerMove?.(event);
      follow(event);
    },
    onPointerLeave: (event) => {
      press.onPointerLeave?.(event);
      setHovered(false);
      setTilt(level);
    },
  };
  return (
    <div {...touch} ref={element} className={`${styles.tile} ${tile.disabled ? styles.disabled : ""}`}>
      <Ink />
      <div ref={glyph} className={styles.glyph}>
        {tile.placeholder ? (
          <FreePlace tile={tile} size={size} />
        ) : (
          <NEntryTile
            icon={tile.icon}
            picture={tile.picture ?? null}
            art={art}
            colors={entryColors(art, tile.colorSeed ?? null)}
            size={size}
            label={tile.statusLabel ?? null}
            count={tile.count ?? 0}
            progress={tile.progress ?? null}
            progressText={tile.progressText ?? null}
            busy={tile.busy ?? false}
            tilt={tilt}
            pressed={isHovered && !isStill}
            intro={intro}
          />
        )}
      </div>
      <span className={styles.title}>{tile.title}</span>
      {isHovered && tile.hoverCard && <HoverCard anchor={element}>{tile.hoverCard}</HoverCard>}
    </div>
  );
}

function FreePlace({ tile, size }: { tile: LauncherTileData & GlossyTileData; size: number }) {
  const { outlineVariant } = useTheme().colors;
  // Keeps the corner in proportion: 20 px at a size of 62, about 17.4 at 54.
  const radius = (20 * size) / 62;
  return (
    <span className={styles.free} style={{ width: size, height: size, borderRadius: radius }}>
      <NIcon glyph={tile.icon} size={0.42 * size} />
      {!tile.disabled && <NDashedBorderPainter color={outlineVariant} radius={radius} />}
    </span>
  );
}

/** The tiles of a grid appear one after the other, each one once. */
function useEntrance(element: RefObject<HTMLElement | null>, index: number | null): void {
  const entered = useRef(false);
  useLayoutEffect(() => {
    // A null index doesn't use up the entrance, so it can still play once an index arrives.
    if (entered.current || index === null) return;
    // Set before the check for reduced motion, so a tile that skipped its entrance won't play it
    // later when the index changes.
    entered.current = true;
    if (reducedMotion()) return;
    // Started in a layout effect, before the first paint, and filled backwards, so the tile stays
    // hidden during its delay. Index 3 waits 150 ms and is done after 750.
    element.current!.animate(
      { opacity: [0, 1], transform: ["translateY(24px) scale(0.96)", "none"] },
      {
        duration: ENTRANCE_MS,
        delay: ENTRANCE_STEP_MS * index,
        easing: "cubic-bezier(0.22, 1, 0.36, 1)",
        fill: "backwards",
      },
    );
  }, [element, index]);
}

/**
 * Half a glyph each way is the furthest that a tilt goes, also when the mouse is over the title.
 */
function clamp(value: number): number {
  return Math.min(Math.max(value, -0.5), 0.5);
}
