import type { AppLifecycle } from "../../toolkit/app-lifecycle.ts";
import type { Clock, Timer } from "../../toolkit/clock.ts";

/**
 * Calls `lock` once the app has been out of sight for `delayMs`.
 *
 * A device that sleeps may not run the timer, and its clocks differ in whether they go on then: the return is checked
 * by both. Returns what ends it.
 */
export function lockInBackground(
  { lifecycle, clock, delayMs }: { lifecycle: AppLifecycle; clock: Clock; delayMs: number },
  lock: () => void,
): () => void {
  let away: { readonly since: number; readonly start: number; readonly timer: Timer } | null = null;
  const follow = () => {
    if (!lifecycle.isVisible) {
      away ??= { since: clock.now(), start: clock.elapsed(), timer: clock.after(delayMs, lock) };
    } else if (lifecycle.state === "resumed" && away) {
      const { since, start, timer } = away;
      away = null;
      timer.cancel();
      if (Math.max(clock.now() - since, clock.elapsed() - start) >= delayMs) lock();
    }
  };
  const unsubscribe = lifecycle.subscribe(follow);
  follow();
  return () => {
    unsubscribe();
    away?.timer.cancel();
  };
}
