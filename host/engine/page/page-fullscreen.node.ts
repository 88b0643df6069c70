import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrames } from "./page-frames.node.ts";
import type { PageTab } from "./page-tab.ts";
import { watchFullscreen } from "./watch-fullscreen.injected.ts";

/** Follows whether an element of the page fills the screen. */
export class PageFullscreen {
  readonly #frames: PageFrames;
  readonly #tab: Promise<PageTab>;
  #isOn = false;

  constructor({ session, id }: PageTarget, frames: PageFrames, tab: Promise<PageTab>) {
    this.#frames = frames;
    this.#tab = tab;
    frames.addAgent("fullscreen", watchFullscreen, (text, frame) => {
      if (frame.id === id) void this.#tell(text === "on");
    });
    // An element that filled the screen goes with its document, which can't tell of it any more.
    session.on("Page.frameNavigated", ({ frame }) => frame.id === id && void this.#tell(false));
    session.on("Inspector.targetCrashed", () => void this.#tell(false));
    session.onEnd(() => void this.#tell(false));
  }

  async #tell(isOn: boolean): Promise<void> {
    if (isOn === this.#isOn) return;
    this.#isOn = isOn;
    const tab = await this.#tab;
    tab.engineEvents.onFullscreenChanged(tab.id, isOn);
  }

  /** Doesn't wait for the page: one that hangs never answers, and must not keep the person from leaving it. */
  exit(): void {
    const { top } = this.#frames;
    if (top) void this.#frames.ask(top, "fullscreen.exit()");
  }
}
