import type { openStandIns } from "./stand-ins.injected.ts";
import type { Noise } from "./wear-disguise.injected.ts";

/**
 * Changes the last digits of the sound that is made in a page, where devices differ, by the site's seed. What the page
 * has decoded or written itself stays as it is.
 *
 * Digits are only ever cleared. So nothing gets louder, no round number is passed, recordings of 16 bits stay exact
 * even when they were played into the result, and what is changed twice is as after the first time.
 *
 * Runs in pages, before their own scripts.
 */
export function disguiseSound(
  { own, method, getter, reader }: ReturnType<typeof openStandIns>,
  seedOf: () => number | null,
  noise: Noise,
  tell: () => void,
): void {
  // biome-ignore lint/suspicious/noExplicitAny: workers have no sound.
  const realm = globalThis as any;
  if (!realm.AudioBuffer) return;
  const { apply, defineProperty, deleteProperty, getPrototypeOf } = Reflect;
  const { fround, min, round } = Math;
  const { Uint32Array: Bits } = realm;
  const { then } = Promise.prototype;
  const LAST = 511;

  const typedArray = getPrototypeOf(Bits.prototype)!;
  const memoryOf = reader(typedArray, "buffer");
  const offsetOf = reader(typedArray, "byteOffset");
  const lengthOf = reader(typedArray, "length") as (array: unknown) => number;

  function change(samples: Float32Array, length: number): void {
    const seed = seedOf();
    if (seed === null) return;
    const bits: Uint32Array = new Bits(memoryOf(samples), offsetOf(samples), length);
    const always = noise(seed, 0);
    for (let at = 0; at < length; at++) {
      const digits = bits[at]!;
      if ((digits & LAST) === 0) continue;
      const sample = samples[at]!;
      // A number as round as 0.15 comes from the page, not from the device. Loud samples all look that round.
      if (sample < 8 && sample > -8 && fround(round(sample * 1e4) / 1e4) === sample) continue;
      bits[at] = digits & ~((noise(seed, digits >>> 9) | always) & LAST);
    }
  }

  const buffers = realm.AudioBuffer.prototype;
  const { getChannelData } = buffers;
  const channelsOf = reader(buffers, "numberOfChannels") as (buffer: unknown) => number;
  for (const name of ["getChannelData", "copyFromChannel"]) {
    method(buffers, name, (native, self, args) => {
      tell();
      return apply(native, self, args);
    });
  }

  const changed = own(new WeakSet<object>());
  /** Changes a buffer once for each `occasion`. */
  function changeAll(buffer: unknown, occasion: object): void {
    if (changed.has(occasion)) return;
    changed.add(occasion);
    for (let channel = channelsOf(buffer) - 1; channel >= 0; channel--) {
      const samples: Float32Array = apply(getChannelData, buffer, [channel]);
      change(samples, lengthOf(samples));
    }
  }

  const stateOf = reader(realm.BaseAudioContext.prototype, "state");
  const canStart = (context: unknown) => {
    try {
      return stateOf(context) === "suspended";
    } catch {
      return false;
    }
  };
  method(realm.OfflineAudioContext.prototype, "startRendering", (native, self, args) => {
    const isStarting = canStart(self);
    const rendering = apply(native, self, args) as Promise<object>;
    // This call fails. If the script waited for it, the page wouldn't hear of an unhandled failure.
    if (!isStarting) return rendering;
    // Without this, `then` would ask the promise for its class, and the page can have replaced that.
    defineProperty(rendering, "constructor", { __proto__: null, value: undefined, configurable: true } as object);
    apply(then, rendering, [(buffer: object) => changeAll(buffer, buffer), () => {}]);
    deleteProperty(rendering, "constructor");
    return rendering;
  });
  const isTrusted = reader(new Event(""), "isTrusted");
  for (const [events, name] of [
    [realm.OfflineAudioCompletionEvent.prototype, "renderedBuffer"],
    [realm.AudioProcessingEvent.prototype, "inputBuffer"],
  ]) {
    getter(events, name, (native, self, args) => {
      const buffer = apply(native, self, args) as object;
      // All events of a processor have the same buffer, each with another sound. An event that a page has made itself
      // has the page's own.
      if (isTrusted(self)) changeAll(buffer, name === "inputBuffer" ? (self as object) : buffer);
      return buffer;
    });
  }

  const analyser = realm.AnalyserNode.prototype;
  const sizeOf = reader(analyser, "fftSize") as (analyser: unknown) => number;
  for (const [name, share] of [
    ["getFloatTimeDomainData", 1],
    ["getFloatFrequencyData", 0.5],
  ] as const) {
    method(analyser, name, (native, self, args) => {
      tell();
      apply(native, self, args);
      const samples = args[0] as Float32Array;
      // Chromium fills only so many samples; those behind them are the page's own.
      change(samples, min(lengthOf(samples), sizeOf(self) * share));
    });
  }
}
