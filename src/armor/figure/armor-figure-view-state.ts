import { appForeground } from "../../base/app-foreground.ts";
import type { Color } from "../../base/color.ts";
import { themeOf } from "../../theme/app-theme.ts";
import { reducedMotion } from "../../theme/motion.ts";
import type { ValueListenable } from "../../toolkit/change-notifier.ts";
import { FrameTicker } from "../../toolkit/frame-ticker.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { ArmorStance, FpItem, FpMode } from "../armor-vocabulary.ts";
import { ArmorFigureModel, type FigureMotionLevel, HIT_TRAVEL_MS } from "./armor-figure-model.ts";
import type { ArmorFigureLayout } from "./figure-layout.ts";
import { figurePoseFor } from "./figure-pose.ts";

/** Brings the reads of sites to the figure that is on screen, if there is one: figures come and go, the link stays. */
export class ArmorFigureLink {
  attached: ArmorFigureViewState | null = null;

  /** A site has read an item, which was handled like this. */
  playHit(item: FpItem, mode: FpMode): void {
    this.attached?.addHit(item, mode);
  }
}

export interface FigureSettings {
  /** How each item is handled; of one without a mode sites read the real value. */
  readonly modes: Readonly<Partial<Record<FpItem, FpMode>>>;
  readonly stance: ArmorStance;
  readonly motionLevel: FigureMotionLevel;
  /** Whether the light may play while nothing happens. */
  readonly idles: boolean;
  readonly accent: Color;
  /** Null until the figure has a place. */
  readonly layout: ArmorFigureLayout | null;
}

/** The light plays only for a while after something has changed. */
const IDLE_MS = 20_000;
/** While only the light plays, some 30 pictures a second are enough. */
const IDLE_STEP_MS = 33;

/** Moves one figure, and decides which of its layers is drawn when. At rest it asks for no frame. */
export class ArmorFigureViewState {
  readonly model: ArmorFigureModel;
  readonly #tickersEnabled: ValueListenable<boolean>;
  readonly #ticker: FrameTicker;
  readonly #unsubscribe: () => void;
  #settings: FigureSettings;
  #idleMs = 0;
  #lastEffects = Number.NEGATIVE_INFINITY;
  #wasBusy = false;
  #hadHits = false;
  #nextSerial = 1;

  /** With `playIntro` the armor is put on before one's eyes. */
  constructor(settings: FigureSettings, playIntro: boolean, tickersEnabled: ValueListenable<boolean>) {
    const { modes, stance, motionLevel, accent } = settings;
    this.#settings = settings;
    this.#tickersEnabled = tickersEnabled;
    this.model = new ArmorFigureModel(figurePoseFor(modes, stance));
    this.model.motionLevel = motionLevel;
    this.model.accent = accent;
    if (playIntro && motionLevel > 0 && stance !== "real") this.model.assembly = { start: 0, level: motionLevel };
    this.#ticker = new FrameTicker((_, delta) => this.#tick(delta), tickersEnabled);
    this.#unsubscribe = appForeground.subscribe(() => this.#updateTicker());
  }

  /** Takes up what the screen wants to show now; to be called once before anything moves. */
  update(settings: FigureSettings): void {
    const { model } = this;
    const before = this.#settings;
    this.#settings = settings;
    const { modes, stance, motionLevel, accent } = settings;
    const changesLook = accent !== before.accent || motionLevel !== before.motionLevel;
    model.accent = accent;
    model.motionLevel = motionLevel;
    if (motionLevel === 0 && before.motionLevel > 0) model.resetEffects();
    const changesPose = stance !== before.stance || !haveSameEntries(modes, before.modes);
    if (changesPose) model.setTargetPose(figurePoseFor(modes, stance), motionLevel > 0);
    if (stance === "real") model.assembly = null;
    if (stance !== before.stance) this.#idleMs = 0;
    if (changesLook || changesPose) model.notifyAll();
    this.#updateTicker();
  }

  addHit(item: FpItem, mode: FpMode): void {
    const { model } = this;
    // On a hidden page the figure's clock stands still: the hit would light up only when the page is seen again.
    if (model.motionLevel === 0 || !this.#tickersEnabled.value) return;
    const travels = model.motionLevel === 2 && this.#settings.layout?.chips.has(item);
    const effectiveStart = model.clock + (travels ? HIT_TRAVEL_MS : 0);
    model.addHit({ item, mode, hitTime: model.clock, effectiveStart, serial: this.#nextSerial++ });
    this.#updateTicker();
  }

  dispose(): void {
    this.#unsubscribe();
    this.#ticker.stop();
    this.model.dispose();
  }

  get #idles(): boolean {
    const { idles } = this.#settings;
    return this.model.targetPose.off < 0.5 && idles && this.#idleMs < IDLE_MS && appForeground.value;
  }

  #updateTicker(): void {
    const { model } = this;
    const isBusy = model.isChangingPose || model.isAssembling || model.pruneHits();
    const runs = model.motionLevel > 0 && (isBusy || this.#idles);
    if (runs === this.#ticker.isRunning) return;
    if (runs) this.#ticker.start();
    else this.#ticker.stop();
  }

  #tick(delta: number): void {
    const { model } = this;
    model.clock += delta;
    const isBusy = model.isChangingPose || model.isAssembling;
    const hasHits = model.pruneHits();
    const [wasBusy, hadHits] = [this.#wasBusy, this.#hadHits];
    this.#wasBusy = isBusy;
    this.#hadHits = hasHits;
    // The frame after the last movement shows the figure at rest.
    if (isBusy || wasBusy) model.baseRepaint.notify();
    if (hasHits || hadHits) model.chipsRepaint.notify();
    const moves = isBusy || wasBusy || hasHits || hadHits;
    if (moves || model.clock - this.#lastEffects >= IDLE_STEP_MS) {
      this.#lastEffects = model.clock;
      model.effectsRepaint.notify();
    }
    if (isBusy || hasHits) return;
    if (model.assembly) {
      model.assembly = null;
      model.baseRepaint.notify();
      model.effectsRepaint.notify();
    }
    if (this.#idles) this.#idleMs += delta;
    if (!this.#idles) this.#ticker.stop();
  }
}

/** How much may move: what the skin wants, and less where the device asks for calm. */
export function figureMotionLevelOf(context: UiContext): FigureMotionLevel {
  const level = Math.min(themeOf(context).skin?.motionLevel ?? 2, reducedMotion() ? 1 : 2);
  return level as FigureMotionLevel;
}

function haveSameEntries<Value>(
  first: Readonly<Record<string, Value>>,
  second: Readonly<Record<string, Value>>,
): boolean {
  const names = Object.keys(first);
  return names.length === Object.keys(second).length && names.every((name) => first[name] === second[name]);
}
