import type { TabPage } from "./tab-page.node.ts";

/** Follows whether an element of the page fills the screen. */
export class PageFullscreen {
  readonly #page: TabPage;

  constructor(page: TabPage) {
    this.#page = page;
    page.frames.addAgent("fullscreen", watchFullscreen, async (text, frame) => {
      if (frame.parentId !== null) return;
      const tab = await page.tab;
      tab.run.events.onFullscreenChanged(tab.id, text === "on");
    });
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
  // The page cache keeps the document, but not its place on the screen.
  addEventListener("pageshow", update);
  return { exit: () => document.exitFullscreen().catch(() => {}) };
}
