import { type CSSProperties, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import styles from "./canvas.module.css";
import { deviceFacts } from "./device-facts.ts";
import { JobLimit } from "./job-limit.ts";
import { decodedSize, PictureCache, type PictureSize, type PictureSource } from "./picture-cache.ts";
import { useCanvas } from "./use-canvas.tsx";
import { useSelected } from "./use-value.ts";

/** Roughly what 30 full screens of a phone take. */
const CACHE_BYTES = 100 * 1024 * 1024;
/** More than cameras take. Larger pictures are refused: a small file can hold one that fills the memory. */
const MAX_PIXELS = 120_000_000;
/** From here on pictures are decoded one by one: each is in memory whole before it is made smaller. */
const LARGE_PIXELS = 16_000_000;

/** The decoded pictures of the whole app. */
export const pictures = new PictureCache<ImageBitmap>(decodePicture, CACHE_BYTES);

/** "loading" lasts until the first picture is there: while a newer one loads, the old one stays. */
export type PictureStatus = "loading" | "shown" | "failed";

/**
 * A picture that takes up no more memory than its place on screen needs.
 *
 * It fills the room that `className` or `style` gives it. `placeholder` stands in its place while it loads and
 * `fallback` when it can't be shown.
 */
export function Picture(props: {
  source: PictureSource;
  /** The box that it has to cover, in device pixels. Without one it covers the screen. */
  cover?: PictureSize | undefined;
  fit?: "cover" | "contain" | "fill";
  /** What it shows, for people who can't see it. Without one it counts as decoration. */
  label?: string;
  className?: string;
  style?: CSSProperties;
  placeholder?: ReactNode;
  fallback?: ReactNode;
}) {
  const { source, cover, fit = "cover", label, className, style, placeholder, fallback } = props;
  const { canvas, status } = usePicture(source, cover);
  return (
    <>
      <canvas
        ref={canvas}
        className={`${styles.canvas} ${className ?? ""}`}
        hidden={status !== "shown"}
        style={{ objectFit: fit, ...style }}
        role={label ? "img" : undefined}
        aria-label={label}
      />
      {status === "loading" && placeholder}
      {status === "failed" && fallback}
    </>
  );
}

/**
 * Draws a picture into a canvas of the caller's own. `wasReady` tells that the picture was there at once, so that it
 * needs no fading in.
 */
export function usePicture(
  source: PictureSource,
  cover?: PictureSize,
): {
  canvas: RefObject<HTMLCanvasElement | null>;
  status: PictureStatus;
  wasReady: boolean;
} {
  const canvas = useCanvas();
  const shownKey = useRef<string | null>(null);
  const [state, setState] = useState({ status: "loading" as PictureStatus, wasReady: false });
  const latest = useRef({ source, cover });
  const evictions = useSelected(pictures, () => pictures.evictionsOf(source.key));
  const { key } = source;
  const { width, height } = cover ?? {};

  useLayoutEffect(() => {
    latest.current = { source, cover };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source object with the same bytes and size changes nothing.
  useLayoutEffect(() => {
    let atOnce = true;
    let drawn = false;
    const show = (picture: ImageBitmap | null) => {
      if (picture && canvas.current) {
        drawPicture(canvas.current, picture);
        shownKey.current = key;
        const wasReady = atOnce;
        setState((old) => (old.status === "shown" ? old : { status: "shown", wasReady }));
      } else if (shownKey.current !== key) {
        shownKey.current = null;
        setState({ status: "failed", wasReady: false });
      }
      drawn = true;
      if (!atOnce) release();
    };
    const release = pictures.hold(latest.current.source, latest.current.cover, show);
    atOnce = false;
    // The canvas has a copy of the picture by now, so the hold isn't needed.
    if (drawn) release();
    return release;
  }, [key, width, height, evictions]);
  return { canvas, ...state };
}

function drawPicture(canvas: HTMLCanvasElement, picture: ImageBitmap): void {
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.getContext("2d")?.drawImage(picture, 0, 0);
}

/** Not larger than it takes to cover the box, or the screen without one. Fails for what is no picture, or a huge one. */
export async function decodePicture(bytes: Blob, wanted: PictureSize | undefined): Promise<ImageBitmap> {
  const image = await openImage(bytes);
  const { width, height, pixelRatio } = deviceFacts.value;
  const cover = wanted ?? { width: width * pixelRatio, height: height * pixelRatio };
  if (bytes.type.startsWith("image/svg")) return drawVector(image, cover);
  const natural = sizeOf(image);
  const pixels = natural.width * natural.height;
  if (pixels > MAX_PIXELS) throw new Error(`${natural.width} × ${natural.height} points are too many`);
  const size = decodedSize(natural, cover);
  // From the bytes, and not from the element, the browser decodes on another thread.
  const decode = () =>
    createImageBitmap(bytes, { resizeWidth: size.width, resizeHeight: size.height, resizeQuality: "medium" });
  return pixels > LARGE_PIXELS ? largePictures.run(decode) : decode();
}

const largePictures = new JobLimit(1);

/** Whether the bytes are a whole picture of at most `maxPixels`. */
export async function isPictureWithin(maxPixels: number, bytes: Uint8Array): Promise<boolean> {
  try {
    const blob = new Blob([new Uint8Array(bytes)]);
    const { width, height } = sizeOf(await openImage(blob));
    if (width * height > maxPixels) return false;
    (await createImageBitmap(blob)).close();
    return true;
  } catch {
    return false;
  }
}

/** Reads no more than the picture's head: an image element decodes only when it is drawn. */
async function openImage(bytes: Blob): Promise<HTMLImageElement> {
  const image = new Image();
  const address = URL.createObjectURL(bytes);
  try {
    await new Promise((resolve, reject) => {
      image.onload = resolve;
      image.onerror = () => reject(new Error("no picture that the browser knows"));
      image.src = address;
    });
  } finally {
    URL.revokeObjectURL(address);
  }
  return image;
}

function sizeOf(image: HTMLImageElement): PictureSize {
  return { width: image.naturalWidth, height: image.naturalHeight };
}

/** Vector pictures are drawn at the size they are shown at: they may have none of their own. */
function drawVector(image: HTMLImageElement, cover: PictureSize): ImageBitmap {
  const { width, height } = sizeOf(image);
  const factor = width && height ? Math.max(cover.width / width, cover.height / height) : 0;
  const size = factor ? { width: width * factor, height: height * factor } : cover;
  const canvas = new OffscreenCanvas(Math.ceil(size.width), Math.ceil(size.height));
  canvas.getContext("2d")!.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.transferToImageBitmap();
}
