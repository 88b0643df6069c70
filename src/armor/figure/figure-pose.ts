import { recordOf } from "../../base/record.ts";
import type { ArmorStance, FpItem, FpMode } from "../armor-vocabulary.ts";
import { armorFigureGeometry, plateOrder } from "./armor-figure-geometry.ts";

/** How one plate is worn. Every number goes from 0 to 1, so that there is a way from each pose to every other. */
export class PlatePose extends recordOf<{
  /** 0: there is no plate at its place. */
  readonly attached: number;
  /** How far it has left its seat. */
  readonly lift: number;
  readonly noise: number;
  readonly unify: number;
  readonly pass: number;
}>() {
  static lerp(from: PlatePose, to: PlatePose, t: number): PlatePose {
    return t <= 0 ? from : t >= 1 ? to : new PlatePose(mixed(from, to, t));
  }
}

/** How the armor is worn. At rest one of the stances is 1 and the others are 0. */
export class FigurePose extends recordOf<
  Readonly<Record<ArmorStance, number>> & { readonly plates: Readonly<Record<FpItem, PlatePose>> }
>() {
  static lerp(from: FigurePose, to: FigurePose, t: number): FigurePose {
    if (t <= 0) return from;
    if (t >= 1) return to;
    const { plates: fromPlates, ...fromStances } = from;
    const { plates: toPlates, ...toStances } = to;
    const plates = platesOf((item) => PlatePose.lerp(fromPlates[item], toPlates[item], t));
    return new FigurePose({ ...mixed(fromStances, toStances, t), plates });
  }
}

/** While the armor is worn, a plate is missing for each item of which sites read the real value. */
export function figurePoseFor(modes: Readonly<Partial<Record<FpItem, FpMode>>>, stance: ArmorStance): FigurePose {
  const isWorn = stance === "std" || stance === "strict";
  const plates = platesOf((item) => {
    const mode = modes[item] ?? "pass";
    const isMissing = isWorn && mode === "pass";
    const { realLift } = armorFigureGeometry().plates[item];
    const lift = stance === "real" ? realLift : isMissing ? 0.25 : 0;
    return new PlatePose({ attached: isMissing ? 0 : 1, lift, noise: 0, unify: 0, pass: 0, [mode]: 1 });
  });
  return new FigurePose({ std: 0, strict: 0, off: 0, real: 0, [stance]: 1, plates });
}

/** Which of the three metals the plates are made of: 0 the usual one, 1 that of the closed armor, 2 a dull one. */
export function armorTier({ off, strict }: FigurePose): 0 | 1 | 2 {
  return off > 0.5 ? 2 : strict > 0.5 ? 1 : 0;
}

/** Mixes the values that the stances have, by how much of each is in the pose. */
export function poseBlend(pose: FigurePose, std: number, strict: number, off: number, real: number): number {
  return pose.std * std + pose.strict * strict + pose.off * off + pose.real * real;
}

function platesOf(pose: (item: FpItem) => PlatePose): Readonly<Record<FpItem, PlatePose>> {
  return Object.fromEntries(plateOrder.map((item) => [item, pose(item)])) as Record<FpItem, PlatePose>;
}

function mixed<Numbers extends object>(from: Numbers, to: Numbers, t: number): Numbers {
  const target = to as Record<string, number>;
  return Object.fromEntries(
    Object.entries(from).map(([name, value]) => [name, value * (1 - t) + target[name]! * t]),
  ) as Numbers;
}
