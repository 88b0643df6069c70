import {
  type KeyInput,
  type MouseInput,
  modifierKeys,
  type TextInput,
  type TouchInput,
  type WheelInput,
} from "../../../src/platform/engine/view/view-messages.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { PageDrag } from "./page-drag.node.ts";
import type { PageSurface } from "./page-surface.node.ts";

/** The codes of letters, which say what a key types, wherever it lies. */
const R = 82;
const W = 87;

/** Hands what a person does to a page, in order and at once: Chromium itself leaves out what a slow page can't follow. */
export class PageInput {
  readonly #surface: PageSurface;
  readonly #session: CdpSession;
  readonly #drag: PageDrag;
  /** While two fingers move: the step that waits for the last one, if any. */
  #isPinching = false;
  #nextPinch: TouchInput | null = null;
  /** Settles when the page has all texts that were written for it, or its document has gone. */
  written: Promise<void> = Promise.resolve();
  /** The document with the field has gone: of texts that it never got, Chromium tells nothing more. */
  endWriting: () => void = () => {};

  constructor(surface: PageSurface) {
    this.#surface = surface;
    this.#session = surface.target.session;
    this.#drag = new PageDrag(this.#session);
  }

  /** Another page takes the person's input from now on. */
  end(): void {
    this.#drag.end();
  }

  touch(input: TouchInput): void {
    this.#surface.movedAt = performance.now();
    if (input.phase === "move" && input.points.length > 1) {
      void this.#pinch(input);
      return;
    }
    this.#nextPinch = null;
    if (input.phase !== "move") this.#surface.touch();
    this.#touch(input).catch(ignore);
  }

  #touch({ phase, points, modifiers, time }: TouchInput): Promise<unknown> {
    return this.#session.send("Input.dispatchTouchEvent", {
      type: ({ start: "touchStart", move: "touchMove", end: "touchEnd", cancel: "touchCancel" } as const)[phase],
      touchPoints: points.map((point) => ({ ...point, ...this.#placeOf(point) })),
      modifiers,
      timestamp: time / 1000,
    });
  }

  /**
   * Two fingers may change the zoom, by which their next places are counted: a wrong one would make the next step
   * wrong too, and more so. So each step waits for the last one, and those that come meanwhile are left out.
   */
  async #pinch(input: TouchInput): Promise<void> {
    this.#nextPinch = input;
    if (this.#isPinching) return;
    this.#isPinching = true;
    while (this.#nextPinch) {
      const next: TouchInput = this.#nextPinch;
      this.#nextPinch = null;
      await this.#touch(next).catch(ignore);
      await this.#surface.size.lookAtZoom();
    }
    this.#isPinching = false;
  }

  #placeOf({ x, y }: { x: number; y: number }): { x: number; y: number } {
    const scale = this.#surface.size.inputScale;
    return { x: x * scale, y: y * scale };
  }

  mouse({ phase, x, y, button, buttons, clickCount, modifiers }: MouseInput): void {
    if (phase !== "move") this.#surface.touch();
    if (buttons !== 0) this.#surface.movedAt = performance.now();
    const place = this.#placeOf({ x, y });
    if (this.#drag.takes(phase, { ...place, modifiers, isHeld: buttons !== 0 })) return;
    this.#session
      .send("Input.dispatchMouseEvent", {
        type: ({ move: "mouseMoved", down: "mousePressed", up: "mouseReleased" } as const)[phase],
        ...place,
        button,
        buttons,
        clickCount,
        modifiers,
      })
      .catch(ignore);
  }

  wheel({ x, y, deltaX, deltaY, modifiers }: WheelInput): void {
    this.#surface.movedAt = performance.now();
    this.#session
      .send("Input.dispatchMouseEvent", {
        type: "mouseWheel",
        ...this.#placeOf({ x, y }),
        deltaX,
        deltaY,
        modifiers,
      })
      .catch(ignore);
  }

  /** Ends the touch, so that the page doesn't take it for a tap. */
  cancelTouch(): void {
    this.#session.send("Input.dispatchTouchEvent", { type: "touchCancel", touchPoints: [] }).catch(ignore);
  }

  key(input: KeyInput): void {
    const { phase, key, code, keyCode, location, repeat, modifiers, text } = input;
    this.#surface.movedAt = performance.now();
    // A key that leads elsewhere is let go over the next page.
    if (phase === "down") {
      this.#surface.touch();
      this.#surface.isCloseAsked = keyCode === W && modifiers === modifierKeys.control;
    }
    this.#session
      .send("Input.dispatchKeyEvent", {
        type: phase === "up" ? "keyUp" : text ? "keyDown" : "rawKeyDown",
        key,
        code,
        location,
        modifiers,
        autoRepeat: repeat,
        isKeypad: location === 3,
        windowsVirtualKeyCode: keyCode,
        ...(isForChromium(input) && { nativeVirtualKeyCode: keyCode }),
        ...(text && { text, unmodifiedText: text }),
      })
      .catch(ignore);
  }

  /** Runs one of Chromium's editing commands ("copy", "selectAll" …); the page hears of no key. */
  command(name: string): Promise<unknown> {
    // The reader of PDF documents wants their names with a capital.
    const command = name.charAt(0).toUpperCase() + name.slice(1);
    return this.#session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
  }

  /** Closes the picker that Chromium has opened, which takes the key before the page. */
  escape(): Promise<unknown> {
    return this.#press("Escape", 27);
  }

  /** Closes Chromium's own list beside a field, which nobody sees but which takes keys. The page hears nothing. */
  closeSuggestions(): Promise<unknown> {
    const code = 27;
    return this.#session.send("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      windowsVirtualKeyCode: code,
      nativeVirtualKeyCode: code,
    });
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

  text(input: TextInput): void {
    this.#surface.touch();
    const { promise, resolve } = Promise.withResolvers<void>();
    this.written = promise;
    this.endWriting = resolve;
    this.#write(input)
      .catch(ignore)
      .then(() => resolve());
  }

  #write({ before, after, text, composing }: TextInput): Promise<unknown> {
    if (before !== 0 || after !== 0) {
      const windowsVirtualKeyCode = wideningKey(before, after);
      this.#session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", windowsVirtualKeyCode }).catch(ignore);
    }
    // Chromium takes an empty text for no text at all.
    if (text === "" && composing === null) return this.command("deleteBackward");
    if (composing === null) return this.#session.send("Input.insertText", { text });
    return this.#session.send("Input.imeSetComposition", { text, selectionStart: composing, selectionEnd: composing });
  }
}

/**
 * Whether Chromium itself may act on a key that the page leaves alone: stop, reload, go back, close the tab. With its
 * other keys it would open pages of its own or close all tabs, since it takes its hidden window for the browser.
 */
function isForChromium({ code, keyCode, modifiers }: KeyInput): boolean {
  const { alt, control, shift } = modifierKeys;
  if (modifiers === 0 && /^(Escape|Browser(Back|Forward|Refresh))$/.test(code)) return true;
  if (modifiers === alt) return code === "ArrowLeft" || code === "ArrowRight";
  const held = modifiers & ~shift;
  if (code === "F5") return held === 0 || held === control;
  return held === control && (keyCode === R || (keyCode === W && held === modifiers));
}

/**
 * The code of a nameless key that widens the selection in the focused field: what is typed next takes its place. A key
 * comes in its turn among all that the person types, however busy the page is, and to the field in which they are then.
 */
function wideningKey(before: number, after: number): number {
  return ((before + 0x4000) << 15) | (after + 0x4000);
}

/** The page has gone, or is busy with a dialog: there is nobody to tell. */
function ignore(): void {}
