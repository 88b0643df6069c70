import type { openStandIns } from "./stand-ins.injected.ts";
import type { Noise } from "./wear-disguise.injected.ts";

/**
 * Draws the letters on canvases a hair lower and narrower than they are, and aside: each site has its own way, and
 * nobody sees the difference. Letters are all that tells a device there, by its fonts; shapes come out alike on every
 * one. They never get larger, since pages that draw anew clear just the room that a text takes.
 *
 * The letters are changed when they are drawn, not when the canvas is read: so a page reads exactly what is there, and
 * can't find the real letters by enlarging or moving the picture.
 *
 * Runs in pages and workers, before their own scripts.
 */
export function disguiseText(
  { method, reader }: ReturnType<typeof openStandIns>,
  seedOf: () => number | null,
  noise: Noise,
): void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply } = Reflect;
  const { hypot, min } = Math;
  const matrix = realm.DOMMatrixReadOnly.prototype;
  const [a, b] = [reader(matrix, "a"), reader(matrix, "b")] as ((matrix: unknown) => number)[];

  /** How the site's letters differ; worked out once, since pages draw thousands. */
  let way = { seed: -1, width: 1, height: 1, aside: 0 };
  function wayOf(seed: number): typeof way {
    if (way.seed === seed) return way;
    const value = noise(seed, 0);
    way = {
      seed,
      width: 1 - (value & 255) / 85_000,
      // Letters come in steps of 1/1024, and one alone may change nothing.
      height: 1 - (2 + ((value >>> 8) % 6)) / 1024,
      // In the canvas's pixels, however large the text is drawn. Chromium puts letters at quarters of a pixel: moved by
      // an eighth or more, pixel fonts would smear.
      aside: ((value >>> 16) & 255) / 2125,
    };
    return way;
  }

  for (const context of [realm.CanvasRenderingContext2D, realm.OffscreenCanvasRenderingContext2D]) {
    if (!context) continue;
    const { getTransform, save, transform, restore } = context.prototype;
    for (const name of ["fillText", "strokeText"]) {
      method(context.prototype, name, (native, self, args) => {
        const seed = seedOf();
        if (seed === null || args.length < 3) return apply(native, self, args);
        const current = apply(getTransform, self, []);
        // Turning the page's objects into text or numbers may run its functions. They mustn't see the canvas
        // transformed.
        for (let at = 0; at < min(args.length, 4); at++) {
          const kind = typeof args[at];
          if (kind === "symbol" || (kind === "bigint" && at > 0)) return apply(native, self, args);
          if (at === 0) args[at] = `${args[at]}`;
          else if (kind !== "undefined") args[at] = +(args[at] as number);
        }
        const x = args[1] as number;
        const y = args[2] as number;
        const { width, height, aside } = wayOf(seed);
        const right = x - x * width + aside / hypot(a!(current), b!(current));
        apply(save, self, []);
        apply(transform, self, [width, 0, 0, height, right, y - y * height]);
        apply(native, self, args);
        apply(restore, self, []);
      });
    }
  }
}
