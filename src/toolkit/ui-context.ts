import type { ReactNode } from "react";
import type { ValueListenable } from "./change-notifier.ts";

/**
 * Where in the app something is to happen: the first argument of every operation that shows something.
 *
 * Components get theirs from `useUiContext()`. It may outlive the component: look at `mounted` after
 * every `await`.
 */
export interface UiContext {
  /** Whether the component that this context belongs to is still there. */
  readonly mounted: boolean;
  readonly navigator: Navigator;
  /** The route that the component is part of; null outside every route. */
  readonly route: Route<unknown> | null;
  readonly overlays: OverlayHost;
  /** What the nearest provider above gives for `key`, else the key's own fallback. */
  read<T>(key: ContextKey<T>): T;
}

/** Names a value that components hand down to all that they contain: the theme, the texts … */
export interface ContextKey<T> {
  readonly name: string;
  readonly fallback: () => T;
}

/** Without a `fallback`, reading the key outside every provider is an error. */
export function contextKey<T>(name: string, fallback?: () => T): ContextKey<T> {
  return {
    name,
    fallback:
      fallback ??
      (() => {
        throw new Error(`nothing provides ${name} here`);
      }),
  };
}

export type RouteTransition = "entering" | "shown" | "leaving" | "gone";

/** One entry of a navigator's stack: a page, or something shown over it. */
export interface Route<R = void> {
  /** Identifies the kind of page for observers and analytics. */
  readonly name: string | null;
  /** Whether it stands on top of its navigator. */
  readonly isCurrent: boolean;
  readonly isFirst: boolean;
  readonly transition: ValueListenable<RouteTransition>;
  /** Settles when the route has left, with its result or undefined. */
  readonly popped: Promise<R | undefined>;
}

export interface RouteSpec<R = void> {
  readonly name?: string;
  build(route: Route<R>): ReactNode;
  /** Pages cover what lies below; popups leave it visible. */
  readonly kind?: "page" | "popup";
  readonly fullscreenDialog?: boolean;
  /** How long entering and leaving take; 0 shows it at once. */
  readonly transitionMs?: number;
}

export interface Navigator {
  readonly routes: readonly Route<unknown>[];
  readonly canPop: boolean;
  /** Shows a route on top; the pages below stay mounted. Settles with its result when it has left. */
  push<R = void>(spec: RouteSpec<R>): Promise<R | undefined>;
  /** Removes the top route without asking its guards. */
  pop<R>(result?: R): void;
  /** Asks the guards of the top route first. False when nothing was there to pop; a guard's no counts as handled. */
  maybePop<R>(result?: R): Promise<boolean>;
  popUntil(test: (route: Route<unknown>) => boolean): void;
  replace<R = void>(spec: RouteSpec<R>): Promise<R | undefined>;
  /** Takes a route out of the stack wherever it stands. */
  remove(route: Route<unknown>): void;
  addObserver(observer: NavigatorObserver): () => void;
}

export interface NavigatorObserver {
  didPush?(route: Route<unknown>, previous: Route<unknown> | null): void;
  didPop?(route: Route<unknown>, previous: Route<unknown> | null): void;
  didRemove?(route: Route<unknown>, previous: Route<unknown> | null): void;
  didReplace?(route: Route<unknown>, old: Route<unknown>): void;
}

/** Draws above all pages: toasts, menus, drag pictures. */
export interface OverlayHost {
  /** Shows `build()` until the returned function is called. */
  insert(build: () => ReactNode): () => void;
}
