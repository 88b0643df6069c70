import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import type { ChangeNotifier, Listener, ValueListenable } from "./change-notifier.ts";

/** The listenable's current value; the component is drawn again when it changes. */
export function useValue<T>(listenable: ValueListenable<T>): T {
  const subscribe = useCallback((listener: Listener) => listenable.subscribe(listener), [listenable]);
  return useSyncExternalStore(subscribe, () => listenable.value);
}

/** Draws the component again whenever the notifier notifies. For one field, `useSelected` draws less often. */
export function useNotifier<T extends ChangeNotifier>(notifier: T): T {
  useSyncExternalStore(notifier.subscribe, () => notifier.version);
  return notifier;
}

/**
 * What `select` reads from the notifier; the component is drawn again only when that differs.
 * `select` must give the identical value until something has changed: no new arrays or objects.
 */
export function useSelected<T extends ChangeNotifier, S>(notifier: T, select: (notifier: T) => S): S {
  return useSyncExternalStore(notifier.subscribe, () => select(notifier));
}

/** An object that belongs to the component: made once, disposed when the component has gone. */
export function useOwned<T extends { dispose(): void }>(create: () => T): T {
  const [owned] = useState(() => ({ object: create(), users: 0 }));
  useEffect(() => {
    owned.users++;
    return () => {
      owned.users--;
      // While developing, React takes effects back and runs them again at once: only a lasting end counts.
      queueMicrotask(() => {
        if (owned.users === 0) owned.object.dispose();
      });
    };
  }, [owned]);
  return owned.object;
}
