import {
  type CSSProperties,
  type ReactNode,
  useInsertionEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { LinearGradient } from "../base/gradient.ts";
import { contextKey, type UiContext } from "../toolkit/ui-context.ts";
import { Provide, useProvided } from "../toolkit/ui-context.tsx";
import { type AppTheme, lerpTheme, ThemeKey } from "./app-theme.ts";
import { cssGradient, cssGradientForAnyBox } from "./gradients.ts";
import { reducedMotion } from "./motion.ts";
import { themeVariables } from "./theme-css.ts";

const CHANGE_MS = 200;

/**
 * Gives the theme to all of `children`: to style sheets as CSS variables, to drawn parts as an object.
 *
 * A change takes 200 ms. The variables pass through every step in between without drawing a component
 * again; the object changes once, half way.
 */
export function ThemeProvider({ theme, children }: { theme: AppTheme; children: ReactNode }) {
  const [shown, setShown] = useState(theme);
  /** The theme that the CSS variables have now: on the way to a new one, a step in between. */
  const applied = useRef<AppTheme | null>(null);

  // The first theme comes before the layout effects, in which the components below measure themselves.
  useInsertionEffect(() => {
    if (applied.current !== null) return;
    applied.current = theme;
    applyVariables(theme);
  }, [theme]);

  useLayoutEffect(() => {
    const from = applied.current!;
    if (from === theme) return;
    // A hidden page gets no frames for the steps: the old theme would flash when it returns.
    if (reducedMotion() || document.hidden) {
      applied.current = theme;
      applyVariables(theme);
      setShown(theme);
      return;
    }
    let start: number | null = null;
    let frame = requestAnimationFrame(function step(now) {
      start ??= now;
      const t = Math.min((now - start) / CHANGE_MS, 1);
      applied.current = lerpTheme(from, theme, t);
      applyVariables(applied.current);
      if (t >= 0.5) setShown(theme);
      if (t < 1) frame = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(frame);
  }, [theme]);

  return (
    <Provide of={ThemeKey} value={shown}>
      {children}
    </Provide>
  );
}

let appliedNames: readonly string[] = [];

/** Sets the variables on the document itself, so that the page's background and scroll bars follow, too. */
function applyVariables(theme: AppTheme): void {
  const { style } = document.documentElement;
  const variables = themeVariables(theme);
  // Some skins have variables of their own, which must go with them.
  for (const name of appliedNames) if (!variables.has(name)) style.removeProperty(name);
  appliedNames = [...variables.keys()];
  for (const [name, value] of variables) style.setProperty(name, value);
  style.colorScheme = theme.brightness;
}

/** The theme of the area around a component; null where the app's own holds. */
const AreaThemeKey = contextKey<AppTheme | null>("area theme", () => null);

/**
 * Gives a part of the screen a theme of its own, or with null that of its surroundings. Without a class it takes no
 * part in the layout.
 */
export function ThemedArea(props: { theme: AppTheme | null; className?: string | undefined; children: ReactNode }) {
  const { theme, className, children } = props;
  const around = useProvided(ThemeKey);
  const areaAround = useProvided(AreaThemeKey);
  const style = useMemo(() => {
    const display = className === undefined ? "contents" : undefined;
    const own = theme && { ...Object.fromEntries(themeVariables(theme)), colorScheme: theme.brightness };
    return { ...own, display } as CSSProperties;
  }, [theme, className]);
  return (
    <Provide of={AreaThemeKey} value={theme ?? areaAround}>
      <Provide of={ThemeKey} value={theme ?? around}>
        <div className={className} style={style} data-themed={theme ? "" : undefined}>
          {children}
        </div>
      </Provide>
    </Provide>
  );
}

/** Gives menus, sheets and the like the theme of the area that they were opened from: `context` is their opener's. */
export function ThemeOfPlace({ context, children }: { context: UiContext; children: ReactNode }) {
  const theme = context.read(AreaThemeKey);
  return theme ? <ThemedArea theme={theme}>{children}</ThemedArea> : children;
}

/** A box filled with a gradient that runs between two points of it, whatever its shape. */
export function GradientFill({ gradient, className }: { gradient: LinearGradient; className?: string }) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = box.current!;
    const forAnyBox = cssGradientForAnyBox(gradient);
    if (forAnyBox !== null) {
      element.style.backgroundImage = forAnyBox;
      return;
    }
    const observer = new ResizeObserver(() => {
      element.style.backgroundImage = cssGradient(gradient, element.offsetWidth, element.offsetHeight);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [gradient]);
  return <div ref={box} className={className} aria-hidden="true" />;
}
