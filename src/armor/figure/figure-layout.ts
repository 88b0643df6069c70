import type { FpItem } from "../armor-vocabulary.ts";
import { armorFigureGeometry, plateOrder } from "./armor-figure-geometry.ts";
import { clamp } from "./figure-timing.ts";
import type { Point } from "./outline.ts";

/** Head and shoulders, or all of it. */
export type ArmorFigureFraming = "bust" | "full";

/** What the chip of an item says. */
export interface ArmorChipText {
  readonly label: string;
  readonly detail: string;
  readonly modeLabel: string;
}

/** The place of an item's texts beside the figure, in CSS pixels of the figure's box. */
export interface ChipLayout {
  /** From the anchor on the plate to the chip. */
  readonly leader: readonly Point[];
  readonly centreY: number;
  /** Where the texts begin; in the left column, where they end. */
  readonly textX: number;
  readonly side: "left" | "right";
  readonly left: number;
}

/** How the figure fills its box: a point of the figure lies at `scale` times its place, moved by `x` and `y`. */
export interface ArmorFigureLayout {
  readonly scale: number;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly chipWidth: number;
  /** The left column first, each from the top down; empty where there is no room for them. */
  readonly chips: ReadonlyMap<FpItem, ChipLayout>;
  readonly isBust: boolean;
}

export const CHIP_HEIGHT = 36;
/** The height of the whole figure, with the air above it. */
const FIGURE_HEIGHT = 476;

/** Infinity stands for a side without a limit. */
export function computeFigureLayout(
  isBust: boolean,
  wantsChips: boolean,
  maxHeight: number,
  maxWidth: number,
): ArmorFigureLayout {
  const hasWidth = Number.isFinite(maxWidth);
  const plain = { isBust, chipWidth: 0, chips: new Map<FpItem, ChipLayout>() };
  if (isBust) {
    const scale = Math.max(0.01, Math.min(hasWidth ? maxWidth / 330 : 0.6, maxHeight / 322));
    const width = hasWidth ? maxWidth : 330 * scale;
    return { ...plain, scale, x: (width - 330 * scale) / 2 - 35 * scale, y: 36 * scale, width, height: 322 * scale };
  }
  const room = hasWidth ? maxWidth : 820;
  if (wantsChips && room >= 440 && maxHeight >= 170.8) return layoutWithChips(room, maxHeight);
  const scale = Math.max(0.01, Math.min(hasWidth ? maxWidth / 400 : 1, (maxHeight - 4) / FIGURE_HEIGHT));
  const width = hasWidth ? maxWidth : 400 * scale;
  const height = FIGURE_HEIGHT * scale + 4;
  return { ...plain, scale, x: (width - 400 * scale) / 2, y: 2 + 30 * scale, width, height };
}

function layoutWithChips(room: number, maxHeight: number): ArmorFigureLayout {
  const [chipWidth, gap, distance] = room < 660 ? [94, 2, 36] : [124, 14, 40];
  const wanted = clamp((room - 2 * chipWidth - 2 * gap) / 392, 0.62, 1.1);
  const scale = Math.min(wanted, Math.max(0.3, (maxHeight - 28) / FIGURE_HEIGHT));
  const content = 400 * scale + 2 * chipWidth + 2 * gap;
  const width = Math.max(room, content);
  const margin = (width - content) / 2;
  const [x, y] = [margin + chipWidth + gap, 14 + 30 * scale];
  const height = y + 446 * scale + 14;
  const place = ([px, py]: Point): Point => [x + scale * px, y + scale * py];

  const { plates } = armorFigureGeometry();
  const chips = new Map<FpItem, ChipLayout>();
  for (const side of ["left", "right"] as const) {
    const isRight = side === "right";
    const column = plateOrder
      .filter((item) => plates[item].mirrored === isRight)
      .map((item) => ({ item, route: [plates[item].anchor, ...plates[item].sparks] }))
      .sort((a, b) => a.route.at(-1)![1] - b.route.at(-1)![1]);
    const centres = spread(
      column.map(({ route }) => place(route.at(-1)!)[1]),
      distance,
      height - 24,
    );
    // The side of the chips that faces the figure.
    const inner = isRight ? margin + content - chipWidth + 2 : margin + chipWidth - 2;
    for (const [i, { item, route }] of column.entries()) {
      const centreY = centres[i]!;
      const edge = place([isRight ? 386 : 14, route.at(-1)![1]]);
      chips.set(item, {
        leader: [...route.map(place), edge, [inner, centreY]],
        centreY,
        textX: isRight ? inner + 6 : inner - 6,
        side,
        left: isRight ? inner : inner - chipWidth,
      });
    }
  }
  return { scale, x, y, width, height, chipWidth, chips, isBust: false };
}

/** Moves sorted places apart until they keep their distance, above the lowest one allowed if there is room. */
function spread(places: readonly number[], distance: number, lowest: number): number[] {
  const spread = [...places];
  for (let i = 1; i < spread.length; i++) spread[i] = Math.max(spread[i]!, spread[i - 1]! + distance);
  const last = spread.length - 1;
  spread[last] = Math.min(spread[last]!, lowest);
  for (let i = last - 1; i >= 0; i--) spread[i] = Math.min(spread[i]!, spread[i + 1]! - distance);
  const missing = Math.max(0, 24 - spread[0]!);
  return spread.map((place) => place + missing);
}
