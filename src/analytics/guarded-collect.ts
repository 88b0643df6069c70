import { type Clock, within } from "../toolkit/clock.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import { analyticsLog } from "./analytics-log.ts";

const TIME_LIMIT_MS = 2_000;

/** Something that would be good to know: without it in time the start goes on with `fallback`. */
export async function guardedCollect<T>(
  clock: Clock,
  label: string,
  fallback: T,
  collect: () => Promise<T>,
): Promise<T> {
  try {
    return await within(clock, TIME_LIMIT_MS, Promise.try(collect), () => {
      throw new Error("time-out");
    });
  } catch (error) {
    analyticsLog(`可选信息采集失败或超时，已降级: ${label} (${errorText(error)})`);
    return fallback;
  }
}
