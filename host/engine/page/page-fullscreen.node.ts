import type { TabPage } from "./tab-page.node.ts";

/** Follows whether an element of the page fills the screen. */
export class PageFullscreen {
  readonly #page: TabPage;
  #isOn = false;

  constructor(page: TabPage) {
    this.#page = page;
    const { session, id } = page.target;
    page.frames.addAgent("fullscreen", watchFullscreen, (text, frame) => {
      if (frame.id === id) void this.#tell(text === "on");
    });
    // What filled the screen goes with its document, and has no time to tell.
    session.on("Page.frameNavigated", ({ frame }) => frame.id === id && void this.#tell(false));
    session.on("Inspector.targetCrashed", () => void this.#tell(false));
    session.onEnd(() => void this.#tell(false));
  }

  async #tell(isOn: boolean): Promise<void> {
    if (isOn === this.#isOn) return;
    this.#isOn = isOn;
    const tab = await this.#page.tab;
    tab.run.events.onFullscreenChanged(tab.id, isOn);
  }

  async exit(): Promise<void> {
    const top = this.#page.frames.get(this.#page.target.id);
    if (top) await this.#page.frames.ask(top, "fullscreen.exit()");
  }
}

/** Runs in the page; an element inside a frame makes the frame's own element fill the screen. */
function watchFullscreen(tell: (text: string) => void) {
  let isOn = false;
  const update = () => {
    if (isOn === (document.fullscreenElement !== null)) return;
    isOn = !isOn;
    tell(isOn ? "on" : "off");
  };
  document.addEventListener("fullscreenchange", update, true);
  // A video in a window beside the page would only be gone.
  document.addEventListener("enterpictureinpicture", () => void document.exitPictureInPicture().catch(() => {}), true);
  return { exit: () => document.exitFullscreen().catch(() => {}) };
}
