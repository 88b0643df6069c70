import type { PageLink } from "../page/page-script.ts";
import type { Disguise } from "./identity-document.ts";
import type { openPictureNoise } from "./picture-noise.ts";
import type { siteOf as siteOfAddress } from "./site-of.ts";
import type { openStandIns } from "./stand-ins.ts";
import type { Character, stayInCharacter } from "./stay-in-character.ts";

/** What the script in a page is given. */
export interface Costume extends Character {
  readonly disguise: Disguise;
  /** The sites that see the real device instead. */
  readonly allowed: readonly string[];
  /** Whether the page's reads are to be reported. */
  readonly watched: boolean;
  /** The size of the app's view; null while nobody knows it. */
  readonly view: { readonly width: number; readonly height: number } | null;
}

/** What workers can't find out by themselves, or only of this machine. */
export interface WorkerFacts {
  /** Of the tab. */
  readonly origin: string;
  readonly platform: string;
  /** The global function that reports reads. */
  readonly report: string;
}

/**
 * Runs in pages and workers before their own scripts; see `pageScript`. Answers what changes the costume later: with
 * nothing to hide, all values are the real ones.
 */
export function wearDisguise(
  link: PageLink,
  costume: Costume,
  worker: WorkerFacts | null,
  siteOf: typeof siteOfAddress,
  openStands: typeof openStandIns,
  share: string | null,
  openNoise: typeof openPictureNoise,
  stay: typeof stayInCharacter,
): (news: string) => void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, getOwnPropertyDescriptor } = Reflect;
  const { imul, max, min, trunc } = Math;
  const { parse } = JSON;
  const ancestors: readonly string[] = worker ? [] : [...realm.location.ancestorOrigins];
  // All frames and workers of a tab show what its own site is shown.
  const site = siteOf(worker ? worker.origin : (ancestors.at(-1) ?? realm.origin));
  // The app's own pages see this device, whatever is chosen later.
  if (site === null) return () => {};

  const now = performance.now.bind(performance);
  const { Uint32Array: Colors, Uint8Array: Bytes } = realm;
  const stands = openStands(share);
  const { own, method, getter, setter, reader } = stands;
  const hear = stay(stands, costume);

  /** A number from 0 to 2^32 that follows from the seed and a place. */
  function noise(seed: number, place: number): number {
    let value = imul(seed ^ place, 0x9e3779b1);
    value = imul(value ^ (value >>> 15), 0x85ebca6b);
    return (value ^ (value >>> 13)) >>> 0;
  }

  // No two sites get the same noise.
  let siteSeed = 0;
  for (let at = 0; at < site.length; at++) siteSeed = noise(siteSeed, site.charCodeAt(at) + 1);

  let shown: Disguise;
  let watched: boolean;
  let view: Costume["view"];
  function wear({ disguise, allowed, watched: isWatched, view: newView }: Costume): void {
    view = newView;
    let isReal = false;
    for (let at = 0; at < allowed.length; at++) if (allowed[at] === site) isReal = true;
    const seedOf = (seed: number | null) => (seed === null ? null : noise(seed, siteSeed));
    shown = isReal
      ? { canvas: null, audio: null, webgl: null, screen: null, hardware: null }
      : { ...disguise, canvas: seedOf(disguise.canvas), audio: seedOf(disguise.audio) };
    watched = isWatched;
  }
  wear(costume);
  const change = (text: string) => {
    const news = parse(text) as Costume;
    wear(news);
    hear(news);
  };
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

  const typedArray = Reflect.getPrototypeOf(Bytes.prototype)!;
  const lengthOf = reader(typedArray, "length") as (array: unknown) => number;
  const offsetOf = reader(typedArray, "byteOffset") as (array: unknown) => number;
  const bufferOf = reader(typedArray, "buffer") as (array: unknown) => ArrayBuffer;
  const kindOf = reader(typedArray, Symbol.toStringTag);

  // Pictures
  const disturb = openNoise(noise);
  const { OffscreenCanvas, HTMLCanvasElement, CanvasRenderingContext2D, OffscreenCanvasRenderingContext2D } = realm;
  const contexts = [CanvasRenderingContext2D?.prototype, OffscreenCanvasRenderingContext2D?.prototype];
  const pixelsOf = reader(realm.ImageData.prototype, "data");
  const colorSpaceOf = reader(realm.ImageData.prototype, "colorSpace");
  const colorsOf = (image: unknown): Uint32Array | null => {
    const pixels = pixelsOf(image);
    // Others hold brighter colours than white, and no steps.
    return kindOf(pixels) === "Uint8ClampedArray" ? new Colors(bufferOf(pixels)) : null;
  };

  /** With what each canvas was begun: its copy has the same colours. */
  const beginnings = own(new WeakMap<object, CanvasRenderingContext2DSettings>());
  /** Stands before what makes a file of a canvas: the file is that of a copy with other pixels. */
  function replaceCanvas(canvases: object | undefined, context2d: object | undefined, create: () => object): void {
    if (!canvases || !context2d) return;
    const { getContext } = canvases as HTMLCanvasElement;
    const { drawImage, getImageData, putImageData, getContextAttributes } = context2d as CanvasRenderingContext2D;
    const [width, height] = ["width", "height"].map((name) => getOwnPropertyDescriptor(canvases, name)!);
    method(canvases, "getContext", (native, self, args) => {
      const context = apply(native, self, args);
      if (context && args[0] === "2d" && !beginnings.has(self as object)) {
        beginnings.set(self as object, apply(getContextAttributes, context, []));
      }
      return context;
    });
    const copyOf = (canvas: unknown): unknown => {
      const size = [apply(width!.get!, canvas, []), apply(height!.get!, canvas, [])];
      const settings = beginnings.get(canvas as object);
      if (size[0] === 0 || size[1] === 0) return canvas;
      const copy = create();
      apply(width!.set!, copy, [size[0]]);
      apply(height!.set!, copy, [size[1]]);
      const context = apply(getContext, copy, ["2d", { __proto__: null, ...settings, willReadFrequently: true }]);
      apply(drawImage, context, [canvas, 0, 0]);
      const image = apply(getImageData, context, [0, 0, size[0], size[1]]);
      const colors = colorsOf(image);
      if (!colors) return canvas;
      disturb(colors, { left: 0, top: 0, columns: size[0], rows: size[1] }, shown.canvas!, () => colors);
      apply(putImageData, context, [image, 0, 0]);
      return copy;
    };
    for (const name of ["toDataURL", "toBlob", "convertToBlob"]) {
      method(canvases, name, (native, self, args) => {
        tell("canvas_readback");
        let canvas = self;
        try {
          if (shown.canvas !== null) canvas = copyOf(self);
        } catch {
          // A canvas that mustn't be read says so itself.
        }
        return apply(native, canvas, args);
      });
    }
  }
  const createElement = realm.document?.createElement;
  replaceCanvas(HTMLCanvasElement?.prototype, contexts[0], () => apply(createElement, realm.document, ["canvas"]));
  replaceCanvas(OffscreenCanvas?.prototype, contexts[1], () => new OffscreenCanvas(1, 1));

  for (const owner of contexts) {
    method(owner, "getImageData", (native, self, args) => {
      tell("canvas_readback");
      if (shown.canvas === null || args.length < 4) return apply(native, self, args);
      // What the page hands over may look each time that it is asked for its number.
      for (let at = 0; at < 4; at++) args[at] = +(args[at] as number);
      const image = apply(native, self, args);
      const colors = colorsOf(image);
      if (!colors) return image;
      const width = trunc(args[2] as number);
      const height = trunc(args[3] as number);
      const area = {
        left: trunc(args[0] as number) + min(width, 0),
        top: trunc(args[1] as number) + min(height, 0),
        columns: max(width, -width),
        rows: max(height, -height),
      };
      disturb(colors, area, shown.canvas, () => {
        const settings = { __proto__: null, colorSpace: colorSpaceOf(image) };
        return colorsOf(apply(native, self, [area.left - 1, area.top, 1, area.rows, settings]))!;
      });
      return image;
    });
  }

  const rectOf = reader(realm.VideoFrame?.prototype, "visibleRect");
  const rowsOf = reader(realm.DOMRectReadOnly?.prototype, "height") as (rect: unknown) => number;
  const bytesOf = reader(ArrayBuffer.prototype, "byteLength") as (buffer: unknown) => number;
  async function disturbCopy(copying: Promise<PlaneLayout[]>, frame: unknown, target: unknown): Promise<PlaneLayout[]> {
    let rows = 0;
    try {
      rows = rowsOf(rectOf(frame));
    } catch {
      // It is closed, or no frame: the copy says so itself.
    }
    const planes = await copying;
    try {
      // Pictures have one plane with all colours, films several.
      const { offset, stride } = planes[0]!;
      const isArray = kindOf(target) !== undefined;
      const buffer = isArray ? bufferOf(target) : target;
      const start = (isArray ? offsetOf(target) : 0) + offset;
      const area = { left: 0, top: 0, columns: stride / 4, rows: min(rows, trunc((bytesOf(buffer) - start) / stride)) };
      if (shown.canvas === null || planes.length > 1) return planes;
      const colors = new Colors(buffer, start, area.columns * area.rows);
      disturb(colors, area, shown.canvas, () => colors);
    } catch {
      // Memory of another kind, or pixels that don't lie in fours: nobody keeps pictures so.
    }
    return planes;
  }
  method(realm.VideoFrame?.prototype, "copyTo", (native, self, args) => {
    tell("canvas_readback");
    const copying = apply(native, self, args) as Promise<PlaneLayout[]>;
    return shown.canvas === null ? copying : disturbCopy(copying, self, args[0]);
  });

  for (const [gl, readFramebuffer] of [
    [realm.WebGLRenderingContext?.prototype, 0x8ca6],
    [realm.WebGL2RenderingContext?.prototype, 0x8caa],
  ]) {
    const getParameter = gl?.getParameter;
    method(gl, "getParameter", (native, self, args) => {
      const isIdentity = args[0] === 0x9245 || args[0] === 0x9246;
      tell(isIdentity ? "webgl_vendor" : "webgl_params");
      const real = apply(native, self, args);
      if (!isIdentity || !shown.webgl || real === null) return real;
      return args[0] === 0x9245 ? shown.webgl.vendor : shown.webgl.renderer;
    });
    method(gl, "readPixels", (native, self, args) => {
      tell("canvas_readback");
      apply(native, self, args);
      if (shown.canvas === null || args.length !== 7) return;
      const pixels = args[6];
      const kind = kindOf(pixels);
      const isPicture =
        args[4] === 0x1908 && args[5] === 0x1401 && (kind === "Uint8Array" || kind === "Uint8ClampedArray");
      const area = { left: +args[0]!, top: +args[1]!, columns: +args[2]!, rows: +args[3]! };
      const length = area.columns * area.rows;
      if (!isPicture || offsetOf(pixels) % 4 !== 0 || lengthOf(pixels) < length * 4) return;
      // What isn't drawn for the eye is the page's own data: what was tapped on, or the result of a calculation.
      if (apply(getParameter, self, [readFramebuffer]) !== null) return;
      disturb(new Colors(bufferOf(pixels), offsetOf(pixels), length), area, shown.canvas, () => {
        const column = new Bytes(area.rows * 4);
        apply(native, self, [area.left - 1, area.top, 1, area.rows, args[4], args[5], column]);
        return new Colors(bufferOf(column));
      });
    });
  }
  method(realm.GPU?.prototype, "requestAdapter", telling("webgpu_adapter"));

  // Sound: far below what can be heard, once for each buffer.
  const disturbed = own(new WeakSet<object>());
  function disturbSound(samples: Float32Array, scale: number): void {
    const seed = shown.audio;
    if (seed === null) return;
    const length = lengthOf(samples);
    for (let at = 0; at < length; at++) {
      if (samples[at] !== 0) samples[at]! += (noise(seed, at) / 2 ** 32 - 0.5) * scale;
    }
  }
  const sound = realm.AudioBuffer?.prototype;
  const getChannelData = sound?.getChannelData;
  function samplesOf(buffer: unknown, channel: unknown[]): Float32Array {
    const samples = apply(getChannelData, buffer, channel) as Float32Array;
    if (shown.audio !== null && !disturbed.has(samples)) {
      disturbed.add(samples);
      disturbSound(samples, 2e-7);
    }
    return samples;
  }
  method(sound, "getChannelData", (_, self, args) => {
    tell("audio");
    return samplesOf(self, args);
  });
  method(sound, "copyFromChannel", (native, self, args) => {
    tell("audio");
    apply(native, self, args);
    if (shown.audio === null) return;
    samplesOf(self, [args[1]]);
    apply(native, self, args);
  });
  for (const [name, scale] of [
    ["getFloatFrequencyData", 2e-4],
    ["getFloatTimeDomainData", 2e-7],
  ] as const) {
    method(realm.AnalyserNode?.prototype, name, (native, self, args) => {
      tell("audio");
      apply(native, self, args);
      disturbSound(args[0] as Float32Array, scale);
    });
  }

  // The screen that Chromium tells a page is as large as the app's view. Where that is larger than the one to be shown, or
  // a site takes the phone for a computer, nobody would believe it. Frames of other sites hear of another one.
  const screen = realm.Screen?.prototype;
  const widthOf = reader(screen, "width") as (screen: unknown) => number;
  const heightOf = reader(screen, "height") as (screen: unknown) => number;
  const { screen: theScreen } = realm;
  const isFrame = ancestors.length > 0;
  function shownScreen(): Partial<NonNullable<Disguise["screen"]>> {
    const real = isFrame && view ? view : { width: widthOf(theScreen), height: heightOf(theScreen) };
    if (!shown.screen) return real;
    const short = min(shown.screen.width, shown.screen.height);
    const long = max(shown.screen.width, shown.screen.height);
    if (min(real.width, real.height) > short || max(real.width, real.height) > long) return real;
    const isUpright = real.height >= real.width;
    return { ...shown.screen, width: isUpright ? short : long, height: isUpright ? long : short };
  }
  for (const [name, trait] of [
    ...([
      ["width", "width"],
      ["availWidth", "width"],
      ["height", "height"],
      ["availHeight", "height"],
    ] as const),
    ...([
      ["colorDepth", "colorDepth"],
      ["pixelDepth", "colorDepth"],
    ] as const),
  ]) {
    getter(screen, name, (native, self, args) => {
      tell("screen");
      const real = apply(native, self, args);
      return shownScreen()[trait] ?? real;
    });
  }
  getter(realm, "devicePixelRatio", (native, self, args) => {
    const real = apply(native, self, args);
    return shownScreen().devicePixelRatio ?? real;
  });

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
  method(realm.NavigatorUAData?.prototype, "getHighEntropyValues", telling("ua_high_entropy"));
  method(Date.prototype, "getTimezoneOffset", telling("timezone"));
  method(Intl.DateTimeFormat.prototype, "resolvedOptions", telling("timezone"));
  method(realm.MediaDevices?.prototype, "enumerateDevices", telling("media_devices"));

  // Only then are there addresses to look for.
  for (const name of ["createOffer", "createAnswer"])
    method(realm.RTCPeerConnection?.prototype, name, telling("webrtc"));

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
  for (const owner of contexts) {
    setter(owner, "font", (native, self, args) => {
      addFont(args[0]);
      return apply(native, self, args);
    });
    method(owner, "measureText", (native, self, args) => {
      if (fonts.size > 12) tell("fonts");
      return apply(native, self, args);
    });
  }

  // What asks the person first was put there before, and could be seen.
  for (const name of ["getUserMedia", "webkitGetUserMedia"]) method(navigator, name, apply);
  method(realm.MediaDevices?.prototype, "getUserMedia", apply);
  for (const name of ["getCurrentPosition", "watchPosition", "clearWatch"])
    method(realm.Geolocation?.prototype, name, apply);
  return change;
}
