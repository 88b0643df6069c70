interface TurnableScreen {
  lock?(orientation: "landscape" | "portrait"): Promise<void>;
  unlock?(): void;
}

/**
 * Gives the app the whole screen, without the bars of the device around it, or gives them back. Where a device can be
 * told, it turns its screen as `orientation` says.
 */
export function setImmersive(on: boolean, orientation: "landscape" | "portrait" | null = null): void {
  const screenOrientation = screen.orientation as TurnableScreen;
  if (on) {
    // Without a press not long ago the browser keeps its window as it is, and the app fills that.
    const entered = document.documentElement.requestFullscreen({ navigationUI: "hide" });
    entered.then(() => orientation && screenOrientation.lock?.(orientation)).catch(() => {});
  } else if (document.fullscreenElement) {
    screenOrientation.unlock?.();
    document.exitFullscreen().catch(() => {});
  }
}
