import type { toldScreen } from "../../../src/platform/engine/told-screen.injected.ts";
import type { Disguise } from "./identity-document.ts";
import type { openStandIns } from "./stand-ins.injected.ts";

/**
 * Shows pages the identity's screen: its size, its pixel ratio and what is counted in its pixels.
 *
 * Chromium's own screen is as large as the app's view, in all frames alike, and the shown size follows from that.
 *
 * Runs in pages, before their own scripts.
 */
export function disguiseScreen(
  { own, getter, reader }: ReturnType<typeof openStandIns>,
  wanted: () => Disguise["screen"],
  screenFor: typeof toldScreen,
  tell: () => void,
): void {
  // biome-ignore lint/suspicious/noExplicitAny: workers have no screen.
  const realm = globalThis as any;
  if (!realm.Screen) return;
  const { apply } = Reflect;
  const { round } = Math;
  const { screen } = realm;
  const screens = realm.Screen.prototype;
  const widthOf = reader(screens, "width") as (screen: unknown) => number;
  const heightOf = reader(screens, "height") as (screen: unknown) => number;

  /** The identity's screen; null where pages see the real one. */
  function shown(): Disguise["screen"] {
    const other = wanted();
    if (!other) return null;
    const size = screenFor({ width: widthOf(screen), height: heightOf(screen) }, other);
    return size && { ...other, ...size };
  }

  for (const [name, trait] of [
    ["width", "width"],
    ["availWidth", "width"],
    ["height", "height"],
    ["availHeight", "height"],
    ["colorDepth", "colorDepth"],
    ["pixelDepth", "colorDepth"],
  ] as const) {
    getter(screens, name, (native, self, args) => {
      tell();
      const real = apply(native, self, args);
      return shown()?.[trait] ?? real;
    });
  }
  getter(realm, "devicePixelRatio", (native, self, args) => {
    const real = apply(native, self, args);
    return shown()?.devicePixelRatio ?? real;
  });

  /** For each size in device pixels, the same size in the page's pixels. */
  const contents = own(new WeakMap<object, object>());
  const entries = realm.ResizeObserverEntry.prototype;
  const contentsOf = reader(entries, "contentBoxSize") as (entry: unknown) => object[];
  getter(entries, "devicePixelContentBoxSize", (native, self, args) => {
    const sizes = apply(native, self, args) as object[];
    const all = contentsOf(self);
    for (let at = 0; at < sizes.length; at++) contents.set(sizes[at]!, all[at]!);
    return sizes;
  });
  for (const name of ["inlineSize", "blockSize"]) {
    getter(realm.ResizeObserverSize.prototype, name, (native, self, args) => {
      const content = contents.get(self as object);
      const ratio = content && shown()?.devicePixelRatio;
      return ratio ? round((apply(native, content, []) as number) * ratio) : apply(native, self, args);
    });
  }
}
