interface TurnableScreen {
  lock?(orientation: "landscape" | "portrait"): Promise<void>;
  unlock?(): void;
}

/**
 * Gives the app the whole screen, without the bars of the device around it, or gives the bars back. Devices that can
 * lock their orientation turn the screen as `orientation` says.
 */
export function setImmersive(on: boolean, orientation: "landscape" | "portrait" | null = null): void {
  const screenOrientation = screen.orientation as TurnableScreen;
  if (on) {
    // Without a recent press the browser refuses, and the app fills only the browser's window.
    const entered = document.documentElement.requestFullscreen({ navigationUI: "hide" });
    entered.then(() => orientation && screenOrientation.lock?.(orientation)).catch(() => {});
  } else if (document.fullscreenElement) {
    screenOrientation.unlock?.();
    document.exitFullscreen().catch(() => {});
  }
}
