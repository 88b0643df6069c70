import type { ReactNode } from "react";
import { AnimationController } from "./animation-controller.ts";
import { ChangeNotifier, ValueNotifier } from "./change-notifier.ts";
import { decelerate, linear } from "./curves.ts";
import { deviceFacts } from "./device-facts.ts";
import { reportError } from "./error-reporter.ts";
import { onNextFrame } from "./frame-ticker.ts";
import type { Navigator, NavigatorObserver, Route, RouteKind, RouteSpec, RouteTransition } from "./ui-context.ts";

const PAGE_TRANSITION_MS = 280;
const POPUP_TRANSITION_MS = 200;

/** Has a say when a route is asked to pop. */
export interface PopGuard {
  readonly canPop: boolean;
  /** Hears each attempt, also the successful ones. */
  onPop?(popped: boolean, result: unknown): void;
}

/**
 * The stack behind a `Navigator`, without its drawing.
 *
 * A popped route leaves `routes` at once and its result is there, while `drawn` keeps it until its
 * transition has ended. So nobody who waits for a result depends on frames.
 */
export class RouteStack extends ChangeNotifier implements Navigator {
  readonly home: RouteEntry;
  #drawn: readonly RouteEntry[];
  #routes: readonly RouteEntry[];
  readonly #observers = new Set<NavigatorObserver>();
  #views = 0;
  #wasShown = false;

  /** The first route shows what the drawing component was given as its home. */
  constructor(options: { homeName?: string } = {}) {
    super();
    this.home = new RouteEntry(this, { name: options.homeName, build: () => null, transitionMs: 0 });
    this.home.state = "shown";
    this.home.transition.value = "shown";
    this.home.animation.value = 1;
    this.#drawn = [this.home];
    this.#routes = this.#drawn;
  }

  get routes(): readonly RouteEntry[] {
    return this.#routes;
  }

  /** All routes that are drawn, including those that are leaving. */
  get drawn(): readonly RouteEntry[] {
    return this.#drawn;
  }

  get current(): RouteEntry {
    return this.#routes.at(-1)!;
  }

  get canPop(): boolean {
    return this.#routes.length > 1;
  }

  /**
   * Whether a route must not take any input: it is leaving, or lies in sight below a popup. What a page covers can't be
   * reached anyway, and making a whole page inert costs so much that the transition would jerk.
   */
  isBarred(entry: RouteEntry): boolean {
    return !entry.isActive || this.#routes[this.#routes.indexOf(entry) + 1]?.kind === "popup";
  }

  push<R = void>(spec: RouteSpec<R>): Promise<R | undefined> {
    const previous = this.current;
    const entry = this.#add(spec, []);
    this.#tell((observer) => observer.didPush?.(entry, previous));
    return entry.popped as Promise<R | undefined>;
  }

  pushAndRemoveUntil<R = void>(spec: RouteSpec<R>, test: (route: Route<unknown>) => boolean): Promise<R | undefined> {
    const previous = this.current;
    const removed = this.#routes.slice(this.#routes.findLastIndex(test) + 1);
    const entry = this.#add(spec, removed);
    this.#tell((observer) => observer.didPush?.(entry, previous));
    const below = this.#below(entry);
    for (const old of removed.reverse()) this.#tell((observer) => observer.didRemove?.(old, below));
    return entry.popped as Promise<R | undefined>;
  }

  replace<R = void>(spec: RouteSpec<R>): Promise<R | undefined> {
    const old = this.current;
    const entry = this.#add(spec, [old]);
    this.#tell((observer) => observer.didReplace?.(entry, old));
    return entry.popped as Promise<R | undefined>;
  }

  pop<R>(result?: R): void {
    if (this.canPop) this.#popCurrent(result, true);
  }

  maybePop<R>(result?: R): boolean {
    const route = this.current;
    const guards = [...route.guards];
    if (guards.some((guard) => !guard.canPop)) {
      for (const guard of guards) guard.onPop?.(false, result);
      return true;
    }
    if (!this.canPop) return false;
    this.pop(result);
    return true;
  }

  popUntil(test: (route: Route<unknown>) => boolean): void {
    // Only the top one is seen leaving; those between it and the target were hidden or would only flicker.
    for (let animated = true; this.canPop && !test(this.current); animated = false) {
      this.#popCurrent(undefined, animated);
    }
  }

  remove(route: Route<unknown>): void {
    const entry = this.#routes.find((candidate) => candidate === route);
    if (!entry || this.#routes.length === 1) return;
    const below = this.#below(entry);
    entry.leave(undefined);
    this.#drop([entry]);
    this.#tell((observer) => observer.didRemove?.(entry, below));
  }

  handleBack(): boolean {
    const panes = [...this.current.panes].reverse();
    return panes.some((pane) => pane.handleBack()) || this.maybePop();
  }

  addObserver(observer: NavigatorObserver): () => void {
    this.#observers.add(observer);
    return () => this.#observers.delete(observer);
  }

  /**
   * Called by the component that draws the stack; the returned function, when it stops. Once no component draws it, all
   * routes but the first end, so that nobody waits for their results for ever.
   */
  attachView(): () => void {
    if (this.#views++ === 0 && !this.#wasShown) {
      this.#wasShown = true;
      this.#tell((observer) => observer.didPush?.(this.home, null));
    }
    return () => {
      this.#views--;
      queueMicrotask(() => {
        if (this.#views > 0) return;
        const lost = this.#routes.slice(1);
        for (const entry of lost) entry.leave(undefined);
        this.#drop(this.#drawn.filter((entry) => entry !== this.#routes[0]));
      });
    };
  }

  #add<R>(spec: RouteSpec<R>, replaced: readonly RouteEntry[]): RouteEntry {
    const entry = new RouteEntry(this, spec as RouteSpec<unknown>);
    // Replaced routes stay in sight until the new one covers them.
    for (const old of replaced) old.leave(undefined);
    this.#change([...this.#drawn, entry]);
    const entered = () => {
      if (entry.state === "entering") entry.state = "shown";
      this.#drop(replaced);
    };
    this.#move(entry, 1, transitionMs(entry), entered);
    return entry;
  }

  #popCurrent(result: unknown, animated: boolean): void {
    const entry = this.current;
    entry.leave(result);
    entry.animation.stop();
    this.#change(this.#drawn);
    this.#move(entry, 0, animated ? transitionMs(entry) * entry.animation.value : 0, () => this.#drop([entry]));
    const below = this.current;
    for (const guard of Array.from(entry.guards)) guard.onPop?.(true, result);
    this.#tell((observer) => observer.didPop?.(entry, below));
  }

  #move(entry: RouteEntry, target: number, durationMs: number, done: () => void): void {
    // Motions are made for coming in: played backwards, most of them would stand still at first.
    const curve = target === 0 ? decelerate : linear;
    const start = () => void entry.animation.animateTo(target, { durationMs, curve }).then(done);
    if (durationMs === 0) {
      entry.animation.value = target;
      done();
    } else if (entry.kind === "popup") start();
    // The first frame draws a whole page and may take long: the movement would lose its beginning.
    else onNextFrame(() => onNextFrame(start));
  }

  #below(entry: RouteEntry): RouteEntry | null {
    const at = this.#drawn.indexOf(entry);
    return this.#drawn.slice(0, at).findLast((candidate) => candidate.isActive) ?? null;
  }

  #drop(entries: readonly RouteEntry[]): void {
    const gone = this.#drawn.filter((entry) => entries.includes(entry));
    this.#change(gone.length > 0 ? this.#drawn.filter((entry) => !gone.includes(entry)) : this.#drawn);
    for (const entry of gone) entry.end();
  }

  /** Brings all that follows from the entries' states up to date, then tells those who listen. */
  #change(drawn: readonly RouteEntry[]): void {
    this.#drawn = drawn;
    const active = drawn.filter((entry) => entry.isActive);
    const same = active.length === this.#routes.length && active.every((entry, at) => entry === this.#routes[at]);
    if (!same) this.#routes = active;
    let covered = false;
    let isBelowLeaving = false;
    for (const entry of [...drawn].reverse()) {
      entry.covered.value = covered;
      entry.lively.value = !covered && !isBelowLeaving;
      entry.transition.value = entry.state;
      covered ||= entry.kind === "page" && entry.state === "shown";
      isBelowLeaving ||= entry.kind === "page" && entry.state === "leaving";
    }
    this.notify();
  }

  #tell(call: (observer: NavigatorObserver) => void): void {
    for (const observer of Array.from(this.#observers)) {
      try {
        call(observer);
      } catch (error) {
        reportError(error, "navigator observer");
      }
    }
  }
}

let lastId = 0;

export class RouteEntry implements Route<unknown> {
  readonly id = ++lastId;
  readonly name: string | null;
  readonly kind: RouteKind;
  readonly fullscreenDialog: boolean;
  readonly spec: RouteSpec<unknown>;
  /** Always the newest state: `transition` follows once all routes are up to date. */
  state: RouteTransition = "entering";
  readonly transition = new ValueNotifier<RouteTransition>("entering");
  readonly covered = new ValueNotifier(false);
  /** Whether animations run in it. They wait until a page above has left, whose transition would jerk otherwise. */
  readonly lively = new ValueNotifier(true);
  readonly animation: AnimationController;
  readonly popped: Promise<unknown>;
  readonly guards = new Set<PopGuard>();
  /** Navigators inside of this route, which go back before it does. */
  readonly panes = new Set<Navigator>();
  readonly #stack: RouteStack;
  readonly #settle: (result: unknown) => void;

  constructor(stack: RouteStack, spec: RouteSpec<unknown>) {
    this.#stack = stack;
    this.spec = spec;
    this.name = spec.name ?? null;
    this.kind = spec.kind ?? "page";
    this.fullscreenDialog = spec.fullscreenDialog ?? false;
    this.animation = new AnimationController({ durationMs: transitionMs(this) });
    const { promise, resolve } = Promise.withResolvers<unknown>();
    this.popped = promise;
    this.#settle = resolve;
  }

  /** Whether it is part of the stack, not only on its way out. */
  get isActive(): boolean {
    return this.state === "entering" || this.state === "shown";
  }

  get isCurrent(): boolean {
    return this.#stack.current === this;
  }

  get isFirst(): boolean {
    return this.#stack.routes[0] === this;
  }

  build(): ReactNode {
    return this.spec.build(this);
  }

  leave(result: unknown): void {
    if (this.isActive) this.state = "leaving";
    this.#settle(result);
  }

  end(): void {
    this.state = "gone";
    this.transition.value = "gone";
    this.animation.dispose();
  }
}

function transitionMs(entry: RouteEntry): number {
  if (deviceFacts.value.reducedMotion) return 0;
  return entry.spec.transitionMs ?? (entry.kind === "page" ? PAGE_TRANSITION_MS : POPUP_TRANSITION_MS);
}
