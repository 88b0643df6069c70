import { useEffect, useState } from "react";
import type { LiveQuery } from "./live-query.ts";

/**
 * The query's current result; null before the first one. When `query` is another object, the old result stays
 * until the new one is there: keep it in a `useMemo`.
 */
export function useLiveQuery<T>(query: LiveQuery<T>): T | null {
  const [result, setResult] = useState<{ readonly value: T } | null>(null);
  useEffect(() => query.listen((value) => setResult({ value })), [query]);
  return result?.value ?? null;
}

/** Like `useLiveQuery`, for screens that tell of a failure; the result is null after one. */
export function useLiveQueryState<T>(query: LiveQuery<T>): {
  readonly result: T | null;
  readonly failed: boolean;
  readonly retry: () => void;
} {
  const [{ result, failed }, setState] = useState<{ result: T | null; failed: boolean }>(waiting);
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew.
  useEffect(
    () =>
      query.listen(
        (value) => setState({ result: value, failed: false }),
        () => setState({ result: null, failed: true }),
      ),
    [query, attempts],
  );
  const retry = () => {
    setState(waiting);
    setAttempts(attempts + 1);
  };
  return { result, failed, retry };
}

const waiting = { result: null, failed: false };
