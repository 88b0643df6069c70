import type { Clock } from "../toolkit/clock.ts";

/** What a press of the system's back button does on the browser page, in the order in which it is considered. */
export type BackAction =
  | "exitFullscreen"
  | "endEditing"
  | "closeSwitcher"
  | "closeFind"
  | "goBack"
  | "closeToOpener"
  | "goHome"
  | "hintExit"
  | "exit";

export interface TabSituation {
  readonly hasTab: boolean;
  readonly canGoBack: boolean;
  readonly hasOpener: boolean;
  readonly showsNewTabPage: boolean;
}

export interface BackSituation extends TabSituation {
  readonly fullscreen: boolean;
  readonly editing: boolean;
  readonly switcherOpen: boolean;
  readonly findOpen: boolean;
}

const EXIT_WINDOW_MS = 4_000;

/** Decides what goes back. Only two presses that follow each other within 4 s leave the app. */
export class BackPressController {
  readonly #clock: Clock;
  #hintedAt: number | null = null;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  decide(situation: BackSituation): BackAction {
    const hintedAt = this.#hintedAt;
    this.#hintedAt = null;
    const step = stepBack(situation);
    if (step !== null) return step;
    const now = this.#clock.elapsed();
    if (hintedAt !== null && now - hintedAt <= EXIT_WINDOW_MS) return "exit";
    this.#hintedAt = now;
    return "hintExit";
  }
}

function stepBack(situation: BackSituation): BackAction | null {
  if (situation.fullscreen) return "exitFullscreen";
  if (situation.editing) return "endEditing";
  if (situation.switcherOpen) return "closeSwitcher";
  if (situation.findOpen) return "closeFind";
  return wayBack(situation);
}

/** Where "back" leads from a tab; null when there is no way back inside the browser. */
export function wayBack({ hasTab, canGoBack, hasOpener, showsNewTabPage }: TabSituation): BackAction | null {
  if (!hasTab) return null;
  if (canGoBack) return "goBack";
  if (hasOpener) return "closeToOpener";
  return showsNewTabPage ? null : "goHome";
}
