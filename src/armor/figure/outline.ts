export type Point = readonly [x: number, y: number];

export interface Contour {
  readonly points: readonly Point[];
  readonly closed: boolean;
}

/** A shape with straight sides. */
export type Outline = readonly Contour[];

export interface Bounds {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Reads "M1,2 L3,4 Z": "M" begins a contour, "Z" closes it. */
export function parseOutlinePath(text: string): Outline {
  const contours: { points: Point[]; closed: boolean }[] = [];
  for (const [token, x, y] of text.matchAll(/[MZ]|(-?\d+(?:\.\d+)?),(-?\d+(?:\.\d+)?)/g)) {
    if (token === "M") contours.push({ points: [], closed: false });
    else if (token === "Z") contours.at(-1)!.closed = true;
    else contours.at(-1)!.points.push([Number(x), Number(y)]);
  }
  return contours;
}

export function boundsOf(outline: Outline): Bounds {
  const points = outline.flatMap((contour) => contour.points);
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) };
}

export function lengthOf(contour: Contour): number {
  return sidesOf(contour).reduce((sum, [from, to]) => sum + distance(from, to), 0);
}

/** The point that one reaches by following the contour; its last one when that is shorter. */
export function pointAt(contour: Contour, length: number): Point {
  let rest = length;
  for (const [from, to] of sidesOf(contour)) {
    const side = distance(from, to);
    if (rest <= side) return pointBetween(from, to, side === 0 ? 1 : rest / side);
    rest -= side;
  }
  return contour.closed ? contour.points[0]! : contour.points.at(-1)!;
}

/** A closed contour also has the side from its last point to its first. */
export function sidesOf({ points, closed }: Contour): [from: Point, to: Point][] {
  const sides = points.slice(1).map((to, i): [Point, Point] => [points[i]!, to]);
  return closed ? [...sides, [points.at(-1)!, points[0]!]] : sides;
}

function pointBetween([x, y]: Point, [toX, toY]: Point, t: number): Point {
  return [x + (toX - x) * t, y + (toY - y) * t];
}

export function distance([x, y]: Point, [toX, toY]: Point): number {
  return Math.hypot(toX - x, toY - y);
}
