/** One line of a bench's outcome. */
export interface Measure {
  readonly what: string;
  readonly value: number;
  readonly unit: string;
  /** What the app promises; a line without a goal only informs. */
  readonly goal?: { readonly atLeast: number } | { readonly atMost: number };
}

export type Bench = () => Promise<Measure[]>;

/** The value that `share` of all lie below: 0.5 is the median. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
