import { type Color, transparent } from "../../base/color.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { cubicBezier } from "../../toolkit/curves.ts";
import type { FpItem, FpMode } from "../armor-vocabulary.ts";
import { FigurePose } from "./figure-pose.ts";

/** 0: nothing moves, 1: what changes fades, 2: everything moves. */
export type FigureMotionLevel = 0 | 1 | 2;

/** One read of a site, as the figure shows it. */
export interface PlateHit {
  readonly item: FpItem;
  readonly mode: FpMode;
  readonly hitTime: number;
  /** When it reaches the plate: later than `hitTime` where it comes from the item's chip. */
  readonly effectiveStart: number;
  readonly serial: number;
}

/** How long a hit is on its way from a chip. */
export const HIT_TRAVEL_MS = 560;
const HIT_MS = 1300;
const TRANSITION_MS = 700;
const MAX_HITS = 24;
const LONG_AGO = -1e9;

const transitionCurve = cubicBezier(0.2, 0.8, 0.2, 1);

/**
 * What one figure on screen is doing. Its view drives it, the painters read it.
 *
 * All times are milliseconds of its own clock, which moves only while the figure does.
 */
export class ArmorFigureModel {
  readonly baseRepaint = new ChangeNotifier();
  readonly effectsRepaint = new ChangeNotifier();
  readonly chipsRepaint = new ChangeNotifier();
  clock = 0;
  motionLevel: FigureMotionLevel = 2;
  /** The theme's colour, in which the core and the air around the figure shine. */
  accent: Color = transparent;
  /** While the armor is being put on: since when, and with how much motion. */
  assembly: { readonly start: number; readonly level: FigureMotionLevel } | null = null;
  /** The oldest first. */
  hits: readonly PlateHit[] = [];
  #from: FigurePose;
  #target: FigurePose;
  #poseStart = LONG_AGO;

  constructor(pose: FigurePose) {
    this.#from = pose;
    this.#target = pose;
  }

  get targetPose(): FigurePose {
    return this.#target;
  }

  get currentPose(): FigurePose {
    const progress = (this.clock - this.#poseStart) / TRANSITION_MS;
    return progress >= 1 ? this.#target : FigurePose.lerp(this.#from, this.#target, transitionCurve(progress));
  }

  get isChangingPose(): boolean {
    return this.clock - this.#poseStart < TRANSITION_MS;
  }

  get isAssembling(): boolean {
    return this.assembly !== null && this.clock - this.assembly.start < (this.assembly.level === 2 ? 2000 : 1100);
  }

  /** With `animate` it goes there from the pose on screen. */
  setTargetPose(pose: FigurePose, animate: boolean): void {
    this.#from = animate ? this.currentPose : pose;
    this.#target = pose;
    this.#poseStart = animate ? this.clock : LONG_AGO;
  }

  /** The oldest hit gives way to a new one. */
  addHit(hit: PlateHit): void {
    this.hits = [...this.hits, hit].slice(-MAX_HITS);
  }

  /** Forgets the hits that have faded, and tells whether any are left. */
  pruneHits(): boolean {
    const isFaded = ({ effectiveStart }: PlateHit) => this.clock - effectiveStart > HIT_MS;
    if (this.hits.some(isFaded)) this.hits = this.hits.filter((hit) => !isFaded(hit));
    return this.hits.length > 0;
  }

  resetEffects(): void {
    this.assembly = null;
    this.hits = [];
    this.setTargetPose(this.#target, false);
  }

  notifyAll(): void {
    this.baseRepaint.notify();
    this.effectsRepaint.notify();
    this.chipsRepaint.notify();
  }

  dispose(): void {
    this.baseRepaint.dispose();
    this.effectsRepaint.dispose();
    this.chipsRepaint.dispose();
  }
}
