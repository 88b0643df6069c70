import {
  createContext,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { type ValueListenable, ValueNotifier } from "./change-notifier.ts";
import type { ContextKey, Navigator, OverlayHost, Route, UiContext } from "./ui-context.ts";

/** What surrounds a component. Each provider makes a new one, so whoever reads it is drawn again. */
interface Surroundings {
  readonly navigator: Navigator | null;
  readonly rootNavigator: Navigator | null;
  readonly route: Route<unknown> | null;
  readonly overlays: OverlayHost | null;
  readonly tickersEnabled: ValueListenable<boolean>;
  readonly values: ReadonlyMap<ContextKey<unknown>, unknown>;
}

const SurroundingsContext = createContext<Surroundings>({
  navigator: null,
  rootNavigator: null,
  route: null,
  overlays: null,
  tickersEnabled: new ValueNotifier(true),
  values: new Map(),
});

/** The context of the calling component, which is drawn again when a value provided above it changes. */
export function useUiContext(): UiContext {
  const surroundings = useContext(SurroundingsContext);
  const [life] = useState(() => ({ mounted: true }));
  useLayoutEffect(() => {
    life.mounted = true;
    return () => {
      life.mounted = false;
    };
  }, [life]);
  return useMemo(() => new ComponentContext(surroundings, life), [surroundings, life]);
}

/** One provided value, for components of which there are many: cheaper than the whole context. */
export function useProvided<T>(key: ContextKey<T>): T {
  return valueIn(useContext(SurroundingsContext), key);
}

class ComponentContext implements UiContext {
  readonly #surroundings: Surroundings;
  readonly #life: { readonly mounted: boolean };

  constructor(surroundings: Surroundings, life: { readonly mounted: boolean }) {
    this.#surroundings = surroundings;
    this.#life = life;
  }

  get mounted(): boolean {
    return this.#life.mounted;
  }

  get navigator(): Navigator {
    return present(this.#surroundings.navigator, "navigator");
  }

  get rootNavigator(): Navigator {
    return present(this.#surroundings.rootNavigator, "navigator");
  }

  get route(): Route<unknown> | null {
    return this.#surroundings.route;
  }

  get overlays(): OverlayHost {
    return present(this.#surroundings.overlays, "overlay host");
  }

  get tickersEnabled(): ValueListenable<boolean> {
    return this.#surroundings.tickersEnabled;
  }

  read<T>(key: ContextKey<T>): T {
    return valueIn(this.#surroundings, key);
  }
}

function valueIn<T>({ values }: Surroundings, key: ContextKey<T>): T {
  return values.has(key) ? (values.get(key) as T) : key.fallback();
}

function present<T>(part: T | null, what: string): T {
  if (part === null) throw new Error(`there is no ${what} above this component`);
  return part;
}

/** Hands `value` down to all that `children` contain. */
export function Provide<T>({ of, value, children }: { of: ContextKey<T>; value: T; children?: ReactNode }) {
  const outer = useContext(SurroundingsContext);
  const inner = useMemo(() => ({ ...outer, values: new Map(outer.values).set(of, value) }), [outer, of, value]);
  return <SurroundingsContext value={inner}>{children}</SurroundingsContext>;
}

/** Switches the tickers of a subtree off; what an outer one has switched off stays off. */
export function TickerMode({ enabled, children }: { enabled: boolean; children?: ReactNode }) {
  const outer = useContext(SurroundingsContext);
  const [own] = useState(() => new ValueNotifier(enabled));
  // After drawing, since those who listen may draw again.
  useLayoutEffect(() => {
    own.value = enabled;
  }, [own, enabled]);
  const both = useMemo(() => allOf(outer.tickersEnabled, own), [outer.tickersEnabled, own]);
  return <Surround tickersEnabled={both}>{children}</Surround>;
}

/** For the navigator and the overlay host: replaces parts of what surrounds `children`. */
export function Surround({
  children,
  navigator,
  rootNavigator,
  route,
  overlays,
  tickersEnabled,
}: Partial<Omit<Surroundings, "values">> & { children?: ReactNode }) {
  const outer = useContext(SurroundingsContext);
  const inner = useMemo(
    () => ({
      navigator: navigator ?? outer.navigator,
      rootNavigator: rootNavigator ?? outer.rootNavigator,
      route: route ?? outer.route,
      overlays: overlays ?? outer.overlays,
      tickersEnabled: tickersEnabled ?? outer.tickersEnabled,
      values: outer.values,
    }),
    [outer, navigator, rootNavigator, route, overlays, tickersEnabled],
  );
  return <SurroundingsContext value={inner}>{children}</SurroundingsContext>;
}

/** The navigator around the caller; null for the outermost one. */
export function useOuterNavigator(): { navigator: Navigator | null; route: Route<unknown> | null } {
  return useContext(SurroundingsContext);
}

/** Whether the route of the calling component is on top of its navigator. */
export function useIsCurrentRoute(): boolean {
  const { navigator, route } = useContext(SurroundingsContext);
  return useSyncExternalStore(navigator?.subscribe ?? subscribeToNothing, () => route?.isCurrent ?? true);
}

/** Whether the calling component is in sight and nothing lies over its page: it may move and play by itself. */
export function useIsInFront(): boolean {
  const { navigator, route, tickersEnabled } = useContext(SurroundingsContext);
  const isInFront = useMemo(() => {
    const subscribe = navigator?.subscribe ?? subscribeToNothing;
    const isCurrent = {
      get value() {
        return route?.isCurrent ?? true;
      },
      subscribe,
    };
    return allOf(tickersEnabled, isCurrent);
  }, [navigator, route, tickersEnabled]);
  return useSyncExternalStore(isInFront.subscribe, () => isInFront.value);
}

const subscribeToNothing = () => () => {};

function allOf(first: ValueListenable<boolean>, second: ValueListenable<boolean>): ValueListenable<boolean> {
  return {
    get value() {
      return first.value && second.value;
    },
    subscribe(listener) {
      const unsubscribe = [first.subscribe(listener), second.subscribe(listener)];
      return () => {
        for (const end of unsubscribe) end();
      };
    },
  };
}
