import { randomUUID } from "node:crypto";
import type { WebPermission } from "../../../src/platform/engine/engine-messages.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";
import type { PageTab } from "./page-tab.ts";

type Device = "geolocation" | "camera" | "microphone";

/** How the page's and the agents' world of a document call each other: who doesn't know the name hears nothing. */
const SIGNAL = `permission-${randomUUID()}`;

/**
 * Asks the app before a page learns the location or uses the camera or the microphone.
 *
 * Chromium refuses at once whatever wasn't allowed before. So a page's call is held until the app has answered, and
 * then made as it was: it succeeds or fails as in any browser.
 */
export function askForPermissions(target: PageTarget, frames: PageFrames, tab: Promise<PageTab>): void {
  // Chromium would ask a service that answers only its maker's own browser, and pages would wait for ever. Without a
  // place they hear at once that there is none.
  target.session.post("Emulation.setGeolocationOverride", {});
  target.onSession((session) => {
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: `(${holdCalls})("${SIGNAL}")` });
  });
  const answer = async (text: string, frame: PageFrame) => {
    const { id, devices } = JSON.parse(text) as { id: number; devices: Device[] };
    const isGranted = await ask(devices, frame).catch(() => false);
    await frames.ask(frame, `permissions.answer(${id}, ${isGranted})`);
  };
  const ask = async (devices: readonly Device[], frame: PageFrame): Promise<boolean> => {
    // The page itself decides which of its frames may ask, and answers for them.
    const origin = frames.top?.origin ?? frame.origin;
    const permission: WebPermission = devices.length === 2 ? "cameraAndMicrophone" : devices[0]!;
    const { id, engineEvents } = await tab;
    if (!(await engineEvents.onPermissionRequest(id, origin, permission))) return false;
    for (const name of devices) {
      for (const embeddedOrigin of new Set([origin, frame.origin])) await target.allow(name, origin, embeddedOrigin);
    }
    return true;
  };
  frames.addAgent("permissions", passQuestions, answer, SIGNAL);
}

/**
 * Runs in the page before its own scripts, which may look at the functions that they call: each is still the native
 * one, behind a proxy.
 */
function holdCalls(signal: string): void {
  type Call = (this: unknown, ...args: unknown[]) => unknown;
  const { apply } = Reflect;
  const { dispatchEvent, CustomEvent, Promise: NativePromise } = window;
  const waiting: Record<number, () => void> = Object.create(null);
  let last = 0;

  function ask(devices: string[], then: () => void): void {
    last += 1;
    waiting[last] = then;
    apply(dispatchEvent, window, [new CustomEvent(signal, { detail: JSON.stringify({ id: last, devices }) })]);
  }
  addEventListener(`${signal}-answer`, (event) => {
    const id = Number((event as CustomEvent).detail);
    const then = waiting[id];
    delete waiting[id];
    then?.();
  });

  function replace(
    owner: object | undefined,
    name: string,
    call: (native: Call, self: unknown, args: unknown[]) => unknown,
  ) {
    const methods = owner as Record<string, Call> | undefined;
    const native = methods?.[name];
    if (native) methods[name] = new Proxy(native, { apply: (_, self, args) => call(native, self, args) });
  }

  const devicesOf = (constraints: unknown) => {
    const { video, audio } = (constraints ?? {}) as MediaStreamConstraints;
    return [...(video ? ["camera"] : []), ...(audio ? ["microphone"] : [])];
  };
  replace(window.MediaDevices?.prototype, "getUserMedia", (native, self, args) => {
    const devices = devicesOf(args[0]);
    if (devices.length === 0) return apply(native, self, args);
    return new NativePromise((resolve) => ask(devices, () => resolve(apply(native, self, args))));
  });
  for (const name of ["getUserMedia", "webkitGetUserMedia"]) {
    replace(Navigator.prototype, name, (native, self, args) => {
      const devices = devicesOf(args[0]);
      if (devices.length === 0 || args.length < 3) return apply(native, self, args);
      ask(devices, () => apply(native, self, args));
    });
  }

  const geolocation = window.Geolocation?.prototype;
  replace(geolocation, "getCurrentPosition", (native, self, args) => {
    if (typeof args[0] !== "function") return apply(native, self, args);
    ask(["geolocation"], () => apply(native, self, args));
  });
  // A page gets the number of its watch before the watch begins.
  const watches: Record<number, number | null> = Object.create(null);
  let lastWatch = 0;
  replace(geolocation, "watchPosition", (native, self, args) => {
    if (typeof args[0] !== "function") return apply(native, self, args);
    lastWatch += 1;
    const id = lastWatch;
    watches[id] = null;
    ask(["geolocation"], () => {
      if (id in watches) watches[id] = apply(native, self, args) as number;
    });
    return id;
  });
  replace(geolocation, "clearWatch", (native, self, args) => {
    const id = Number(args[0]);
    const watch = watches[id];
    delete watches[id];
    return apply(native, self, [watch ?? 0]);
  });
}

/** Runs beside the page: answers what is settled already, and passes on the rest. */
function passQuestions(tell: (text: string) => void, signal: string) {
  const refused = new Set<string>();
  const asked = new Map<number, string[]>();
  const policy = (document as { featurePolicy?: { allowsFeature(name: string): boolean } }).featurePolicy;
  const answer = (id: number) => dispatchEvent(new CustomEvent(`${signal}-answer`, { detail: String(id) }));

  async function isSettled(device: string): Promise<boolean> {
    // Where a frame may not ask at all, Chromium knows the right words.
    if (!isSecureContext || policy?.allowsFeature(device) === false) return true;
    // After a refusal a page may ask again when the person touches it, but not by itself.
    if (refused.has(device) && !navigator.userActivation.isActive) return true;
    const status = await navigator.permissions.query({ name: device as PermissionName });
    return status.state === "granted";
  }
  addEventListener(signal, async (event) => {
    const { id, devices } = JSON.parse((event as CustomEvent).detail) as { id: number; devices: string[] };
    const settled = await Promise.all(devices.map(isSettled));
    const open = devices.filter((_, index) => !settled[index]);
    if (open.length === 0) return answer(id);
    asked.set(id, open);
    tell(JSON.stringify({ id, devices: open }));
  });
  return {
    answer(id: number, isGranted: boolean) {
      for (const device of asked.get(id) ?? []) {
        if (isGranted) refused.delete(device);
        else refused.add(device);
      }
      asked.delete(id);
      answer(id);
    },
  };
}
