import { type Clock, within } from "../toolkit/clock.ts";

const TIME_LIMIT_MS = 2_000;

/** Collects a value that the start can do without: after 2 s, or when that fails, it goes on with `fallback`. */
export function guardedCollect<T>(clock: Clock, fallback: T, collect: () => Promise<T>): Promise<T> {
  return within(clock, TIME_LIMIT_MS, Promise.try(collect), () => fallback).catch(() => fallback);
}
