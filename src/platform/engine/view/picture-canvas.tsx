import { reportError } from "../../../toolkit/error-reporter.ts";
import type { PagePicture } from "./view-messages.ts";

/** Shows the newest picture; they are decoded beside the page's own thread. */
export class PictureCanvas {
  readonly #canvas: HTMLCanvasElement;
  readonly #context: ImageBitmapRenderingContext;
  readonly #drawn: (picture: number) => void;
  /** The newest picture that arrived, and the newest one that is shown. */
  #newest = 0;
  #shown = 0;

  constructor(canvas: HTMLCanvasElement, drawn: (picture: number) => void) {
    this.#canvas = canvas;
    this.#context = canvas.getContext("bitmaprenderer")!;
    this.#drawn = drawn;
  }

  async show(picture: PagePicture): Promise<void> {
    this.#newest = picture.number;
    try {
      const bitmap = await createImageBitmap(new Blob([picture.bytes], { type: `image/${picture.format}` }));
      // A later picture may have been decoded faster, or the page may have gone.
      if (picture.number < this.#shown || this.#newest === 0) bitmap.close();
      else this.#paint(bitmap, picture);
    } catch (error) {
      reportError(error, "page picture");
    }
    this.#drawn(picture.number);
  }

  clear(): void {
    this.#newest = 0;
    this.#context.transferFromImageBitmap(null);
    this.#canvas.hidden = true;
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
