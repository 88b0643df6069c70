import { type Clock, within } from "../toolkit/clock.ts";

const TIME_LIMIT_MS = 2_000;

/** Something that would be good to know: without it in time the start goes on with `fallback`. */
export function guardedCollect<T>(clock: Clock, fallback: T, collect: () => Promise<T>): Promise<T> {
  return within(clock, TIME_LIMIT_MS, Promise.try(collect), () => fallback).catch(() => fallback);
}
