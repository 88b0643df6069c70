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
