import type { PageLink } from "../page/page-script.ts";
import type { Disguise } from "./identity-document.ts";

/** What the script in a page is given. */
export interface Costume {
  readonly disguise: Disguise;
  /** Whether the page's reads are to be reported. */
  readonly watched: boolean;
}

/**
 * Runs in pages and workers before their own scripts; see `pageScript`. Answers what changes the costume later: with
 * nothing to hide, all values are the real ones.
 *
 * Every function that it stands before is still the native one, behind a proxy: it prints and behaves like it. Pages
 * that want to see through it put functions of their own in the place of those that it might call. So whatever holds
 * a secret or is given one is fetched here, at the start.
 */
export function wearDisguise(link: PageLink, costume: Costume): (news: string) => void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, construct, getOwnPropertyDescriptor, getPrototypeOf, defineProperty, ownKeys } = Reflect;
  const { imul } = Math;
  const { parse } = JSON;
  const now = performance.now.bind(performance);

  let { disguise, watched } = costume;
  const change = (news: string) => {
    ({ disguise, watched } = parse(news) as Costume);
  };
  link.hear(change);

  /** Lets it keep its methods, whatever the page makes of those of all others. */
  function own<T extends object>(thing: T): T {
    const methods = getPrototypeOf(thing)!;
    for (const name of ownKeys(methods)) defineProperty(thing, name, getOwnPropertyDescriptor(methods, name)!);
    return thing;
  }
  /** What reads a native value, also when the page has put something else in its place. */
  function reader(owner: object | undefined, name: PropertyKey): (self: unknown) => unknown {
    const get = owner && getOwnPropertyDescriptor(owner, name)?.get;
    return (self) => apply(get!, self, []);
  }
  const typedArray = getPrototypeOf(Uint8Array.prototype)!;
  const lengthOf = reader(typedArray, "length") as (array: unknown) => number;
  const kindOf = reader(typedArray, Symbol.toStringTag);

  const told = own(new Map<string, number>());
  /** Each kind of read is told once a second at most. */
  function tell(surface: string): void {
    if (!watched || !realm.document) return;
    const time = now();
    if (time - (told.get(surface) ?? Number.NEGATIVE_INFINITY) < 1000) return;
    told.set(surface, time);
    link.tell(surface);
  }

  /** A proxy without a hidden hook: what it doesn't handle would be looked up where the page can add something. */
  function stand<T extends object>(before: T, handler: ProxyHandler<T>): T {
    const proxy = new Proxy(before, { __proto__: null, ...handler } as ProxyHandler<T>);
    originals.set(proxy, before);
    return proxy;
  }
  /** A proxy prints without its name, so the text is always that of the function behind it. */
  const originals = own(new WeakMap<object, object>());
  const { toString: print } = Function.prototype;
  defineProperty(Function.prototype, "toString", {
    ...getOwnPropertyDescriptor(Function.prototype, "toString"),
    value: stand(print, {
      apply: (native, self, args) => apply(native, originals.get(self as object) ?? self, args),
    }),
  });

  type Native = (...args: unknown[]) => unknown;
  type Handler = (native: () => unknown, self: unknown, args: unknown[]) => unknown;

  function method(owner: object | undefined, name: string, handle: Handler): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    if (typeof descriptor?.value !== "function") return;
    const value = stand(descriptor.value as Native, {
      apply: (native, self, args) => handle(() => apply(native, self, args), self, args),
    });
    defineProperty(owner!, name, { ...descriptor, value });
  }

  function getter(owner: object | undefined, name: string, handle: (native: () => unknown) => unknown): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    if (!descriptor?.get) return;
    const get = stand(descriptor.get, {
      apply: (native, self, args) => handle(() => apply(native, self, args)),
    });
    defineProperty(owner!, name, { ...descriptor, get });
  }

  /** A number from 0 to 2^32 that follows from the seed and a place. */
  function noise(seed: number, place: number): number {
    let value = imul(seed ^ place, 0x9e3779b1);
    value = imul(value ^ (value >>> 15), 0x85ebca6b);
    return (value ^ (value >>> 13)) >>> 0;
  }

  // Pictures: a few pixels differ by one step. Clear, black and white ones stay, so that masks still work.
  function disturb(pixels: Uint8Array | Uint8ClampedArray): void {
    const seed = disguise.canvas;
    if (seed === null) return;
    const length = lengthOf(pixels);
    for (let at = 0; at + 3 < length; at += 4) {
      const value = noise(seed, at);
      if ((value & 7) !== 0 || pixels[at + 3] === 0) continue;
      const channel = at + ((value >>> 3) % 3);
      const old = pixels[channel]!;
      if (old > 0 && old < 255) pixels[channel] = old + ((value >>> 8) & 1 ? 1 : -1);
    }
  }
  const { OffscreenCanvas, HTMLCanvasElement, CanvasRenderingContext2D, OffscreenCanvasRenderingContext2D } = realm;
  const contexts = [CanvasRenderingContext2D?.prototype, OffscreenCanvasRenderingContext2D?.prototype];
  const pixelsOf = reader(ImageData.prototype, "data") as (image: unknown) => Uint8ClampedArray;
  /** How canvases of a kind are copied with other pixels. */
  function copier(canvases: object | undefined, context2d: CanvasRenderingContext2D | undefined, create: () => object) {
    if (!canvases || !context2d) return null;
    const { getContext } = canvases as HTMLCanvasElement;
    const { drawImage, getImageData, putImageData } = context2d;
    const [width, height] = ["width", "height"].map((name) => getOwnPropertyDescriptor(canvases, name)!);
    return (canvas: unknown): unknown => {
      const size = [apply(width!.get!, canvas, []), apply(height!.get!, canvas, [])];
      if (disguise.canvas === null || size[0] === 0 || size[1] === 0) return canvas;
      const copy = create();
      apply(width!.set!, copy, [size[0]]);
      apply(height!.set!, copy, [size[1]]);
      const context = apply(getContext, copy, ["2d"]);
      apply(drawImage, context, [canvas, 0, 0]);
      const image = apply(getImageData, context, [0, 0, size[0], size[1]]);
      disturb(pixelsOf(image));
      apply(putImageData, context, [image, 0, 0]);
      return copy;
    };
  }
  const createElement = realm.document?.createElement;
  const copyElement = copier(HTMLCanvasElement?.prototype, contexts[0], () => {
    return apply(createElement, realm.document, ["canvas"]);
  });
  const copyOffscreen = copier(OffscreenCanvas?.prototype, contexts[1], () => new OffscreenCanvas(1, 1));
  for (const [owner, name, copyOf] of [
    [HTMLCanvasElement?.prototype, "toDataURL", copyElement],
    [HTMLCanvasElement?.prototype, "toBlob", copyElement],
    [OffscreenCanvas?.prototype, "convertToBlob", copyOffscreen],
  ] as const) {
    const native = owner?.[name];
    method(owner, name, (call, self, args) => {
      tell("canvas_readback");
      if (disguise.canvas === null) return call();
      let copy: unknown;
      try {
        copy = copyOf!(self);
      } catch {
        // A canvas that mustn't be read says so itself.
        return call();
      }
      return apply(native, copy, args);
    });
  }
  for (const owner of contexts) {
    method(owner, "getImageData", (call) => {
      tell("canvas_readback");
      const image = call();
      disturb(pixelsOf(image));
      return image;
    });
  }

  for (const { prototype } of [realm.WebGLRenderingContext, realm.WebGL2RenderingContext].filter(Boolean)) {
    method(prototype, "getParameter", (call, _, [parameter]) => {
      const isIdentity = parameter === 0x9245 || parameter === 0x9246;
      tell(isIdentity ? "webgl_vendor" : "webgl_params");
      const real = call();
      if (!isIdentity || !disguise.webgl || real === null) return real;
      return parameter === 0x9245 ? disguise.webgl.vendor : disguise.webgl.renderer;
    });
    method(prototype, "readPixels", (call, _, args) => {
      tell("canvas_readback");
      const result = call();
      const kind = kindOf(args[6]);
      if (kind === "Uint8Array" || kind === "Uint8ClampedArray") disturb(args[6] as Uint8Array);
      return result;
    });
  }
  method(realm.GPU?.prototype, "requestAdapter", (call) => {
    tell("webgpu_adapter");
    return call();
  });

  // Sound: far below what can be heard, once for each buffer.
  const disturbed = own(new WeakSet<object>());
  function disturbSound(samples: Float32Array, scale: number): void {
    const seed = disguise.audio;
    if (seed === null) return;
    const length = lengthOf(samples);
    for (let at = 0; at < length; at++) {
      if (samples[at] !== 0) samples[at]! += (noise(seed, at) / 2 ** 32 - 0.5) * scale;
    }
  }
  method(realm.AudioBuffer?.prototype, "getChannelData", (call) => {
    tell("audio");
    const samples = call() as Float32Array;
    if (disguise.audio !== null && !disturbed.has(samples)) {
      disturbed.add(samples);
      disturbSound(samples, 2e-7);
    }
    return samples;
  });
  for (const [name, scale] of [
    ["getFloatFrequencyData", 2e-4],
    ["getFloatTimeDomainData", 2e-7],
  ] as const) {
    method(realm.AnalyserNode?.prototype, name, (call, _, [samples]) => {
      tell("audio");
      const result = call();
      disturbSound(samples as Float32Array, scale);
      return result;
    });
  }

  const screen = realm.Screen?.prototype;
  for (const name of ["width", "height", "availWidth", "availHeight", "colorDepth", "pixelDepth"]) {
    getter(screen, name, (call) => {
      tell("screen");
      const shown = disguise.screen;
      if (!shown) return call();
      if (name.endsWith("Depth")) return shown.colorDepth;
      return name.endsWith("idth") ? shown.width : shown.height;
    });
  }
  getter(realm, "devicePixelRatio", (call) => disguise.screen?.devicePixelRatio ?? call());

  const navigator = (realm.Navigator ?? realm.WorkerNavigator)?.prototype;
  getter(navigator, "hardwareConcurrency", (call) => {
    tell("hardware_concurrency");
    return disguise.hardware?.concurrency ?? call();
  });
  getter(navigator, "deviceMemory", (call) => {
    tell("device_memory");
    return disguise.hardware?.deviceMemoryGb ?? call();
  });
  // Chromium tells pages the chosen languages by itself, but not their workers.
  getter(navigator, "language", (call) => {
    tell("languages");
    return disguise.languages?.[0] ?? call();
  });
  let shownLanguages: readonly string[] = [];
  getter(navigator, "languages", (call) => {
    tell("languages");
    const { languages } = disguise;
    if (!languages) return call();
    // The same list each time, as in any browser.
    if (shownLanguages.join() !== languages.join()) shownLanguages = Object.freeze([...languages]);
    return shownLanguages;
  });
  method(realm.NavigatorUAData?.prototype, "getHighEntropyValues", (call) => {
    tell("ua_high_entropy");
    return call();
  });
  method(Date.prototype, "getTimezoneOffset", (call) => {
    tell("timezone");
    return call();
  });
  method(Intl.DateTimeFormat.prototype, "resolvedOptions", (call) => {
    tell("timezone");
    return call();
  });

  // Devices: other ids for the page, which still work when it hands them back.
  const realIds = own(new Map<string, string>());
  const idPattern = own(/^[0-9a-f]{64}$/);
  const { slice } = String.prototype;
  const { parseInt: parseNumber } = Number;
  function shownId(id: string): string {
    const seed = disguise.mediaDevices;
    if (seed === null || !idPattern.test(id)) return id;
    let shown = "";
    for (let word = 0; word < 8; word++) {
      shown += noise(seed + word, parseNumber(apply(slice, id, [word * 8, word * 8 + 8]), 16))
        .toString(16)
        .padStart(8, "0");
    }
    realIds.set(shown, id);
    return shown;
  }
  function withRealIds(value: unknown): unknown {
    if (typeof value === "string") return realIds.get(value) ?? value;
    if (Array.isArray(value)) return value.map(withRealIds);
    if (typeof value !== "object" || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, withRealIds(part)]));
  }
  const device = realm.MediaDeviceInfo?.prototype;
  for (const name of ["deviceId", "groupId"]) getter(device, name, (call) => shownId(call() as string));
  method(device, "toJSON", (call) => {
    const info = call() as Record<string, string>;
    return { ...info, deviceId: shownId(info.deviceId!), groupId: shownId(info.groupId!) };
  });
  method(realm.MediaDevices?.prototype, "enumerateDevices", (call) => {
    tell("media_devices");
    return call();
  });
  method(realm.MediaDevices?.prototype, "getUserMedia", (call, _, args) => {
    if (realIds.size > 0) args[0] = withRealIds(args[0]);
    return call();
  });
  method(realm.MediaStreamTrack?.prototype, "getSettings", (call) => {
    const settings = call() as MediaTrackSettings;
    for (const name of ["deviceId", "groupId"] as const) {
      if (settings[name] !== undefined) settings[name] = shownId(settings[name]);
    }
    return settings;
  });

  if (realm.RTCPeerConnection) {
    const native = realm.RTCPeerConnection;
    const descriptor = getOwnPropertyDescriptor(realm, "RTCPeerConnection")!;
    const value = stand(native, {
      construct(target, args, newTarget) {
        tell("webrtc");
        return construct(target, args, newTarget);
      },
    });
    defineProperty(realm, "RTCPeerConnection", { ...descriptor, value });
    defineProperty(native.prototype, "constructor", {
      ...getOwnPropertyDescriptor(native.prototype, "constructor"),
      value,
    });
  }

  // Whoever tries out many fonts wants to know which ones are here.
  const fonts = own(new Set<string>());
  method(realm.FontFaceSet?.prototype, "check", (call, _, [font]) => {
    if (fonts.add(String(font)).size > 12) tell("fonts");
    return call();
  });
  for (const owner of contexts) {
    method(owner, "measureText", (call, self) => {
      if (fonts.add((self as CanvasRenderingContext2D).font).size > 12) tell("fonts");
      return call();
    });
  }
  return change;
}
