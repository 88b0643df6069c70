import type { MouseInput } from "../../../src/platform/engine/view/view-messages.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";

/** Where the mouse is on the page, and whether it still holds what it drags. */
export interface DragPlace {
  readonly x: number;
  readonly y: number;
  readonly modifiers: number;
  readonly isHeld: boolean;
}

/**
 * What the mouse drags within a page. Chromium would hand it to a desktop, which isn't there, so the page hears of it
 * from here: until the button is let go, its movements are steps of the dragging.
 */
export class PageDrag {
  readonly #session: CdpSession;
  readonly #endListening: () => void;
  #place: DragPlace = { x: 0, y: 0, modifiers: 0, isHeld: false };
  #data: CdpEvent<"Input.dragIntercepted">["data"] | null = null;

  constructor(session: CdpSession) {
    this.#session = session;
    session.post("Input.setInterceptDrags", { enabled: true });
    this.#endListening = session.on("Input.dragIntercepted", ({ data }) => {
      this.#data = data;
      this.#tell("dragEnter");
      this.#tell("dragOver");
      // The button may have been let go before the page had an answer.
      if (!this.#place.isHeld) this.#drop();
    });
  }

  /** Whether this step of the mouse belongs to the dragging: the page takes it for nothing else then. */
  takes(phase: MouseInput["phase"], place: DragPlace): boolean {
    this.#place = place;
    if (!this.#data) return false;
    if (phase === "move" && place.isHeld) this.#tell("dragOver");
    else this.#drop();
    return true;
  }

  end(): void {
    this.#endListening();
    if (this.#data) this.#tell("dragCancel");
    this.#data = null;
  }

  #drop(): void {
    this.#tell("drop");
    this.#data = null;
  }

  #tell(type: "dragEnter" | "dragOver" | "drop" | "dragCancel"): void {
    const { x, y, modifiers } = this.#place;
    // The page may have gone meanwhile.
    this.#session.send("Input.dispatchDragEvent", { type, x, y, modifiers, data: this.#data! }).catch(() => {});
  }
}
