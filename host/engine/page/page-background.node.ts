import type { PageTarget } from "../chromium/page-target.node.ts";

/** Gives a new page the app's colour instead of a white flash, until its first document has come. */
export function coverUntilLoaded(target: PageTarget, argb: number): void {
  const color = channelsOf(argb);
  target.session.post("Emulation.setDefaultBackgroundColorOverride", { color });
  const stop = target.session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== target.id) return;
    stop();
    target.session.post("Emulation.setDefaultBackgroundColorOverride", {});
  });
}

export function isDark(argb: number): boolean {
  const { r, g, b } = channelsOf(argb);
  return 0.299 * r + 0.587 * g + 0.114 * b < 128;
}

function channelsOf(argb: number) {
  const channel = (shift: number) => (argb >>> shift) & 0xff;
  return { r: channel(16), g: channel(8), b: channel(0), a: channel(24) / 255 };
}
