import type {
  KeyInput,
  MouseInput,
  TextInput,
  TouchInput,
  WheelInput,
} from "../../../src/platform/engine/view/view-messages.ts";
import type { CdpSession } from "../cdp-connection.node.ts";
import type { PageSurface } from "./page-surface.node.ts";

/** So many movements may be on their way; a page that is slower gets the newest one next, not all of them. */
const MOVES_UNDER_WAY = 3;

interface Move {
  dispatch(): Promise<unknown>;
  /** No other one may be under way with it. */
  readonly alone: boolean;
}

/** Hands what a person does to a page, in order and as soon as the page can take it. */
export class PageInput {
  readonly #session: CdpSession;
  #moves = 0;
  #latestMove: Move | null = null;
  readonly #surface: PageSurface;

  constructor(surface: PageSurface) {
    this.#surface = surface;
    this.#session = surface.target.session;
  }

  /** What the places in the view are to be multiplied with. */
  get #scale(): number {
    return this.#surface.inputScale;
  }

  touch({ phase, points, modifiers, time }: TouchInput): void {
    const dispatch = (type: "touchStart" | "touchMove" | "touchEnd" | "touchCancel") => {
      const scale = this.#scale;
      const touchPoints = points.map((point) => ({ ...point, x: point.x * scale, y: point.y * scale }));
      return this.#session.send("Input.dispatchTouchEvent", { type, touchPoints, modifiers, timestamp: time / 1000 });
    };
    if (phase === "move" && points.length > 1) this.#move({ dispatch: () => this.#pinch(dispatch), alone: true });
    else if (phase === "move") this.#move({ dispatch: () => dispatch("touchMove"), alone: false });
    else this.#now(() => dispatch(({ start: "touchStart", end: "touchEnd", cancel: "touchCancel" } as const)[phase]));
  }

  /**
   * Two fingers may change the zoom, by which their next places are counted: a wrong one would make the next step
   * wrong too, and more so.
   */
  async #pinch(dispatch: (type: "touchMove") => Promise<unknown>): Promise<void> {
    await dispatch("touchMove");
    await this.#surface.lookAtZoom();
  }

  mouse({ phase, x, y, button, buttons, clickCount, modifiers }: MouseInput): void {
    const dispatch = () =>
      this.#session.send("Input.dispatchMouseEvent", {
        type: ({ move: "mouseMoved", down: "mousePressed", up: "mouseReleased" } as const)[phase],
        x: x * this.#scale,
        y: y * this.#scale,
        ...{ button, buttons, clickCount, modifiers },
      });
    if (phase === "move") this.#move({ dispatch, alone: false });
    else this.#now(dispatch);
  }

  wheel({ x, y, deltaX, deltaY, modifiers }: WheelInput): void {
    const place = { x: x * this.#scale, y: y * this.#scale };
    this.#now(() =>
      this.#session.send("Input.dispatchMouseEvent", { type: "mouseWheel", ...place, deltaX, deltaY, modifiers }),
    );
  }

  /** The page doesn't take the fingers on it for a tap any more. */
  cancelTouch(): void {
    this.#now(() => this.#session.send("Input.dispatchTouchEvent", { type: "touchCancel", touchPoints: [] }));
  }

  key({ phase, key, code, keyCode, location, repeat, modifiers, text }: KeyInput): void {
    this.#now(() =>
      this.#session.send("Input.dispatchKeyEvent", {
        type: phase === "up" ? "keyUp" : text ? "keyDown" : "rawKeyDown",
        ...{ key, code, location, modifiers, autoRepeat: repeat, isKeypad: location === 3 },
        ...{ windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode },
        ...(text && { text, unmodifiedText: text }),
      }),
    );
  }

  /** Runs one of Chromium's editing commands ("copy", "selectAll" …); the page hears of no key. */
  command(name: string): Promise<unknown> {
    return this.#session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [name] });
  }

  /** Closes the picker that Chromium has opened, which takes the key before the page. */
  escape(): Promise<unknown> {
    return this.#press("Escape", 27);
  }

  /** Moves a closed list to its next option. */
  stepDown(): Promise<unknown> {
    return this.#press("ArrowDown", 40);
  }

  /** The key isn't let go: the page would hear of it. */
  #press(key: string, keyCode: number): Promise<unknown> {
    const event = { type: "rawKeyDown", key, code: key, windowsVirtualKeyCode: keyCode } as const;
    return this.#session.send("Input.dispatchKeyEvent", event);
  }

  text({ text, composing }: TextInput): Promise<unknown> {
    if (composing === null) return this.#session.send("Input.insertText", { text });
    return this.#session.send("Input.imeSetComposition", { text, selectionStart: composing, selectionEnd: composing });
  }

  /** Movements before it go first: a page must not see a finger lifted where it hasn't been. */
  #now(dispatch: () => Promise<unknown>): void {
    const latest = this.#latestMove;
    this.#latestMove = null;
    if (latest && !latest.alone) latest.dispatch().catch(ignore);
    dispatch().catch(ignore);
  }

  #move(move: Move): void {
    if (this.#moves >= (move.alone ? 1 : MOVES_UNDER_WAY)) {
      this.#latestMove = move;
      return;
    }
    this.#moves++;
    move
      .dispatch()
      .catch(ignore)
      .finally(() => {
        this.#moves--;
        const latest = this.#latestMove;
        this.#latestMove = null;
        if (latest) this.#move(latest);
      });
  }
}

/** The page has gone, or is busy with a dialog: there is nobody to tell. */
function ignore(): void {}
