export interface Timer {
  readonly active: boolean;
  cancel(): void;
}

/** Time and timers. Services take one as a parameter, so that tests can turn it. */
export interface Clock {
  /** Milliseconds since 1970, as the device's clock shows it: it may jump. */
  now(): number;
  /** Milliseconds from some start, never going back: for measuring how long something took. */
  elapsed(): number;
  /** Calls `callback` once after `ms`. */
  after(ms: number, callback: () => void): Timer;
  /** Calls `callback` every `ms`. */
  every(ms: number, callback: () => void): Timer;
}

/** Starts a raw timer and returns the function that stops it. */
export type TimerSource = (ms: number, repeat: boolean, callback: () => void) => () => void;

export const builtInTimers: TimerSource = (ms, repeat, callback) => {
  if (repeat) {
    const id = setInterval(callback, ms);
    return () => clearInterval(id);
  }
  const id = setTimeout(callback, ms);
  return () => clearTimeout(id);
};

let timerSource = builtInTimers;

/** The page installs timers that the browser doesn't slow down while the page is hidden. */
export function installTimerSource(source: TimerSource): void {
  timerSource = source;
}

/** The longest delay that raw timers can take (24 days): given a longer one they fire at once. */
const LONGEST_MS = 2 ** 31 - 1;

function startTimer(ms: number, repeat: boolean, callback: () => void): Timer {
  let active = true;
  let stop: () => void;
  const arm = (left: number) => {
    stop = timerSource(Math.min(left, LONGEST_MS), repeat, () => {
      // A callback already on its way when the timer was cancelled must not run.
      if (!active) return;
      if (left > LONGEST_MS && !repeat) {
        arm(left - LONGEST_MS);
        return;
      }
      active = repeat;
      callback();
    });
  };
  arm(ms);
  return {
    get active() {
      return active;
    },
    cancel() {
      if (!active) return;
      active = false;
      stop();
    },
  };
}

export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  after: (ms, callback) => startTimer(ms, false, callback),
  every: (ms, callback) => startTimer(ms, true, callback),
};

export function delay(clock: Clock, ms: number): Promise<void> {
  return new Promise((resolve) => clock.after(ms, resolve));
}

/** The result of `work`; when that takes longer than `ms`, the result of `late`. Either may throw. */
export async function within<T, Late>(
  clock: Clock,
  ms: number,
  work: Promise<T>,
  late: () => Late,
): Promise<T | Awaited<Late>> {
  const timeUp = Promise.withResolvers<void>();
  const timer = clock.after(ms, timeUp.resolve);
  try {
    return await Promise.race([work, timeUp.promise.then(late)]);
  } finally {
    timer.cancel();
  }
}
