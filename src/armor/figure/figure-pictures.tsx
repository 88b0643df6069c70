import type { Color } from "../../base/color.ts";
import type { ArmorFigureModel } from "./armor-figure-model.ts";
import { Patch, type Pen } from "./figure-pen.tsx";
import type { Bounds } from "./outline.ts";

/** One picture of a part: a name that no other has, the part's box, and how it is drawn. */
export interface Picture {
  readonly name: string;
  readonly bounds: Bounds;
  draw(pen: Pen): void;
}

/**
 * The pictures of all parts that take long to draw, for figures of one size and colour. Each is drawn once: moving a
 * plate then only copies its picture.
 */
export class FigurePictures {
  readonly pixelsPerUnit: number;
  readonly accent: Color;
  readonly #patches = new Map<string, Patch>();
  readonly #mixes = new Map<string, Patch>();

  constructor(pixelsPerUnit: number, accent: Color) {
    this.pixelsPerUnit = pixelsPerUnit;
    this.accent = accent;
  }

  has({ name }: Picture): boolean {
    return this.#patches.has(name);
  }

  /** Draws what lies between two pictures of the same box: at 0 the first one, at 1 the second. */
  drawBetween(pen: Pen, from: Picture, to: Picture, t: number): void {
    if (t <= 0 || t >= 1) {
      this.draw(pen, t <= 0 ? from : to);
      return;
    }
    let mix = this.#mixes.get(from.name);
    if (!mix) {
      mix = new Patch(from.bounds, this.pixelsPerUnit);
      this.#mixes.set(from.name, mix);
    }
    // Added up, not drawn over each other: two half transparent pictures would show what lies behind them.
    mix.pen.globalCompositeOperation = "copy";
    this.draw(mix.pen, from, 1 - t);
    mix.pen.globalCompositeOperation = "lighter";
    this.draw(mix.pen, to, t);
    mix.drawTo(pen);
  }

  draw(pen: Pen, picture: Picture, opacity = 1): void {
    if (opacity <= 0) return;
    let patch = this.#patches.get(picture.name);
    if (!patch) {
      patch = new Patch(picture.bounds, this.pixelsPerUnit);
      picture.draw(patch.pen);
      this.#patches.set(picture.name, patch);
    }
    patch.drawTo(pen, opacity);
  }
}

const shared = new Map<string, WeakRef<FigurePictures>>();
const ofFigures = new WeakMap<ArmorFigureModel, FigurePictures>();

/** The pictures for a figure. Figures that look alike share them, and they are kept as long as one of these exists. */
export function picturesFor(figure: ArmorFigureModel, pixelsPerUnit: number): FigurePictures {
  const { accent } = figure;
  const own = ofFigures.get(figure);
  if (own?.pixelsPerUnit === pixelsPerUnit && own.accent === accent) return own;
  for (const [look, reference] of shared) if (!reference.deref()) shared.delete(look);
  const look = `${pixelsPerUnit} ${accent}`;
  const pictures = shared.get(look)?.deref() ?? new FigurePictures(pixelsPerUnit, accent);
  shared.set(look, new WeakRef(pictures));
  ofFigures.set(figure, pictures);
  return pictures;
}
