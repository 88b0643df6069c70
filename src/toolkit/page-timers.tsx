import { builtInTimers, installTimerSource } from "./clock.ts";
import { debugPrint } from "./error-reporter.ts";
import type { TimerOrder } from "./timer-thread.ts";

interface PageTimer {
  readonly ms: number;
  readonly repeat: boolean;
  readonly callback: () => void;
}

/**
 * Runs the clock's timers on a thread of their own.
 *
 * Browsers call a hidden page's timers once a second or once a minute, but a phone app goes on downloading
 * and syncing in the background. The timers of a worker aren't slowed.
 */
export function installPageTimers(): void {
  const timers = new Map<number, PageTimer>();
  let lastId = 0;
  const thread = new Worker(new URL("./timer-thread.ts", import.meta.url), { type: "module" });
  const send = (order: TimerOrder) => thread.postMessage(order);

  thread.onmessage = ({ data: id }: MessageEvent<number>) => {
    const timer = timers.get(id);
    if (!timer) return;
    if (timer.repeat) send({ order: "heard", id });
    else timers.delete(id);
    timer.callback();
  };
  thread.onerror = (event) => {
    debugPrint(`timer thread failed, hidden pages will be slow: ${event.message}`);
    thread.terminate();
    installTimerSource(builtInTimers);
    for (const timer of timers.values()) builtInTimers(timer.ms, timer.repeat, timer.callback);
  };

  installTimerSource((ms, repeat, callback) => {
    const id = ++lastId;
    timers.set(id, { ms, repeat, callback });
    send({ order: "start", id, ms, repeat });
    return () => {
      if (timers.delete(id)) send({ order: "stop", id });
    };
  });
}
