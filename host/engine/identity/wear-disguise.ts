import type { Disguise } from "./identity-document.ts";

/** What the script in a page is given. */
export interface Costume {
  readonly disguise: Disguise;
  /** Whether the page's reads are to be reported. */
  readonly watched: boolean;
}

/**
 * Runs in pages and workers before their own scripts. It is sent there as text and can use nothing from outside.
 *
 * Every function that it stands before is still the native one, behind a proxy: it prints and behaves like it.
 * Called again in the same realm it only changes the costume; with nothing to hide, all values are the real ones.
 */
export function wearDisguise(signal: string, costume: Costume): void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, construct, getOwnPropertyDescriptor, defineProperty } = Reflect;
  const { Event: NativeEvent, CustomEvent: NativeCustomEvent, dispatchEvent, performance } = realm;

  // One that is here already takes the news and says so by cancelling the event.
  const news = new NativeCustomEvent(`${signal}-costume`, { detail: JSON.stringify(costume), cancelable: true });
  if (!apply(dispatchEvent, realm, [news])) return;
  let { disguise, watched } = costume;
  realm.addEventListener(`${signal}-costume`, (event: CustomEvent) => {
    ({ disguise, watched } = JSON.parse(event.detail));
    event.preventDefault();
    event.stopImmediatePropagation();
  });

  const told = new Map<string, number>();
  /** Each kind of read is told once a second at most. */
  function tell(surface: string): void {
    if (!watched || !NativeEvent || !realm.document) return;
    const now = performance.now();
    if (now - (told.get(surface) ?? Number.NEGATIVE_INFINITY) < 1000) return;
    told.set(surface, now);
    apply(dispatchEvent, realm, [new NativeCustomEvent(`${signal}-read`, { detail: surface })]);
  }

  /** A proxy prints without its name, so the text is always that of the function behind it. */
  const originals = new WeakMap<object, object>();
  const { toString: print } = Function.prototype;
  const printer = new Proxy(print, {
    apply: (native, self, args) => apply(native, originals.get(self as object) ?? self, args),
  });
  originals.set(printer, print);
  defineProperty(Function.prototype, "toString", {
    ...getOwnPropertyDescriptor(Function.prototype, "toString"),
    value: printer,
  });

  type Native = (...args: unknown[]) => unknown;
  type Handler = (native: () => unknown, self: unknown, args: unknown[]) => unknown;

  function method(owner: object | undefined, name: string, handle: Handler): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    if (typeof descriptor?.value !== "function") return;
    const value = new Proxy(descriptor.value as Native, {
      apply: (native, self, args) => handle(() => apply(native, self, args), self, args),
    });
    originals.set(value, descriptor.value);
    defineProperty(owner!, name, { ...descriptor, value });
  }

  function getter(owner: object | undefined, name: string, handle: (native: () => unknown) => unknown): void {
    const descriptor = owner && getOwnPropertyDescriptor(owner, name);
    if (!descriptor?.get) return;
    const get = new Proxy(descriptor.get, {
      apply: (native, self, args) => handle(() => apply(native, self, args)),
    });
    originals.set(get, descriptor.get);
    defineProperty(owner!, name, { ...descriptor, get });
  }

  /** A number from 0 to 2^32 that follows from the seed and a place. */
  function noise(seed: number, place: number): number {
    let value = Math.imul(seed ^ place, 0x9e3779b1);
    value = Math.imul(value ^ (value >>> 15), 0x85ebca6b);
    return (value ^ (value >>> 13)) >>> 0;
  }

  // Pictures: a few pixels differ by one step. Clear, black and white ones stay, so that masks still work.
  function disturb(pixels: Uint8Array | Uint8ClampedArray): void {
    const seed = disguise.canvas;
    if (seed === null) return;
    for (let at = 0; at + 3 < pixels.length; at += 4) {
      const value = noise(seed, at);
      if ((value & 7) !== 0 || pixels[at + 3] === 0) continue;
      const channel = at + ((value >>> 3) % 3);
      const old = pixels[channel]!;
      if (old > 0 && old < 255) pixels[channel] = old + ((value >>> 8) & 1 ? 1 : -1);
    }
  }
  const { OffscreenCanvas, HTMLCanvasElement, CanvasRenderingContext2D, OffscreenCanvasRenderingContext2D } = realm;
  const contexts = [CanvasRenderingContext2D?.prototype, OffscreenCanvasRenderingContext2D?.prototype];
  const natives = new Map(contexts.map((owner) => [owner, owner?.getImageData]));
  function disturbedCopy(canvas: { width: number; height: number }): unknown {
    const { width, height } = canvas;
    if (disguise.canvas === null || width === 0 || height === 0) return canvas;
    const copy = realm.document && canvas instanceof HTMLCanvasElement ? document.createElement("canvas") : null;
    const target = copy ?? new OffscreenCanvas(width, height);
    Object.assign(target, { width, height });
    const context = target.getContext("2d");
    context.drawImage(canvas, 0, 0);
    const owner = copy ? contexts[0] : contexts[1];
    const image = apply(natives.get(owner), context, [0, 0, width, height]) as ImageData;
    disturb(image.data);
    context.putImageData(image, 0, 0);
    return target;
  }
  for (const [owner, name] of [
    [HTMLCanvasElement?.prototype, "toDataURL"],
    [HTMLCanvasElement?.prototype, "toBlob"],
    [OffscreenCanvas?.prototype, "convertToBlob"],
  ] as const) {
    const native = owner?.[name];
    method(owner, name, (call, self, args) => {
      tell("canvas_readback");
      if (disguise.canvas === null) return call();
      let copy: unknown;
      try {
        copy = disturbedCopy(self as HTMLCanvasElement);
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
      const image = call() as ImageData;
      disturb(image.data);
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
      const pixels = args[6];
      if (pixels instanceof Uint8Array || pixels instanceof Uint8ClampedArray) disturb(pixels);
      return result;
    });
  }
  method(realm.GPU?.prototype, "requestAdapter", (call) => {
    tell("webgpu_adapter");
    return call();
  });

  // Sound: far below what can be heard, once for each buffer.
  const disturbed = new WeakSet<object>();
  function disturbSound(samples: Float32Array, scale: number): void {
    const seed = disguise.audio;
    if (seed === null) return;
    for (let at = 0; at < samples.length; at++) {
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
  const realIds = new Map<string, string>();
  function shownId(id: string): string {
    const seed = disguise.mediaDevices;
    if (seed === null || !/^[0-9a-f]{64}$/.test(id)) return id;
    let shown = "";
    for (let word = 0; word < 8; word++) {
      shown += noise(seed + word, Number.parseInt(id.slice(word * 8, word * 8 + 8), 16))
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
    const value = new Proxy(native, {
      construct(target, args, newTarget) {
        tell("webrtc");
        return construct(target, args, newTarget);
      },
    });
    originals.set(value, native);
    defineProperty(realm, "RTCPeerConnection", { ...descriptor, value });
    defineProperty(native.prototype, "constructor", {
      ...getOwnPropertyDescriptor(native.prototype, "constructor"),
      value,
    });
  }

  // Whoever tries out many fonts wants to know which ones are here.
  const fonts = new Set<string>();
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
}
