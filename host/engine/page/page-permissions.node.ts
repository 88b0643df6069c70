import { randomUUID } from "node:crypto";
import type { WebPermission } from "../../../src/platform/engine/engine-messages.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";
import type { PageQuestions } from "./page-questions.ts";
import { type PageLink, pageScript } from "./page-script.ts";
import type { PageTab } from "./page-tab.ts";

/** How the page's and the agents' world of a document call each other. */
const SIGNAL = `permission-${randomUUID()}`;

/** What there are words for, by the names that Chromium has for it: nothing else is asked for or given. */
const permissions: ReadonlyMap<string, WebPermission> = new Map([
  ["camera", "camera"],
  ["microphone", "microphone"],
  ["camera microphone", "cameraAndMicrophone"],
]);

/**
 * Asks the app before a page uses the camera or the microphone. Nobody can tell pages where the device is, so they are
 * refused that without a question.
 *
 * Chromium refuses at once whatever wasn't allowed before. So a page's call is held until the app has answered, and
 * then made as it was: it succeeds or fails as in any browser.
 */
export function askForPermissions(
  target: PageTarget,
  frames: PageFrames,
  questions: PageQuestions,
  tab: Promise<PageTab>,
): void {
  target.refuse("geolocation");
  target.onSession((session) => {
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: pageScript(SIGNAL, holdCalls) });
  });

  const ask = async (names: string, frame: PageFrame): Promise<void> => {
    const permission = permissions.get(names);
    if (!permission) return;
    const shownIn = await tab;
    // The page itself decides which of its frames may ask, and answers for them.
    let origin = "";
    const isGranted = await questions.ask(async () => {
      await shownIn.untilShown();
      // It may have gone meanwhile.
      if (frames.get(frame.id) !== frame) return false;
      origin = frames.top?.origin ?? frame.origin;
      return (await shownIn.engineEvents.onPermissionRequest(shownIn.id, origin, permission)) ?? false;
    });
    if (!isGranted) return;
    for (const name of names.split(" ")) {
      for (const embeddedOrigin of new Set([origin, frame.origin])) await target.allow(name, origin, embeddedOrigin);
    }
  };
  const answer = async (text: string, frame: PageFrame) => {
    const [, id, names] = /^(\d+) (.*)$/.exec(text) ?? [];
    if (!id || !names) return;
    await ask(names, frame).catch(() => {});
    await frames.ask(frame, `permissions.answer("${id}")`);
  };
  frames.addAgent("permissions", passQuestions, answer, SIGNAL);
}

/**
 * Runs in the page before its own scripts, which may look at the functions that they call: each is still the native
 * one, behind a proxy.
 */
function holdCalls(link: PageLink): void {
  type Call = (this: unknown, ...args: unknown[]) => unknown;
  const { apply } = Reflect;
  const { Promise: NativePromise } = window;
  const waiting: Record<string, () => void> = Object.create(null);
  let last = 0;

  function ask(devices: string, then: () => void): void {
    last += 1;
    waiting[last] = then;
    link.tell(`${last} ${devices}`);
  }
  link.hear((id) => {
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
    return video && audio ? "camera microphone" : video ? "camera" : audio ? "microphone" : "";
  };
  replace(window.MediaDevices?.prototype, "getUserMedia", (native, self, args) => {
    const devices = devicesOf(args[0]);
    if (devices === "") return apply(native, self, args);
    return new NativePromise((resolve) => ask(devices, () => resolve(apply(native, self, args))));
  });
  for (const name of ["getUserMedia", "webkitGetUserMedia"]) {
    replace(Navigator.prototype, name, (native, self, args) => {
      const devices = devicesOf(args[0]);
      if (devices === "" || args.length < 3) return apply(native, self, args);
      ask(devices, () => apply(native, self, args));
    });
  }
}

/** Runs beside the page: answers what is settled already, and passes on the rest. */
function passQuestions(tell: (text: string) => void, signal: string) {
  const policy = (document as { featurePolicy?: { allowsFeature(name: string): boolean } }).featurePolicy;
  const answer = (id: string) => dispatchEvent(new CustomEvent(`${signal}-back`, { detail: id }));

  async function isOpen(device: string): Promise<boolean> {
    // Where a frame may not ask at all, Chromium knows the right words.
    if (!isSecureContext || policy?.allowsFeature(device) === false) return false;
    const status = await navigator.permissions.query({ name: device as PermissionName });
    return status.state !== "granted";
  }
  addEventListener(signal, async (event) => {
    const [id = "", ...devices] = String((event as CustomEvent).detail).split(" ");
    const open = await Promise.all(devices.map(isOpen));
    const asked = devices.filter((_, index) => open[index]);
    if (asked.length === 0) answer(id);
    else tell([id, ...asked].join(" "));
  });
  return { answer };
}
