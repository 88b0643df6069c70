interface TurnableScreen {
  lock?(orientation: "landscape" | "portrait"): Promise<void>;
  unlock?(): void;
}

/** Whether full screen was asked for last: the browser takes a moment to enter it. */
let isWanted = false;

/**
 * Gives the app the whole screen, without the bars of the device around it, or gives the bars back. Devices that can
 * lock their orientation turn the screen as `orientation` says.
 */
export function setImmersive(on: boolean, orientation: "landscape" | "portrait" | null = null): void {
  isWanted = on;
  if (on) {
    // Without a recent press the browser refuses, and the app fills only the browser's window.
    const entered = document.documentElement.requestFullscreen({ navigationUI: "hide" });
    entered.then(() => (isWanted ? orientation && turnableScreen().lock?.(orientation) : leave())).catch(() => {});
  } else if (document.fullscreenElement) leave();
}

function leave(): void {
  turnableScreen().unlock?.();
  document.exitFullscreen().catch(() => {});
}

function turnableScreen(): TurnableScreen {
  return screen.orientation as TurnableScreen;
}
