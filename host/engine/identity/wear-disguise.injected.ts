import type { toldScreen } from "../../../src/platform/engine/told-screen.injected.ts";
import type { PageLink } from "../page/open-link.injected.ts";
import type { disguiseScreen } from "./disguise-screen.injected.ts";
import type { disguiseSound } from "./disguise-sound.injected.ts";
import type { disguiseText } from "./disguise-text.injected.ts";
import type { Disguise } from "./identity-document.ts";
import type { siteOf } from "./site-of.injected.ts";
import type { openStandIns } from "./stand-ins.injected.ts";

export interface DisguiseSettings {
  readonly disguise: Disguise;
  /** The sites that see the real device instead. */
  readonly allowed: readonly string[];
  /** Whether the page's reads are to be reported. */
  readonly watched: boolean;
}

/** A number from 0 to 2^32 that follows from the seed and a place. */
export type Noise = (seed: number, place: number) => number;

/** What a worker can't find out by itself, or would learn of the real device. */
export interface WorkerFacts {
  /** The origin that the worker's tab shows. */
  readonly origin: string;
  readonly platform: string;
  /** The global function that reports reads. */
  readonly report: string;
}

/** The functions of which the script is made. */
export interface DisguiseParts {
  readonly siteOf: typeof siteOf;
  readonly openStandIns: typeof openStandIns;
  readonly toldScreen: typeof toldScreen;
  readonly disguiseText: typeof disguiseText;
  readonly disguiseSound: typeof disguiseSound;
  readonly disguiseScreen: typeof disguiseScreen;
}

/**
 * Shows a page or worker the disguise of the identity, and reports what it reads. With nothing to hide, all values are
 * the real ones.
 *
 * Runs in pages and workers before their own scripts; see `pageScript`. Answers what changes the settings later. For
 * `share` see `openStandIns`.
 */
export function wearDisguise(
  link: PageLink,
  settings: DisguiseSettings,
  worker: WorkerFacts | null,
  share: string | null,
  parts: DisguiseParts,
): (news: string) => void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply } = Reflect;
  const { imul } = Math;
  const { parse } = JSON;
  const ancestors: readonly string[] = worker ? [] : [...realm.location.ancestorOrigins];
  // All frames and workers of a tab show what its own site is shown.
  const site = parts.siteOf(worker ? worker.origin : (ancestors.at(-1) ?? realm.origin));
  // The app's own pages see this device, whatever is chosen later.
  if (site === null) return () => {};

  const now = performance.now.bind(performance);
  const stands = parts.openStandIns(share);
  const { own, method, getter, setter } = stands;

  const noise: Noise = (seed, place) => {
    let value = imul(seed ^ place, 0x9e3779b1);
    value = imul(value ^ (value >>> 15), 0x85ebca6b);
    return (value ^ (value >>> 13)) >>> 0;
  };

  // No two sites get the same noise.
  let siteSeed = 0;
  for (let at = 0; at < site.length; at++) siteSeed = noise(siteSeed, site.charCodeAt(at) + 1);

  let shown: Disguise;
  let watched: boolean;
  function set({ disguise, allowed, watched: isWatched }: DisguiseSettings): void {
    const seedOf = (seed: number | null) => (seed === null ? null : noise(seed, siteSeed));
    let isAllowed = false;
    for (let at = 0; at < allowed.length; at++) isAllowed ||= allowed[at] === site;
    shown = isAllowed
      ? { canvas: null, audio: null, webgl: null, screen: null, hardware: null }
      : { ...disguise, canvas: seedOf(disguise.canvas), audio: seedOf(disguise.audio) };
    watched = isWatched;
  }
  set(settings);
  const change = (news: string) => set(parse(news) as DisguiseSettings);
  link.hear(change);

  const report: (surface: string) => void = worker ? realm[worker.report] : link.tell;
  const told = own(new Map<string, number>());
  /** Each kind of read is told once a second at most. */
  function tell(surface: string): void {
    if (!watched) return;
    const time = now();
    if (time - (told.get(surface) ?? Number.NEGATIVE_INFINITY) < 1000) return;
    told.set(surface, time);
    report(surface);
  }
  const telling = (surface: string) => (native: (...args: unknown[]) => unknown, self: unknown, args: unknown[]) => {
    tell(surface);
    return apply(native, self, args);
  };

  parts.disguiseText(stands, () => shown.canvas, noise);
  parts.disguiseSound(
    stands,
    () => shown.audio,
    noise,
    () => tell("audio"),
  );
  parts.disguiseScreen(
    stands,
    () => shown.screen,
    parts.toldScreen,
    () => tell("screen"),
  );

  // These answer the truth, and are only reported.
  const contexts = [realm.CanvasRenderingContext2D, realm.OffscreenCanvasRenderingContext2D];
  const webgl = [realm.WebGLRenderingContext, realm.WebGL2RenderingContext];
  for (const [surface, owners, ...names] of [
    ["canvas_readback", [realm.HTMLCanvasElement], "toDataURL", "toBlob"],
    ["canvas_readback", [realm.OffscreenCanvas], "convertToBlob"],
    ["canvas_readback", contexts, "getImageData"],
    ["canvas_readback", webgl, "readPixels"],
    ["canvas_readback", [realm.VideoFrame], "copyTo"],
    ["webgpu_adapter", [realm.GPU], "requestAdapter"],
    ["ua_high_entropy", [realm.NavigatorUAData], "getHighEntropyValues"],
    ["timezone", [Date], "getTimezoneOffset"],
    ["timezone", [Intl.DateTimeFormat], "resolvedOptions"],
    ["media_devices", [realm.MediaDevices], "enumerateDevices"],
    // A connection has no addresses to read before one of these is called.
    ["webrtc", [realm.RTCPeerConnection], "createOffer", "createAnswer"],
  ] as [string, ({ prototype: object } | undefined)[], ...string[]][]) {
    for (const owner of owners) for (const name of names) method(owner?.prototype, name, telling(surface));
  }

  for (const gl of webgl) {
    method(gl?.prototype, "getParameter", (native, self, args) => {
      const isIdentity = args[0] === 0x9245 || args[0] === 0x9246;
      tell(isIdentity ? "webgl_vendor" : "webgl_params");
      const real = apply(native, self, args);
      if (!isIdentity || !shown.webgl || real === null) return real;
      return args[0] === 0x9245 ? shown.webgl.vendor : shown.webgl.renderer;
    });
  }

  const navigator = (realm.Navigator ?? realm.WorkerNavigator)?.prototype;
  getter(navigator, "hardwareConcurrency", (native, self, args) => {
    tell("hardware_concurrency");
    const real = apply(native, self, args);
    return shown.hardware?.concurrency ?? real;
  });
  getter(navigator, "deviceMemory", (native, self, args) => {
    tell("device_memory");
    const real = apply(native, self, args);
    return shown.hardware?.deviceMemoryGb ?? real;
  });
  for (const name of ["language", "languages"]) getter(navigator, name, telling("languages"));
  if (worker) {
    getter(navigator, "platform", (native, self, args) => {
      apply(native, self, args);
      return worker.platform;
    });
  }

  // Whoever tries out many fonts wants to know which ones are here.
  const fonts = own(new Set<unknown>());
  const addFont = (font: unknown) => {
    if (fonts.size <= 12) fonts.add(font);
  };
  method(realm.FontFaceSet?.prototype, "check", (native, self, args) => {
    addFont(args[0]);
    if (fonts.size > 12) tell("fonts");
    return apply(native, self, args);
  });
  for (const context of contexts) {
    setter(context?.prototype, "font", (native, self, args) => {
      addFont(args[0]);
      return apply(native, self, args);
    });
    method(context?.prototype, "measureText", (native, self, args) => {
      if (fonts.size > 12) tell("fonts");
      return apply(native, self, args);
    });
  }

  // The engine has put functions of its own here that ask the person first: stand-ins print like the native ones.
  for (const name of ["getUserMedia", "webkitGetUserMedia"]) method(navigator, name, apply);
  method(realm.MediaDevices?.prototype, "getUserMedia", apply);
  return change;
}
