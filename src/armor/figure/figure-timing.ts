import { cubicBezier, easeInOut, easeOut } from "../../toolkit/curves.ts";
import type { FpItem } from "../armor-vocabulary.ts";
import { armorFigureGeometry, plateOrder } from "./armor-figure-geometry.ts";
import type { ArmorFigureModel } from "./armor-figure-model.ts";
import type { FigurePose } from "./figure-pose.ts";
import type { Point } from "./outline.ts";

/** What the clock does to the figure: where a plate is, how bright it is, how the core breathes. */

/** Goes a little too far before it rests. */
const landing = cubicBezier(0.2, 0.9, 0.25, 1.04);
const fade = cubicBezier(0.25, 0.1, 0.25, 1);

/** Where a plate is, seen from its seat, and how much of it is there. Its light follows it when it has arrived. */
export function platePlacement(
  model: ArmorFigureModel,
  pose: FigurePose,
  item: FpItem,
  forGlow: boolean,
): { offset: Point; presence: number } {
  const { attached, lift } = pose.plates[item];
  const [x, y] = armorFigureGeometry().plates[item].flyOff;
  const { appear, travel } = attached < 0.5 ? { appear: 1, travel: 0 } : arrivalOf(model, item, forGlow);
  const way = lift + travel;
  return { offset: [x * way, y * way], presence: attached * appear };
}

function arrivalOf({ assembly, clock }: ArmorFigureModel, item: FpItem, forGlow: boolean) {
  if (!assembly) return { appear: 1, travel: 0 };
  const since = clock - assembly.start;
  const turn = plateOrder.indexOf(item);
  if (assembly.level < 2) return { appear: fade(clamp((since - 20 * turn) / 500)), travel: 0 };
  if (!forGlow) {
    const progress = clamp((since - 46 * turn) / 620);
    return { appear: clamp(landing(progress / 0.45)), travel: 1 - landing(progress) };
  }
  const progress = clamp((since - 46 * turn) / 950);
  if (progress < 0.62) return { appear: 0, travel: 1 - easeOut(progress / 0.62) };
  return { appear: easeOut((progress - 0.62) / 0.38), travel: 0 };
}

/** How bright the reads of an item make its plate: quickly up to 1 at `peak`, slowly back to 0. */
export function plateFlashLevel(
  { hits, clock }: ArmorFigureModel,
  item: FpItem,
  durationMs: number,
  peak: number,
): number {
  let level = 0;
  for (const hit of hits) {
    const progress = (clock - hit.effectiveStart) / durationMs;
    if (hit.item !== item || progress < 0 || progress >= 1) continue;
    level = Math.max(level, progress < peak ? easeOut(progress / peak) : 1 - easeOut((progress - peak) / (1 - peak)));
  }
  return level;
}

/** The clock of what moves again and again: it stands still where nothing shall move. */
export function figureClock({ motionLevel, clock }: ArmorFigureModel): number {
  return motionLevel === 0 ? 0 : clock;
}

/** How much of the core is there: it comes when all plates have arrived. */
export function coreRevealLevel({ assembly, clock }: ArmorFigureModel): number {
  if (!assembly) return 1;
  return easeOut(clamp((clock - assembly.start - (assembly.level === 2 ? 960 : 420)) / 550));
}

/** How far the ring has grown that spreads from the finished armor; null while there is none. */
export function introRingProgress({ assembly, clock }: ArmorFigureModel): number | null {
  if (assembly?.level !== 2) return null;
  const progress = (clock - assembly.start - 1000) / 1000;
  return progress >= 0 && progress < 1 ? progress : null;
}

/** The core's breath. */
export function corePulse(model: ArmorFigureModel, periodMs: number): { opacity: number; scale: number } {
  if (model.motionLevel === 0) return { opacity: 0.81, scale: 0.97 };
  const phase = (figureClock(model) % periodMs) / periodMs;
  const breath = easeInOut(phase < 0.5 ? 2 * phase : 2 - 2 * phase);
  return { opacity: 0.62 + 0.38 * breath, scale: 0.86 + 0.22 * breath };
}

const flicker = [
  ...([[0, 1] as const, [0.11, 0.55] as const, [0.13, 1] as const, [0.46, 0.7] as const] as const),
  ...([[0.49, 1] as const, [0.78, 0.5] as const, [0.8, 1] as const, [1, 1] as const] as const),
];

/** The unrest in the light of plates that disturb what is read. */
export function noiseFlicker(model: ArmorFigureModel): number {
  if (model.motionLevel === 0) return 1;
  const phase = (figureClock(model) % 2600) / 2600;
  const next = flicker.findIndex(([at]) => at > phase);
  const [[from, low], [to, high]] = [flicker[next - 1]!, flicker[next]!];
  return low + ((high - low) * (phase - from)) / (to - from);
}

export function clamp(value: number, min = 0, max = 1): number {
  return Math.min(max, Math.max(min, value));
}
