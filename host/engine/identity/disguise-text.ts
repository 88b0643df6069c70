import type { openStandIns } from "./stand-ins.ts";
import type { Noise } from "./wear-disguise.ts";

/**
 * Draws the letters on canvases a hair lower than they are, narrower or wider, and aside: each site has its own way, and
 * nobody sees the difference. Letters are all that tells a device there, by its fonts; shapes come out alike on every one.
 *
 * What is drawn differs, and not what is read: so a page reads exactly what is there, and can't find the truth by
 * enlarging or moving it.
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
  const { hypot } = Math;
  const matrix = realm.DOMMatrixReadOnly.prototype;
  const [a, b] = [reader(matrix, "a"), reader(matrix, "b")] as ((matrix: unknown) => number)[];

  for (const context of [realm.CanvasRenderingContext2D, realm.OffscreenCanvasRenderingContext2D]) {
    if (!context) continue;
    const { prototype } = context;
    const { getTransform, save, transform, restore } = prototype;
    for (const name of ["fillText", "strokeText"]) {
      method(prototype, name, (native, self, args) => {
        const seed = seedOf();
        if (seed === null || args.length < 3) return apply(native, self, args);
        const current = apply(getTransform, self, []);
        // What the page hands over may look at the canvas when it is asked for its text or number.
        args[0] = `${args[0]}`;
        for (let at = 1; at < 4; at++) if (args[at] !== undefined) args[at] = +(args[at] as number);
        const [, x, y] = args as [string, number, number];
        const value = noise(seed, 0);
        const width = 1 + ((value & 255) / 255 - 0.5) * 0.004;
        // Letters come in steps of 1/1024, and one alone may change nothing. Never higher: pages that draw anew clear
        // just the room that a text takes.
        const height = 1 - (2 + ((value >>> 8) % 6)) / 1024;
        // In pixels of the canvas, however large the text is drawn.
        const aside = (((value >>> 16) & 255) / 255 - 0.5) / 2 / hypot(a!(current), b!(current));
        apply(save, self, []);
        apply(transform, self, [width, 0, 0, height, x - x * width + aside, y - y * height]);
        apply(native, self, args);
        apply(restore, self, []);
      });
    }
  }
}
