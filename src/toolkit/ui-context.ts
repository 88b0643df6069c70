import type { ReactNode } from "react";
import type { AnimationController } from "./animation-controller.ts";
import type { Listener, Unsubscribe, ValueListenable } from "./change-notifier.ts";

/**
 * Where in the app something is to happen: the first argument of every operation that shows something.
 *
 * Components get theirs from `useUiContext()`. It may outlive the component: look at `mounted` after
 * every `await`.
 */
export interface UiContext {
  /** Whether the component that this context belongs to is still there. */
  readonly mounted: boolean;
  /** The nearest one: a pane may have its own. */
  readonly navigator: Navigator;
  /** The outermost one: what it shows lies over the whole app. */
  readonly rootNavigator: Navigator;
  /** The route that the component is part of; null outside every route. */
  readonly route: Route<unknown> | null;
  readonly overlays: OverlayHost;
  /** False while nothing may move here: the page is covered, or the app is out of sight. */
  readonly tickersEnabled: ValueListenable<boolean>;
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

/** "leaving" begins with the pop, "gone" follows when nothing of the route is to be seen any more. */
export type RouteTransition = "entering" | "shown" | "leaving" | "gone";

/** Pages cover what lies below; popups leave it visible. */
export type RouteKind = "page" | "popup";

/** One entry of a navigator's stack: a page, or something shown over it. */
export interface Route<R = void> {
  /** Identifies the kind of page for observers and analytics. */
  readonly name: string | null;
  readonly kind: RouteKind;
  readonly fullscreenDialog: boolean;
  /** Whether it stands on top of its navigator. `useIsCurrentRoute` follows it. */
  readonly isCurrent: boolean;
  readonly isFirst: boolean;
  readonly transition: ValueListenable<RouteTransition>;
  /** How far it has come in, 0 to 1. A sheet that is dragged sets the value itself. */
  readonly animation: AnimationController;
  /** Whether a page above has come in and hides it. */
  readonly covered: ValueListenable<boolean>;
  /** Settles as soon as the route is taken off the stack, with its result or undefined. */
  readonly popped: Promise<R | undefined>;
}

/** Styles that a transition sets directly, without drawing the component again. */
export interface MotionStyle {
  readonly opacity?: number;
  readonly transform?: string;
  readonly filter?: string;
  readonly "mask-image"?: string;
  /** Variables, for styles that depend on the movement in their own ways. */
  readonly [variable: `--${string}`]: string | number;
}

/** What lies between a popup and the page below it, over the whole navigator. */
export interface RouteBarrier {
  /** A CSS colour; without one it is there but can't be seen. */
  readonly color?: string;
  /** Whether a press on it asks the route to pop. */
  readonly dismissible: boolean;
  /** Names the barrier to people who can't see it. */
  readonly label?: string;
}

export interface RouteSpec<R = void> {
  readonly name?: string;
  /**
   * Draws the content, which gets the navigator's whole area. In a popup, presses go through to the barrier
   * except where the content sets `pointer-events: auto`.
   */
  build(route: Route<R>): ReactNode;
  readonly kind?: RouteKind;
  readonly fullscreenDialog?: boolean;
  /** How long entering and leaving take; 0 shows it at once. */
  readonly transitionMs?: number;
  /** How the content looks at each point of the way in, and backwards on the way out. */
  readonly motion?: (progress: number) => MotionStyle;
  /** For popups. Without one the page below still takes no presses. */
  readonly barrier?: RouteBarrier;
}

export interface Navigator {
  /** From the first to the current one. The same array until one comes or goes. */
  readonly routes: readonly Route<unknown>[];
  readonly canPop: boolean;
  /** Hears every change of `routes`. */
  subscribe(listener: Listener): Unsubscribe;
  /** Shows a route on top; the pages below stay mounted. Settles with its result when it is popped. */
  push<R = void>(spec: RouteSpec<R>): Promise<R | undefined>;
  /** Like `push`, and removes the routes below the new one down to the first that passes `test`. */
  pushAndRemoveUntil<R = void>(spec: RouteSpec<R>, test: (route: Route<unknown>) => boolean): Promise<R | undefined>;
  /** Shows a route in place of the current one. */
  replace<R = void>(spec: RouteSpec<R>): Promise<R | undefined>;
  /** Removes the top route without asking its guards. The first route always stays. */
  pop<R>(result?: R): void;
  /** Asks the guards of the top route first. False when nothing was there to pop; a guard's no counts as handled. */
  maybePop<R>(result?: R): boolean;
  /** Pops until `test` passes for the top route or only the first is left. */
  popUntil(test: (route: Route<unknown>) => boolean): void;
  /** Takes a route out of the stack wherever it stands, without a transition. */
  remove(route: Route<unknown>): void;
  /** What the system's back button does: the innermost pane that can go back does so, else `maybePop`. */
  handleBack(): boolean;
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
