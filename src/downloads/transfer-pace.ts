import type { Clock } from "../toolkit/clock.ts";
import type { DownloadTaskView } from "./download-task.ts";

const AVERAGED_MS = 5_000;
const CHANGED_EVERY_MS = 1_000;

export interface TransferPace {
  /** Bytes a second. */
  readonly speed: number;
  /** Null while nobody can tell. */
  readonly secondsLeft: number | null;
}

interface Course {
  readonly samples: { readonly at: number; readonly received: number }[];
  pace: TransferPace;
  changedAt: number;
}

/** How fast the transfers go, calm enough to be read: averaged over 5 s, and another number once a second at most. */
export class TransferPaces {
  readonly #clock: Pick<Clock, "elapsed">;
  readonly #courses = new Map<string, Course>();

  constructor(clock: Pick<Clock, "elapsed">) {
    this.#clock = clock;
  }

  /** Takes the newest reports. */
  follow(views: readonly DownloadTaskView[]): void {
    const running = new Set<string>();
    for (const view of views) {
      if (view.state !== "running") continue;
      running.add(view.id);
      this.#add(view);
    }
    for (const id of this.#courses.keys()) if (!running.has(id)) this.#courses.delete(id);
  }

  /** Null for what isn't running. */
  of(id: string): TransferPace | null {
    return this.#courses.get(id)?.pace ?? null;
  }

  get totalSpeed(): number {
    return [...this.#courses.values()].reduce((sum, { pace }) => sum + pace.speed, 0);
  }

  #add({ id, received, total, speed }: DownloadTaskView): void {
    const at = this.#clock.elapsed();
    const course = this.#courses.get(id) ?? { samples: [], pace: { speed: 0, secondsLeft: null }, changedAt: -1e9 };
    this.#courses.set(id, course);
    const { samples } = course;
    // The transfer has begun again.
    if (samples.length > 0 && received < samples.at(-1)!.received) samples.length = 0;
    samples.push({ at, received });
    while (samples.length > 2 && at - samples[1]!.at >= AVERAGED_MS) samples.shift();
    if (at - course.changedAt < CHANGED_EVERY_MS) return;
    const [first] = samples;
    const elapsed = at - first!.at;
    // An average over less than a second would jump: the reported speed is calmer.
    const average = elapsed < CHANGED_EVERY_MS ? speed : Math.round(((received - first!.received) * 1000) / elapsed);
    if (average === 0 && course.pace.speed === 0) return;
    const left = total !== null && average > 0 ? Math.ceil((total - received) / average) : null;
    course.pace = { speed: average, secondsLeft: left };
    course.changedAt = at;
  }
}
