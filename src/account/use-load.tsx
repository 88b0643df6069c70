import { useEffect, useRef, useState } from "react";
import { appLocale } from "../base/localizations.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";

interface LoadState<T> {
  readonly loading: boolean;
  readonly value: T | null;
  readonly error: unknown;
}

export interface Load<T> extends LoadState<T> {
  /** Loads from the start: the page shows that it is loading instead of the old value. */
  reload(): void;
  /** Loads again while the old value is shown, which stays if loading fails. The promise itself never fails. */
  refresh(): Promise<void>;
  /** Changes the shown value at once, without waiting for the server. */
  change(changed: (value: T) => T): void;
}

/** What a page loads when it opens, and again with `reload` or `refresh`. Only the newest load counts. */
export function useLoad<T>(load: () => Promise<T>): Load<T> {
  const [state, setState] = useState<LoadState<T>>({ loading: true, value: null, error: null });
  const run = useRef(0);
  const latest = useRef(load);
  const refresh = async () => {
    const own = ++run.current;
    const settle = (next: (old: LoadState<T>) => LoadState<T>) => {
      if (own === run.current) setState(next);
    };
    try {
      const value = await latest.current();
      settle(() => ({ loading: false, value, error: null }));
    } catch (error) {
      settle((old) => (old.value === null ? { loading: false, value: null, error } : old));
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the page opens.
  useEffect(() => {
    void refresh();
    return () => {
      run.current++;
    };
  }, []);
  useOtherLanguage(refresh);
  const reload = () => {
    setState({ loading: true, value: null, error: null });
    void refresh();
  };
  const change = (changed: (value: T) => T) =>
    setState((old) => (old.value === null ? old : { ...old, value: changed(old.value) }));
  return { ...state, reload, refresh, change };
}

/** Loads again when the app's language changes: the server's texts are in it. Signing in may change it, too. */
export function useOtherLanguage(refresh: () => Promise<void>): void {
  const { language } = useUiContext().read(appLocale);
  const last = useRef(language);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another language counts.
  useEffect(() => {
    if (language !== last.current) void refresh();
    last.current = language;
  }, [language]);
}
