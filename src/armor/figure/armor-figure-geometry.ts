import polygonClipping from "polygon-clipping";
import type { FpItem } from "../armor-vocabulary.ts";
import {
  type Bounds,
  boundsOf,
  lengthOf,
  type Outline,
  type Point,
  parseOutlinePath,
  pointAt,
  sidesOf,
} from "./outline.ts";
import { bodyOutline, fixedParts, mirroredPlates, type PlateSpec, plateTable, ribLines } from "./plate-table.ts";

/** In the order in which the plates arrive, are lit and get their chips. */
export const plateOrder = [
  ...(["media", "ua", "hints", "rtc", "canvas", "audio"] as const),
  ...(["webgl", "screen", "fonts", "hw", "tz", "lang"] as const),
] satisfies FpItem[];

/** The parts that protect no item: the plate around the core, and those of the belly. */
export type ArmorFixedPart = "housing" | "abs";

export interface PartShape {
  /** From the back to the front. */
  readonly pieces: readonly PlatePiece[];
  /** Around all pieces. */
  readonly outline: Outline;
  readonly bounds: Bounds;
  /** What lies in the shade of its own folds. */
  readonly shade: Outline;
}

/** One sheet of metal, with its edges sorted by how they face a light from the upper left. */
export interface PlatePiece {
  readonly outline: Outline;
  readonly bounds: Bounds;
  readonly lit: Outline;
  readonly halfLit: Outline;
  readonly shadowed: Outline;
}

/** What protects one item. */
export interface PlateShape extends PartShape {
  readonly details: Outline | null;
  readonly rim: Outline | null;
  readonly glow: Outline;
  readonly anchor: Point;
  readonly sparks: readonly Point[];
  readonly mirrored: boolean;
  /** From its seat to where it has left the body. */
  readonly flyOff: Point;
  /** How much of that way it hovers over the real device. */
  readonly realLift: number;
  /** The four clips of its socket. */
  readonly perimeterMarks: readonly { readonly angle: number; readonly at: Point }[];
}

/** The shapes of the figure. There is one for the whole app: `armorFigureGeometry()`. */
export class ArmorFigureGeometry {
  readonly plates: Readonly<Record<FpItem, PlateShape>>;
  readonly fixedParts: Readonly<Record<ArmorFixedPart, PartShape>> = {
    housing: fixedPartOf(fixedParts.housing),
    abs: fixedPartOf(fixedParts.abs),
  };
  readonly body = parseOutlinePath(bodyOutline);
  readonly bodyBounds = boundsOf(this.body);
  readonly ribs = parseOutlinePath(ribLines);

  constructor() {
    const shapes = plateOrder.map((item) => {
      const twin = mirroredPlates[item];
      const spec = twin ? mirrored(plateTable[twin]) : plateTable[item as keyof typeof plateTable];
      return [item, shapeOf(item, spec)];
    });
    this.plates = Object.fromEntries(shapes);
  }
}

let geometry: ArmorFigureGeometry | null = null;

export function armorFigureGeometry(): ArmorFigureGeometry {
  geometry ??= new ArmorFigureGeometry();
  return geometry;
}

function mirrored(spec: PlateSpec): PlateSpec {
  const flip = ([x, y]: Point): Point => [Math.round((400 - x) * 10) / 10, y];
  const flipAll = (outline: string) =>
    outline.replace(/([\d.]+),([\d.]+)/g, (_, x, y) => flip([Number(x), Number(y)]).join(","));
  return {
    fills: spec.fills.map(flipAll),
    shades: spec.shades.map(flipAll),
    ...(spec.details && { details: flipAll(spec.details) }),
    glow: flipAll(spec.glow),
    anchor: flip(spec.anchor),
    ...(spec.spark && { spark: flip(spec.spark) }),
    mirrored: true,
  };
}

function fixedPartOf({ fills, shade }: { fills: readonly string[]; shade: string }): PartShape {
  const outlines = fills.map(parseOutlinePath);
  // The pieces don't touch each other: their outlines together are that of the part.
  const outline = outlines.flat();
  return { pieces: outlines.map(pieceOf), outline, bounds: boundsOf(outline), shade: parseOutlinePath(shade) };
}

function shapeOf(item: FpItem, spec: PlateSpec): PlateShape {
  const fills = spec.fills.map(parseOutlinePath);
  const outline = unionOf(fills);
  return {
    pieces: fills.map(pieceOf),
    outline,
    bounds: boundsOf(outline),
    shade: spec.shades.flatMap(parseOutlinePath),
    details: spec.details ? parseOutlinePath(spec.details) : null,
    rim: spec.rim ? parseOutlinePath(spec.rim) : null,
    glow: parseOutlinePath(spec.glow),
    anchor: spec.anchor,
    sparks: spec.spark ? [spec.spark] : [],
    mirrored: spec.mirrored ?? false,
    flyOff: flyOffOf(item, spec.anchor),
    realLift: item === "media" ? 0.3 : item === "rtc" ? 0.42 : 0.55,
    perimeterMarks: [0.06, 0.31, 0.56, 0.81].map((share) => markAt(outline, share)),
  };
}

function unionOf(outlines: readonly Outline[]): Outline {
  if (outlines.length === 1) return outlines[0]!;
  const [first, ...others] = outlines.map((outline) =>
    outline.map(({ points }) => points.map(([x, y]): [number, number] => [x, y])),
  );
  const rings = polygonClipping.union(first!, ...others).flat();
  // In the answer each ring ends with its first point again.
  return rings.map((ring) => ({ points: ring.slice(0, -1), closed: true }));
}

function pieceOf(outline: Outline): PlatePiece {
  const sides = sidesOf(outline[0]!);
  const area = sides.reduce((sum, [[x, y], [toX, toY]]) => sum + x * toY - toX * y, 0);
  const facing = (from: number, to = Number.POSITIVE_INFINITY): Outline =>
    sides
      .filter(([[x, y], [toX, toY]]) => {
        const length = Math.hypot(toX - x, toY - y);
        // Which side of an edge is outside follows from the direction in which the outline runs.
        const light = (Math.sign(area) * (toX - x - (toY - y)) * Math.SQRT1_2) / length;
        return length >= 0.01 && light > from && light <= to;
      })
      .map((points) => ({ points, closed: false }));
  return {
    outline,
    bounds: boundsOf(outline),
    lit: facing(0.6),
    halfLit: facing(0.12, 0.6),
    shadowed: facing(Number.NEGATIVE_INFINITY, -0.3),
  };
}

function flyOffOf(item: FpItem, [x, y]: Point): Point {
  if (item === "media" || item === "rtc") return [0, -44];
  if (item === "ua" || item === "hints") return [37.4 * Math.sign(x - 200), -22];
  const length = Math.hypot(x - 200, y - 240);
  return [(44 * (x - 200)) / length, (44 * (y - 240)) / length];
}

/** The place after this share of the way along all contours, and the direction in which it leads on. */
function markAt(outline: Outline, share: number): { angle: number; at: Point } {
  let rest = share * outline.reduce((sum, contour) => sum + lengthOf(contour), 0);
  const contour = outline.find((candidate) => {
    const length = lengthOf(candidate);
    if (rest <= length) return true;
    rest -= length;
    return false;
  })!;
  const at = pointAt(contour, rest);
  const next = pointAt(contour, Math.min(rest + 1, lengthOf(contour)));
  return { angle: Math.atan2(next[1] - at[1], next[0] - at[0]), at };
}
