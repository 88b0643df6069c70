import { useLayoutEffect, useRef } from "react";
import type { PictureSize, PictureSource } from "../../../toolkit/picture-cache.ts";
import { pictures } from "../../../toolkit/pictures.tsx";
import styles from "./blurred-backdrop.module.css";

const BACKDROP_WIDTH = 64;

/**
 * A blurred copy of a picture that fills its parent. Blurred once at the size of a stamp and then stretched, it costs
 * nothing while it is shown or moved. `sigma` is that of the blur, at the full size of the box.
 */
export function BlurredBackdrop(props: { source: PictureSource; box: PictureSize; sigma?: number }) {
  const { source, box, sigma = 24 } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  const height = Math.round((BACKDROP_WIDTH * box.height) / box.width);
  const latest = useRef(source);
  useLayoutEffect(() => {
    latest.current = source;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source object with the same bytes changes nothing.
  useLayoutEffect(() => {
    let release = () => {};
    let done = false;
    release = pictures.hold(latest.current, { width: BACKDROP_WIDTH, height: 1 }, (picture) => {
      if (picture) drawBlurred(canvas.current!, picture, height, (sigma * BACKDROP_WIDTH) / box.width);
      done = true;
      release();
    });
    if (done) release();
    return release;
  }, [source.key, height, box.width, sigma]);
  return <canvas ref={canvas} className={styles.backdrop} />;
}

function drawBlurred(canvas: HTMLCanvasElement, picture: ImageBitmap, height: number, sigma: number): void {
  canvas.width = BACKDROP_WIDTH;
  canvas.height = height;
  const pen = canvas.getContext("2d")!;
  // Larger than the canvas, since a blurred picture fades out at its edges.
  const edge = 2 * sigma;
  const [roomX, roomY] = [BACKDROP_WIDTH + 2 * edge, height + 2 * edge];
  const scale = Math.max(roomX / picture.width, roomY / picture.height);
  const [x, y] = [picture.width * scale, picture.height * scale];
  pen.filter = `blur(${sigma}px)`;
  pen.drawImage(picture, (BACKDROP_WIDTH - x) / 2, (height - y) / 2, x, y);
}
