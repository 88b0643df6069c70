import { type ReactNode, useRef } from "react";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSize, PictureSource } from "../../../toolkit/picture-cache.ts";
import { usePicture } from "../../../toolkit/pictures.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import { NFadeInImage } from "../../art/fade-in-image.tsx";
import { useBox } from "../../use-box.tsx";
import styles from "./cover-image.module.css";
import { coverResized } from "./covers.ts";

/**
 * A picture that covers its parent and fades in when it has loaded, decoded no larger than the parent needs.
 * `fallback` stands in its place when it can't be shown.
 */
export function NCoverImage(props: {
  source: PictureSource;
  /** How many times as large as its parent it is drawn at most. */
  scale?: number;
  fallback?: ReactNode;
}) {
  const frame = useRef<HTMLSpanElement>(null);
  const box = useBox(frame);
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const { source, scale, fallback } = props;
  return (
    <span ref={frame} className={styles.frame}>
      {box && <NFadingPicture source={source} cover={coverResized(box, pixelRatio, scale)} fallback={fallback} />}
    </span>
  );
}

/** Like `NCoverImage`, decoded for a box of `cover` device pixels. With `whole`, no part of the picture is cut off. */
export function NFadingPicture(props: {
  source: PictureSource;
  cover?: PictureSize | undefined;
  whole?: boolean;
  fallback: ReactNode;
}) {
  const { source, cover, whole, fallback } = props;
  const { canvas, status, wasReady } = usePicture(source, cover);
  return (
    <>
      <NFadeInImage loaded={status !== "loading"} atOnce={wasReady}>
        <canvas ref={canvas} className={`${styles.picture} ${whole ? styles.whole : ""}`} />
      </NFadeInImage>
      {status === "failed" && <span className={styles.frame}>{fallback}</span>}
    </>
  );
}
