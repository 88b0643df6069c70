import { memo, type ReactNode, type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { useBackPresses } from "./back-press.tsx";
import { easeOut } from "./curves.ts";
import styles from "./navigator.module.css";
import { OverlayLayer, OverlayStack } from "./overlays.tsx";
import { type PopGuard, type RouteEntry, RouteStack } from "./route-stack.ts";
import { useSecondTaps } from "./second-taps.tsx";
import type { MotionStyle } from "./ui-context.ts";
import { Surround, TickerMode, useOuterNavigator, useUiContext } from "./ui-context.tsx";
import { useSmoothMotion } from "./use-animation.tsx";
import { useSelected, useValue } from "./use-value.ts";

export { RouteStack } from "./route-stack.ts";

/**
 * Draws a stack of routes; `home` is what the first route shows.
 *
 * The outermost navigator also draws the overlays and answers the system's back button. Every route keeps its
 * place in the tree for as long as it lives, so pages that are covered lose nothing.
 */
export function NavigatorView({ stack, home }: { stack?: RouteStack; home: ReactNode }) {
  const [own] = useState(() => stack ?? new RouteStack());
  const shown = stack ?? own;
  const outer = useOuterNavigator();
  useEffect(() => shown.attachView(), [shown]);
  return outer.navigator === null ? <RootView stack={shown} home={home} /> : <PaneView stack={shown} home={home} />;
}

function RootView({ stack, home }: { stack: RouteStack; home: ReactNode }) {
  const [overlays] = useState(() => new OverlayStack());
  useBackPresses(stack);
  return (
    <Surround navigator={stack} rootNavigator={stack} overlays={overlays}>
      <Routes stack={stack} home={home} />
      <OverlayLayer stack={overlays} />
    </Surround>
  );
}

function PaneView({ stack, home }: { stack: RouteStack; home: ReactNode }) {
  const { route } = useOuterNavigator();
  useEffect(() => {
    const panes = (route as RouteEntry | null)?.panes;
    panes?.add(stack);
    return () => {
      panes?.delete(stack);
    };
  }, [route, stack]);
  return (
    <Surround navigator={stack}>
      <Routes stack={stack} home={home} />
    </Surround>
  );
}

function Routes({ stack, home }: { stack: RouteStack; home: ReactNode }) {
  const drawn = useSelected(stack, () => stack.drawn);
  return (
    <div className={styles.navigator}>
      {drawn.map((entry) => (
        <RouteView key={entry.id} stack={stack} entry={entry} home={entry === stack.home ? home : null} />
      ))}
    </div>
  );
}

const RouteView = memo(function RouteView(props: { stack: RouteStack; entry: RouteEntry; home: ReactNode }) {
  const { stack, entry, home } = props;
  const covered = useValue(entry.covered);
  const lively = useValue(entry.lively);
  const isMoving = useValue(entry.transition) !== "shown";
  const current = useSelected(stack, () => entry.isCurrent);
  const barred = useSelected(stack, () => stack.isBarred(entry));
  const content = useRef<HTMLDivElement>(null);
  const barrier = useRef<HTMLButtonElement>(null);
  const motion = entry.spec.motion ?? (entry.kind === "page" ? slideIn : fadeIn);
  // At rest a route has no transform: it would replace the window as the frame of elements with `position: fixed`.
  useSmoothMotion(content, entry.animation, motion);
  useSmoothMotion(barrier, entry.animation, fadeIn);
  const popup = entry.kind === "popup";
  // The content of a popup has a role and a name of its own.
  const isPage = !popup && entry !== stack.home;
  useHeadingAsName(content, isPage && current);
  useKeptFocus(content, current, entry === stack.home);
  const secondTaps = useSecondTaps(entry !== stack.home, current);
  return (
    <div
      className={`${styles.route} ${popup ? styles.popup : ""} ${covered ? styles.covered : ""} ${isMoving ? styles.moving : ""}`}
      inert={barred}
      {...secondTaps}
    >
      {popup && (
        <button
          ref={barrier}
          type="button"
          tabIndex={-1}
          className={styles.barrier}
          style={{ background: entry.spec.barrier?.color ?? "transparent" }}
          aria-label={entry.spec.barrier?.label}
          aria-hidden={!entry.spec.barrier?.label}
          onClick={() => entry.spec.barrier?.dismissible && stack.maybePop()}
        />
      )}
      <div ref={content} className={styles.content} tabIndex={-1} role={isPage ? "group" : undefined}>
        <Surround route={entry}>
          <TickerMode enabled={lively}>
            <RouteContent entry={entry} home={home} />
          </TickerMode>
        </Surround>
      </div>
    </div>
  );
});

/** A component of its own, so that a route's content isn't drawn again when other routes come and go. */
const RouteContent = memo(function RouteContent({ entry, home }: { entry: RouteEntry; home: ReactNode }) {
  return home ?? entry.build();
});

function slideIn(progress: number): MotionStyle {
  const eased = easeOut(progress);
  return { opacity: Math.min(eased * 1.5, 1), transform: `translateX(${(1 - eased) * 22}%)` };
}

function fadeIn(progress: number): MotionStyle {
  return { opacity: progress };
}

/** Names a page by its heading: screen readers say it when the page opens and takes the focus. */
function useHeadingAsName(content: RefObject<HTMLElement | null>, applies: boolean): void {
  const id = useId();
  useLayoutEffect(() => {
    const heading = applies && content.current?.querySelector("h1");
    if (!heading) return;
    heading.id ||= id;
    content.current!.setAttribute("aria-labelledby", heading.id);
  }, [content, applies, id]);
}

/**
 * The current route holds the focus: a new one takes it unless its content has done so already, and a route
 * that becomes current again gives it back to where it was. A home doesn't take it at its start: it may be only a pane.
 */
function useKeptFocus(content: RefObject<HTMLElement | null>, current: boolean, isHome: boolean): void {
  const kept = useRef<EventTarget | null>(null);
  const waits = useRef(isHome);
  useLayoutEffect(() => {
    const element = content.current;
    if (!element || !current) return;
    const follow = (event: FocusEvent) => {
      kept.current = event.type === "focusin" ? event.target : null;
    };
    element.addEventListener("focusin", follow);
    element.addEventListener("focusout", follow);
    if (!waits.current && !element.contains(document.activeElement)) {
      // Reading the style applies it: Chromium leaves an element hidden that gets the focus before it is uncovered.
      void getComputedStyle(element.parentElement!).contentVisibility;
      const target = kept.current as HTMLElement | null;
      (target?.isConnected ? target : element).focus({ preventScroll: true });
    }
    waits.current = false;
    return () => {
      element.removeEventListener("focusin", follow);
      element.removeEventListener("focusout", follow);
    };
  }, [content, current]);
}

/**
 * Refuses to let its route go while `canPop` is false. `onPop` hears every attempt: `popped` is false when
 * the guard has refused, and the app can ask, save or go back a step of its own.
 */
export function PopScope(props: {
  canPop: boolean;
  onPop?: (popped: boolean, result: unknown) => void;
  children?: ReactNode;
}) {
  const { route } = useUiContext();
  const latest = useRef<PopGuard>(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  useLayoutEffect(() => {
    const guards = (route as RouteEntry | null)?.guards;
    const guard: PopGuard = {
      get canPop() {
        return latest.current.canPop;
      },
      onPop: (popped, result) => latest.current.onPop?.(popped, result),
    };
    guards?.add(guard);
    return () => {
      guards?.delete(guard);
    };
  }, [route]);
  return props.children;
}
