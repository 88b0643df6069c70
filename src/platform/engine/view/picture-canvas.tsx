import { reportError } from "../../../toolkit/error-reporter.ts";
import type { PagePicture } from "./view-messages.ts";

/**
 * How many pictures are decoded at a time. On a busy machine each one takes long, however small, and several keep the
 * movement smooth.
 */
const DECODED_TOGETHER = 4;

/**
 * Shows the newest picture of the page. Pictures are decoded beside the main thread, and those that come too fast are
 * left out.
 */
export class PictureCanvas {
  readonly #canvas: HTMLCanvasElement;
  readonly #context: ImageBitmapRenderingContext;
  #decoding = 0;
  #waiting: PagePicture | null = null;
  #shown = 0;
  #isClear = true;

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
    this.#context = canvas.getContext("bitmaprenderer")!;
  }

  show(picture: PagePicture): void {
    this.#isClear = false;
    this.#waiting = picture;
    if (this.#decoding < DECODED_TOGETHER) void this.#decode();
  }

  clear(): void {
    this.#isClear = true;
    this.#waiting = null;
    this.#context.transferFromImageBitmap(null);
    this.#canvas.hidden = true;
  }

  async #decode(): Promise<void> {
    this.#decoding++;
    while (this.#waiting) {
      const picture = this.#waiting;
      this.#waiting = null;
      try {
        const bitmap = await createImageBitmap(new Blob([picture.bytes], { type: `image/${picture.format}` }));
        // A later picture may have been decoded faster, or the page may have gone.
        if (picture.number < this.#shown || this.#isClear) bitmap.close();
        else this.#paint(bitmap, picture);
      } catch (error) {
        reportError(error, "page picture");
      }
    }
    this.#decoding--;
  }

  #paint(bitmap: ImageBitmap, { number, width, height }: PagePicture): void {
    this.#shown = number;
    // Its own size, not the view's: while a phone turns, the last picture must not be stretched.
    this.#canvas.style.width = `${width}px`;
    this.#canvas.style.height = `${height}px`;
    this.#canvas.hidden = false;
    this.#context.transferFromImageBitmap(bitmap);
  }
}
