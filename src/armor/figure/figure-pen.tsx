import { alphaOf, type Color, cssColor, withOpacity } from "../../base/color.ts";
import type { ArmorFigureLayout } from "./figure-layout.ts";
import type { Bounds, Outline } from "./outline.ts";

export type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
export type Stops = readonly (readonly [at: number, color: Color])[];

const paths = new WeakMap<Outline, Path2D>();

export function pathOf(outline: Outline): Path2D {
  let path = paths.get(outline);
  if (path) return path;
  path = new Path2D();
  for (const { points, closed } of outline) {
    for (const [i, [x, y]] of points.entries()) i === 0 ? path.moveTo(x, y) : path.lineTo(x, y);
    if (closed) path.closePath();
  }
  paths.set(outline, path);
  return path;
}

export function circle(x: number, y: number, radius: number): Path2D {
  const path = new Path2D();
  path.arc(x, y, radius, 0, 2 * Math.PI);
  return path;
}

/** `opacity` replaces that of the colour. */
export function fill(pen: Pen, path: Path2D, color: Color, opacity = alphaOf(color) / 255): void {
  if (opacity <= 0) return;
  pen.fillStyle = cssColor(withOpacity(color, opacity));
  pen.fill(path);
}

/** `opacity` replaces that of the colour. */
export function stroke(pen: Pen, path: Path2D, width: number, color: Color, opacity = alphaOf(color) / 255): void {
  if (opacity <= 0) return;
  pen.lineWidth = width;
  pen.strokeStyle = cssColor(withOpacity(color, opacity));
  pen.stroke(path);
}

export function fillGradient(pen: Pen, path: Path2D, gradient: CanvasGradient, opacity: number): void {
  if (opacity <= 0) return;
  pen.globalAlpha = Math.min(opacity, 1);
  pen.fillStyle = gradient;
  pen.fill(path);
  pen.globalAlpha = 1;
}

/** Draws from another place, and leaves the pen as it was. */
export function at(pen: Pen, [x, y]: readonly [number, number], draw: () => void): void {
  pen.save();
  pen.translate(x, y);
  draw();
  pen.restore();
}

let maker: OffscreenCanvasRenderingContext2D | null = null;

/** Gradients belong to no canvas: this one only makes them. */
function gradientMaker(): OffscreenCanvasRenderingContext2D {
  maker ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  return maker;
}

export function radialGradient(x: number, y: number, radius: number, stops: Stops): CanvasGradient {
  return withStops(gradientMaker().createRadialGradient(x, y, 0, x, y, radius), stops);
}

export function linearGradient(x: number, y: number, toX: number, toY: number, stops: Stops): CanvasGradient {
  return withStops(gradientMaker().createLinearGradient(x, y, toX, toY), stops);
}

/** Made when it is first needed: most starts of the app never show a figure. */
export function lazy<Value>(make: () => Value): () => Value {
  let made: { readonly value: Value } | null = null;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}

function withStops(gradient: CanvasGradient, stops: Stops): CanvasGradient {
  for (const [place, color] of stops) gradient.addColorStop(place, cssColor(color));
  return gradient;
}

/** From here on the pen draws in the figure's own units; the answer is how many pixels one of them takes. */
export function enterFigure(pen: Pen, { scale, x, y }: ArmorFigureLayout): number {
  const pixelRatio = pen.getTransform().a;
  const pixelsPerUnit = scale * pixelRatio;
  // On a whole pixel, so that pictures drawn before are as sharp as lines drawn now.
  pen.setTransform(pixelsPerUnit, 0, 0, pixelsPerUnit, Math.round(x * pixelRatio), Math.round(y * pixelRatio));
  pen.lineCap = "round";
  pen.lineJoin = "round";
  return pixelsPerUnit;
}

/** Lays the square from (0, 0) to (1, 1) over a box: a round gradient becomes as wide and high as that. */
export function unitRectMatrix({ left, top, right, bottom }: Bounds): [number, number, number, number, number, number] {
  return [right - left, 0, 0, bottom - top, left, top];
}

export function grown({ left, top, right, bottom }: Bounds, by: number): Bounds {
  return { left: left - by, top: top - by, right: right + by, bottom: bottom + by };
}

/** A canvas for a part of the figure, which knows where it belongs. */
export class Patch {
  readonly pen: OffscreenCanvasRenderingContext2D;
  readonly #pixelsPerUnit: number;
  readonly #x: number;
  readonly #y: number;

  constructor({ left, top, right, bottom }: Bounds, pixelsPerUnit: number) {
    this.#pixelsPerUnit = pixelsPerUnit;
    this.#x = Math.floor(left * pixelsPerUnit);
    this.#y = Math.floor(top * pixelsPerUnit);
    const width = Math.ceil(right * pixelsPerUnit) - this.#x;
    const height = Math.ceil(bottom * pixelsPerUnit) - this.#y;
    this.pen = new OffscreenCanvas(Math.max(width, 1), Math.max(height, 1)).getContext("2d")!;
    this.pen.setTransform(pixelsPerUnit, 0, 0, pixelsPerUnit, -this.#x, -this.#y);
    this.pen.lineCap = "round";
    this.pen.lineJoin = "round";
  }

  drawTo(pen: Pen, opacity = 1): void {
    if (opacity <= 0) return;
    const before = pen.getTransform();
    const scale = before.a / this.#pixelsPerUnit;
    const [x, y] = [before.e + this.#x * scale, before.f + this.#y * scale];
    // Copied pixel by pixel it stays sharp, and takes a third of the time.
    if (Math.abs(scale - 1) < 1e-6) pen.setTransform(1, 0, 0, 1, Math.round(x), Math.round(y));
    else pen.setTransform(scale, 0, 0, scale, x, y);
    pen.globalAlpha = Math.min(opacity, 1);
    pen.drawImage(this.pen.canvas, 0, 0);
    pen.globalAlpha = 1;
    pen.setTransform(before);
  }
}

/**
 * Draws something blurred into a box.
 *
 * What is blurred needs few pixels: a small picture drawn large looks the same, and takes a fraction of the time.
 */
export function drawSoft(pen: Pen, bounds: Bounds, sigma: number, draw: (pen: Pen) => void): void {
  const pixelsPerUnit = Math.min(pen.getTransform().a, 2 / sigma);
  const box = grown(bounds, 3 * sigma);
  const sharp = new Patch(box, pixelsPerUnit);
  draw(sharp.pen);
  const soft = new Patch(box, pixelsPerUnit);
  soft.pen.filter = `blur(${sigma * pixelsPerUnit}px)`;
  sharp.drawTo(soft.pen);
  soft.drawTo(pen);
}
