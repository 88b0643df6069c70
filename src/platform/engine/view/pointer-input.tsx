import type { MouseInput, TouchInput, TouchPoint, ViewRequest } from "./view-messages.ts";
import { modifierKeys } from "./view-messages.ts";

/** How long a finger rests until it asks for a menu, and how far it may stray meanwhile. */
const HOLD_MS = 500;
const HOLD_SLOP = 10;
/** Clicks that follow each other within this time and distance count together. */
const CLICKS_MS = 500;
const CLICKS_SLOP = 5;

const buttons = ["left", "middle", "right", "back", "forward"] as const;
/** The same, in the order in which the DOM counts those that are held. */
const heldButtons = ["left", "right", "middle", "back", "forward"] as const;

/** Sends every touch and every movement of the mouse on `surface`; nothing of it stays for the app's own page. */
export function followPointers(surface: HTMLElement, send: (request: ViewRequest) => void): () => void {
  const end = new AbortController();
  const options = { signal: end.signal, passive: false };
  const fingers = new Map<number, TouchPoint>();
  let hold: { x: number; y: number; timer: ReturnType<typeof setTimeout> } | null = null;
  let lastClick = { time: 0, x: 0, y: 0, button: 0, count: 0 };

  function placeOf(event: MouseEvent): { x: number; y: number } {
    const box = surface.getBoundingClientRect();
    return { x: event.clientX - box.left, y: event.clientY - box.top };
  }

  function endHold(): void {
    if (hold) clearTimeout(hold.timer);
    hold = null;
  }

  function sendTouch(phase: TouchInput["phase"], points: TouchPoint[], event: PointerEvent): void {
    const time = performance.timeOrigin + event.timeStamp;
    send({ type: "touch", phase, points, modifiers: modifiersOf(event), time });
  }

  function fingerOf(event: PointerEvent): TouchPoint {
    const { width, height, pressure } = event;
    return { id: event.pointerId, ...placeOf(event), radiusX: width / 2, radiusY: height / 2, force: pressure };
  }

  function sendMouse(phase: MouseInput["phase"], event: PointerEvent, clickCount: number): void {
    // Without the button that is held, Chromium takes a movement for one that selects and drags nothing.
    const held = heldButtons.find((_, index) => event.buttons & (1 << index));
    const button = (phase === "move" ? held : buttons[event.button]) ?? "none";
    const { x, y } = placeOf(event);
    send({ type: "mouse", phase, x, y, button, buttons: event.buttons, clickCount, modifiers: modifiersOf(event) });
  }

  function countClick(event: PointerEvent): number {
    const { clientX: x, clientY: y, button, timeStamp: time } = event;
    const follows =
      button === lastClick.button &&
      time - lastClick.time < CLICKS_MS &&
      Math.hypot(x - lastClick.x, y - lastClick.y) < CLICKS_SLOP;
    lastClick = { time, x, y, button, count: follows ? lastClick.count + 1 : 1 };
    return lastClick.count;
  }

  function down(event: PointerEvent): void {
    // Without this the same finger would come again as a mouse.
    event.preventDefault();
    surface.setPointerCapture(event.pointerId);
    if (event.pointerType === "mouse") {
      sendMouse("down", event, countClick(event));
      return;
    }
    const finger = fingerOf(event);
    fingers.set(event.pointerId, finger);
    sendTouch("start", [...fingers.values()], event);
    endHold();
    if (fingers.size > 1) return;
    const timer = setTimeout(() => {
      hold = null;
      send({ type: "hold", x: finger.x, y: finger.y });
    }, HOLD_MS);
    hold = { x: finger.x, y: finger.y, timer };
  }

  function move(event: PointerEvent): void {
    if (event.pointerType === "mouse") {
      sendMouse("move", event, 0);
      return;
    }
    if (!fingers.has(event.pointerId)) return;
    const finger = fingerOf(event);
    fingers.set(event.pointerId, finger);
    if (hold && Math.hypot(finger.x - hold.x, finger.y - hold.y) > HOLD_SLOP) endHold();
    sendTouch("move", [...fingers.values()], event);
  }

  function up(event: PointerEvent): void {
    if (event.pointerType === "mouse") {
      // With its buttons for back and forward the page moves by itself, and the app would go as far again.
      event.preventDefault();
      sendMouse("up", event, lastClick.count);
      return;
    }
    if (!fingers.delete(event.pointerId)) return;
    endHold();
    sendTouch("end", [fingerOf(event)], event);
  }

  function cancel(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return;
    fingers.clear();
    endHold();
    sendTouch("cancel", [], event);
  }

  function wheel(event: WheelEvent): void {
    event.preventDefault();
    const unit = [1, 16, surface.clientHeight][event.deltaMode] ?? 1;
    const delta = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit };
    send({ type: "wheel", ...placeOf(event), ...delta, modifiers: modifiersOf(event) });
  }

  surface.addEventListener("pointerdown", down, options);
  // Ordinary movements wait for the next picture of the app's page; the raw ones come at once.
  const movement = "onpointerrawupdate" in surface ? "pointerrawupdate" : "pointermove";
  surface.addEventListener(movement, (event) => move(event as PointerEvent), options);
  surface.addEventListener("pointerup", up, options);
  surface.addEventListener("pointercancel", cancel, options);
  surface.addEventListener("wheel", wheel, options);
  // The browser would make clicks and menus of touches, and those could hit what has opened over the page meanwhile.
  surface.addEventListener("touchstart", (event) => event.preventDefault(), options);
  surface.addEventListener("contextmenu", (event) => event.preventDefault(), options);
  return () => {
    endHold();
    end.abort();
  };
}

export function modifiersOf(event: MouseEvent | KeyboardEvent): number {
  return (
    (event.altKey ? modifierKeys.alt : 0) |
    (event.ctrlKey ? modifierKeys.control : 0) |
    (event.metaKey ? modifierKeys.meta : 0) |
    (event.shiftKey ? modifierKeys.shift : 0)
  );
}
