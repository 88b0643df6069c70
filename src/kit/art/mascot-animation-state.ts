import { appForeground } from "../../base/app-foreground.ts";
import { AnimationController } from "../../toolkit/animation-controller.ts";
import { LoopingAnimationDriver } from "./looping-animation-driver.ts";

export type NMascotMood = "normal" | "happy" | "curious" | "proud" | "thinking" | "sleepy" | "surprised";

/** The fields of a vector animation file that tell its frames, its size and its named parts. */
export interface AnimationFile {
  readonly ip: number;
  readonly op: number;
  readonly fr: number;
  readonly w: number;
  readonly h: number;
  readonly markers: readonly { readonly cm: string; readonly tm: number; readonly dr: number }[];
}

/** A named stretch of the animation, as shares of the whole. */
interface Segment {
  readonly start: number;
  readonly end: number;
  readonly durationMs: number;
}

export const moodSegments: Readonly<Partial<Record<NMascotMood, string>>> = { normal: "idle", happy: "happy" };

/**
 * Plays the mascot's moods: each one twice, then it sits still. In the normal mood a tap makes it flick an ear.
 */
export class NMascotAnimationState {
  /** The place in the whole animation, 0 to 1. */
  readonly controller = new AnimationController({ durationMs: 0 });
  readonly driver = new LoopingAnimationDriver(this.controller);
  readonly #file: AnimationFile;
  readonly #unsubscribe: () => void;
  #mood: NMascotMood = "normal";
  #flicking = false;

  constructor(file: AnimationFile) {
    this.#file = file;
    this.#unsubscribe = appForeground.subscribe(() => {
      if (!appForeground.value && this.#flicking) this.playMood(this.#mood);
    });
  }

  /** Fails when the animation has nothing for the mood. */
  playMood(mood: NMascotMood): void {
    this.#mood = mood;
    this.#flicking = false;
    const name = moodSegments[mood] ?? "";
    const segment = this.#segment(name);
    if (segment === null) throw new Error(`mascot animation has no segment "${name}"`);
    this.driver.configureSegment(segment.durationMs, segment.start, segment.end);
  }

  flickEar(): void {
    const flick = this.#segment("earFlick");
    if (flick === null || this.#mood !== "normal" || this.#flicking || !appForeground.value) return;
    this.#flicking = true;
    this.driver.halt();
    this.controller.value = flick.start;
    void this.controller.animateTo(flick.end, { durationMs: flick.durationMs }).then(() => {
      if (this.#flicking && !this.controller.disposed) this.playMood(this.#mood);
    });
  }

  dispose(): void {
    this.#unsubscribe();
    this.driver.dispose();
    this.controller.dispose();
  }

  #segment(name: string): Segment | null {
    const { ip, op, fr, markers } = this.#file;
    const marker = markers.find(({ cm }) => cm === name);
    if (!marker) return null;
    const place = (frame: number) => (frame - ip) / (op - ip);
    return { start: place(marker.tm), end: place(marker.tm + marker.dr), durationMs: (marker.dr / fr) * 1000 };
  }
}
