import { useEffect, useRef, useState } from "react";

interface LoadState<T> {
  readonly loading: boolean;
  readonly value: T | null;
  readonly error: unknown;
}

/** What a page loads when it opens, and again with `reload`. Only the newest load counts. */
export function useLoad<T>(load: () => Promise<T>): LoadState<T> & { readonly reload: () => void } {
  const [state, setState] = useState<LoadState<T>>({ loading: true, value: null, error: null });
  const run = useRef(0);
  const latest = useRef(load);
  const start = () => {
    const own = ++run.current;
    const settle = (result: Partial<LoadState<T>>) => {
      if (own === run.current) setState({ loading: false, value: null, error: null, ...result });
    };
    latest.current().then(
      (value) => settle({ value }),
      (error: unknown) => settle({ error }),
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the page opens.
  useEffect(() => {
    start();
    return () => {
      run.current++;
    };
  }, []);
  const reload = () => {
    setState({ loading: true, value: null, error: null });
    start();
  };
  return { ...state, reload };
}
