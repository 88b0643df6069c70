import { appLifecycle } from "./app-lifecycle.ts";
import { type EdgeInsets, updateDeviceFacts } from "./device-facts.ts";
import { reportError } from "./error-reporter.ts";
import { installFrameSource } from "./frame-ticker.ts";
import { installPageTimers } from "./page-timers.tsx";

const FIELDS = "input, textarea, [contenteditable]";

/** Makes the browser page this app's device: its timers, frames, errors, lifecycle and facts. Called once, first. */
export function installPageDevice(): void {
  installPageTimers();
  installFrameSource((callback) => {
    const id = requestAnimationFrame(callback);
    return () => cancelAnimationFrame(id);
  });
  followErrors();
  followLifecycle();
  followFacts();
  refuseDrops();
  refuseBrowserKeys();
  refuseBrowserMenu();
}

/** The browser would go to a file or a link that is dropped on the app, and the app would end. */
function refuseDrops(): void {
  for (const type of ["dragover", "drop"] as const) {
    addEventListener(type, (event) => {
      const isText = event.dataTransfer?.types.includes("Files") === false;
      // Text may be dropped into fields.
      if (event.defaultPrevented || (isText && isField(event.target))) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    });
  }
}

/** These change a text or the size of everything, and the last one loads the app anew for those who work on it. */
const OWN_COMMANDS = /^Ctrl\+([ACVXYZ0]|Shift\+[VZR])$/;
const FOREIGN_KEYS = /F\d+$|Alt\+Home$|Ctrl\+Shift\+Delete$|Browser(Home|Search|Favorites|Refresh)$|Launch/;

/** With most keys the browser around the app would open windows and bars of its own, close the app or start it anew. */
function refuseBrowserKeys(): void {
  addEventListener("keydown", (event) => {
    if (event.getModifierState("AltGraph")) return;
    const held = [(event.ctrlKey || event.metaKey) && "Ctrl", event.altKey && "Alt", event.shiftKey && "Shift"];
    // The browser goes by this code, too: it names the letter wherever a keyboard has it, and a Latin one on all.
    const letter = /[A-Z0-9]/.exec(String.fromCharCode(event.keyCode))?.[0];
    const name = [...held.filter(Boolean), letter ?? event.key].join("+");
    if (letter ? /^(Ctrl|Alt)/.test(name) && !OWN_COMMANDS.test(name) : FOREIGN_KEYS.test(name)) event.preventDefault();
  });
}

/** The browser's own menu saves and searches what the app shows. Text fields need it to paste. */
function refuseBrowserMenu(): void {
  addEventListener("contextmenu", (event) => {
    if (!isField(event.target)) event.preventDefault();
  });
}

function isField(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(FIELDS) !== null;
}

function followErrors(): void {
  addEventListener("error", (event) => {
    event.preventDefault();
    // Not an error: the browser goes on with the remaining sizes in the next frame.
    if (event.message.startsWith("ResizeObserver loop")) return;
    reportError(event.error ?? event.message, "uncaught error");
  });
  addEventListener("unhandledrejection", (event) => {
    event.preventDefault();
    reportError(event.reason, "promise that nobody awaited");
  });
}

function followLifecycle(): void {
  // A window without the focus is still in sight, so its animations go on. A hidden page may be ended without warning.
  const update = () => void (document.hidden ? appLifecycle.pause() : appLifecycle.resume());
  document.addEventListener("visibilitychange", update);
  addEventListener("pagehide", () => void appLifecycle.detach());
  // An ended app doesn't come back to life when the browser has kept its page: it starts anew.
  addEventListener("pageshow", (event) => event.persisted && location.reload());
  // The lifecycle starts as "resumed", but a page may open hidden, such as behind another window.
  if (document.hidden) update();
}

function followFacts(): void {
  const probe = document.createElement("div");
  probe.ariaHidden = "true";
  const sides = ["top", "right", "bottom", "left"] as const;
  probe.style.cssText =
    "position: fixed; visibility: hidden; pointer-events: none; width: 0; height: 0; font-size: medium;" +
    sides.map((side) => `padding-${side}: env(safe-area-inset-${side}, 0px);`).join("");
  document.body.append(probe);

  const dark = matchMedia("(prefers-color-scheme: dark)");
  const reduced = matchMedia("(prefers-reduced-motion: reduce)");
  const mouse = matchMedia("(any-hover: hover) and (any-pointer: fine)");
  const update = () => {
    const style = getComputedStyle(probe);
    const insets = Object.fromEntries(
      sides.map((side) => [side, parseFloat(style.getPropertyValue(`padding-${side}`))]),
    );
    updateDeviceFacts({
      locales: navigator.languages.length > 0 ? [...navigator.languages] : ["en"],
      brightness: dark.matches ? "dark" : "light",
      width: innerWidth,
      height: innerHeight,
      pixelRatio: devicePixelRatio,
      textScale: parseFloat(style.fontSize) / 16,
      safeArea: insets as unknown as EdgeInsets,
      keyboardHeight: keyboardHeight(),
      reducedMotion: reduced.matches,
      hasMouse: mouse.matches,
    });
  };
  for (const query of [dark, reduced, mouse]) query.addEventListener("change", update);
  addEventListener("resize", update);
  addEventListener("languagechange", update);
  visualViewport?.addEventListener("resize", update);
  followPixelRatio(update);
  update();
}

/** The keyboard makes only the visual viewport smaller. So does zooming with two fingers, which must not count. */
function keyboardHeight(): number {
  if (visualViewport?.scale !== 1) return 0;
  return Math.max(Math.round(innerHeight - visualViewport.height), 0);
}

/** Another screen may have another pixel ratio without a resize. A query hears only when its own ratio ends. */
function followPixelRatio(update: () => void): void {
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener(
    "change",
    () => {
      update();
      followPixelRatio(update);
    },
    { once: true },
  );
}
