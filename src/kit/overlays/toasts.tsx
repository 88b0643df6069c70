import { type ReactNode, useEffect, useState } from "react";
import { ThemeOfPlace } from "../../theme/theme-provider.tsx";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock, type Timer } from "../../toolkit/clock.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { onNextFrame } from "../../toolkit/frame-ticker.ts";
import { CLOSED_MS } from "../../toolkit/second-taps.tsx";
import type { OverlayHost, Route, UiContext } from "../../toolkit/ui-context.ts";
import { useValue } from "../../toolkit/use-value.ts";
import type { NMascotMood } from "../art/mascot-animation-state.ts";
import { NMascotImage } from "../art/mascot-image.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { type Glyph, glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import type { PressAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import { highestBottomBar } from "./bottom-bar.tsx";
import styles from "./toasts.module.css";

export type NToastTone = "normal" | "success" | "warning" | "error";

export interface NToastAction {
  readonly label: string;
  readonly onPressed: PressAction;
  /** Called when the action can't be pressed any more. */
  readonly onGone?: () => void;
}

interface ToastOptions {
  readonly action?: NToastAction | null | undefined;
  readonly tone?: NToastTone | undefined;
}

const STAY_MS = 4000;
const STAY_WITH_ACTION_MS = 8000;
const EXIT_MS = 200;

/**
 * Says something in a few words, low on the screen, for a few seconds.
 *
 * A new toast replaces the one on screen. The page may close during an `await`: to show a toast afterwards, get a
 * presenter with `toastPresenterOf` before it.
 */
export function showToast(context: UiContext, message: string, options: ToastOptions = {}): void {
  toastPresenterOf(context).show(message, options);
}

/** Like `showToast`, for messages that belong to no page: the toast stands clear of the bars of the page in front. */
export function showToastInFront(context: UiContext, message: string, options: ToastOptions = {}): void {
  toastPresenterOf(context).show(message, { ...options, route: context.rootNavigator.routes.at(-1) });
}

/** Shows toasts for this place in the app, even after the component of `context` has gone. */
export function toastPresenterOf(context: UiContext): NToastPresenter {
  return new NToastPresenter(context);
}

export class NToastPresenter {
  readonly #context: UiContext;
  readonly #overlays: OverlayHost;

  constructor(context: UiContext) {
    this.#context = context;
    this.#overlays = context.overlays;
  }

  /** Shows a toast; the returned function removes it before its time. */
  show(
    message: string,
    options: ToastOptions & { mood?: NMascotMood; durationMs?: number; route?: Route<unknown> | undefined } = {},
  ): () => void {
    const { action, tone = "normal", mood, route = this.#context.route } = options;
    const inset = toastBottomInset(route);
    shown.get(this.#overlays)?.remove();
    const toast = new ShownToast(this.#overlays, action, (leaving) => (
      <ToastPlace context={this.#context} inset={inset} leaving={leaving}>
        <NToastView
          message={message}
          tone={tone}
          mood={mood}
          action={action && { label: action.label, onPressed: () => toast.press() }}
        />
      </ToastPlace>
    ));
    shown.set(this.#overlays, toast);
    toast.hideAfter(options.durationMs ?? (action ? STAY_WITH_ACTION_MS : STAY_MS));
    return () => toast.hide();
  }
}

/**
 * Removes the toast when something opens in its place: the person goes on, so they have read it. A toast with an action
 * is only hidden until the returned function is called.
 */
export function clearToast(context: UiContext): () => void {
  const toast = shown.get(context.overlays);
  if (toast?.hasAction) return toast.stepAside();
  toast?.hide();
  return () => {};
}

/** Removes the toast for good, with its action. */
export function endToast(context: UiContext): void {
  shown.get(context.overlays)?.hide();
}

/** How far toasts must rise to stay clear of the bars of this route. */
export function toastBottomInset(route: Route<unknown> | null): number {
  const { height, safeArea } = deviceFacts.value;
  return Math.max(height - Math.min(highestBottomBar(route), height) - safeArea.bottom, 0);
}

/** The toast on screen, for each place where toasts appear. */
const shown = new WeakMap<OverlayHost, ShownToast>();

/** How a toast goes: once its action was "pressed" it goes on taking taps for a moment, or else nobody can reach it. */
type Leaving = "pressed" | "unreachable" | null;

class ShownToast {
  readonly #action: NToastAction | null | undefined;
  readonly #leaving = new ValueNotifier<Leaving>(null);
  readonly #takeAway: () => void;
  #timer: Timer | null = null;
  #stayMs = 0;
  #isGone = false;

  constructor(
    overlays: OverlayHost,
    action: NToastAction | null | undefined,
    build: (leaving: ValueNotifier<Leaving>) => ReactNode,
  ) {
    this.#action = action;
    this.#takeAway = overlays.insert(() => build(this.#leaving));
  }

  get hasAction(): boolean {
    return Boolean(this.#action);
  }

  hideAfter(ms: number): void {
    this.#stayMs = ms;
    this.#timer?.cancel();
    this.#timer = systemClock.after(ms, () => this.hide());
  }

  hide(): void {
    this.#leave("unreachable", EXIT_MS);
  }

  /** The second of two quick taps must not reach what lies beneath. */
  press(): unknown {
    if (this.#leaving.value) return;
    this.#leave("pressed", CLOSED_MS);
    return this.#action!.onPressed();
  }

  #leave(how: Leaving, ms: number): void {
    this.#leaving.value = how;
    this.#timer?.cancel();
    this.#timer = systemClock.after(ms, () => this.remove());
  }

  stepAside(): () => void {
    if (this.#leaving.value) return () => {};
    this.#timer?.cancel();
    this.#leaving.value = "unreachable";
    return () => {
      // Another toast may have taken its place.
      if (this.#isGone) return;
      this.#leaving.value = null;
      this.hideAfter(this.#stayMs);
    };
  }

  remove(): void {
    if (this.#isGone) return;
    this.#isGone = true;
    this.#timer?.cancel();
    this.#takeAway();
    this.#action?.onGone?.();
  }
}

function ToastPlace(props: {
  context: UiContext;
  inset: number;
  leaving: ValueNotifier<Leaving>;
  children: ReactNode;
}) {
  const { context } = props;
  const leaving = useValue(props.leaving);
  const { safeArea } = useValue(deviceFacts);
  const [inset, setInset] = useState(props.inset);
  // The page of the toast may close: then the toast must stay clear of the bars of the page below.
  useEffect(() => {
    const { rootNavigator } = context;
    const rise = () => setInset((now) => Math.max(now, toastBottomInset(rootNavigator.routes.at(-1)!)));
    let stop = onNextFrame(rise);
    const unsubscribe = rootNavigator.subscribe(() => {
      stop();
      stop = onNextFrame(rise);
    });
    return () => {
      unsubscribe();
      stop();
    };
  }, [context]);
  return (
    <div
      className={`${styles.place} ${leaving ? styles.leaving : ""}`}
      style={{ paddingBlockEnd: inset + safeArea.bottom }}
      inert={leaving === "unreachable"}
    >
      <ThemeOfPlace context={context}>{props.children}</ThemeOfPlace>
    </div>
  );
}

const icons: Readonly<Record<NToastTone, Glyph>> = {
  normal: glyphs.info,
  success: glyphs.circleCheck,
  warning: glyphs.alertTriangle,
  error: glyphs.alertCircle,
};

export function NToastView(props: {
  message: string;
  tone: NToastTone;
  action?: NToastAction | null | undefined;
  mood?: NMascotMood | undefined;
}) {
  const { message, tone, action, mood } = props;
  const { tokens } = useTheme();
  return (
    <div className={`${styles.toast} ${styles[tone] ?? ""}`} role={tone === "error" ? "alert" : undefined}>
      {mood && tokens.showMascot ? (
        <NMascotImage mood={mood} size={30} animate={false} />
      ) : (
        <NIcon glyph={icons[tone]} size={22} className={styles.icon} />
      )}
      <span className={styles.message}>{message}</span>
      {action && <NActionButton label={action.label} onPressed={action.onPressed} size="compact" />}
    </div>
  );
}
