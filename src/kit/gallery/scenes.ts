/*
 * Supplies pictures for the demos without any files. A source holds a key and a read function; the
 * drawing happens when read is called, and it depends on name and size alone, so the same scene
 * comes out alike each time.
 */
import type { PictureSource } from "../../toolkit/picture-cache.ts";

/** A picture to try components with: hills under a sky, different for each name. */
export function scene(name: string, width: number, height: number): PictureSource {
  // Everything that shapes the drawing is in the key, so two scenes that differ in size don't
  // share one.
  return {
    key: `scene ${name} ${width}x${height}`,
    async read() {
      const canvas = new OffscreenCanvas(width, height);
      drawScene(canvas.getContext("2d")!, name, width, height);
      return canvas.convertToBlob({ type: "image/jpeg" });
    },
  };
}

/** A picture that can't be had. */
export const lostPicture: PictureSource = { key: "lost", read: () => Promise.reject(new Error("lost")) };

function drawScene(pen: OffscreenCanvasRenderingContext2D, name: string, width: number, height: number): void {
  // Turns the name into a hue from 0 to 359: "a" has code 97, and 97 × 47 = 4559 leaves 239. The
  // order of the letters doesn't count, so "ab" and "ba" look the same.
  const hue = [...name].reduce((sum, letter) => sum + letter.charCodeAt(0) * 47, 0) % 360;
  const sky = pen.createLinearGradient(0, 0, 0, height);
  sky.addColorStop(0, `hsl(${hue} 70% 32%)`);
  // May go past 360, which is fine, as CSS hues wrap around.
  sky.addColorStop(0.7, `hsl(${hue + 40} 80% 68%)`);
  pen.fillStyle = sky;
  pen.fillRect(0, 0, width, height);
  pen.fillStyle = `hsl(${hue + 60} 90% 88%)`;
  pen.beginPath();
  // The centre lies between 0.25 and about 0.68 of the width. The end angle of 7 is more than a
  // full turn (about 6.28), so the circle closes.
  pen.arc(width * (0.25 + (hue % 7) / 14), height * 0.36, Math.min(width, height) * 0.11, 0, 7);
  pen.fill();
  // Drawn from back to front: a later layer starts lower, is darker and covers the foot of the one
  // before.
  for (const [layer, level] of [0.6, 0.72, 0.86].entries()) {
    pen.fillStyle = `hsl(${hue + 12 * layer} 45% ${34 - layer * 10}%)`;
    pen.beginPath();
    pen.moveTo(0, height);
    for (let x = 0; x <= width; x += width / 60) {
      // The sine is scaled to 0.07 of the height, so the first ridge stays between 0.53 and 0.67
      // from the top.
      const wave = Math.sin((x / width) * (5 + 2 * layer) + hue + layer * 2) * 0.07;
      pen.lineTo(x, height * (level + wave));
    }
    pen.lineTo(width, height);
    pen.fill();
  }
}
