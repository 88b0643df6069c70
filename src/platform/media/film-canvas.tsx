import { useEffect, useLayoutEffect, useRef } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import styles from "./film-canvas.module.css";
import { type FilmSize, PICTURE_HEAD } from "./media-calls.ts";
import type { MediaPlayer } from "./media-player.ts";

/** Larger pictures cost more than they show. */
const MOST_PIXELS = 1920 * 1080;

/** RGBA, row by row. */
export type FilmPicture = ImageData;

/** Shows the pictures of a player in the middle of its parent: as a whole, or so that they cover it. */
export function FilmCanvas(props: {
  player: MediaPlayer;
  /** That of the film; nothing is shown until it is known. */
  size: FilmSize | null;
  cover: boolean;
  /** Sees every picture. */
  onPicture?: ((picture: FilmPicture) => void) | undefined;
}) {
  const { player, size, cover, onPicture } = props;
  const key = useValue(player.pictures);
  const isVisible = useValue(useUiContext().tickersEnabled);
  const frame = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const stream = useRef<PictureSocket | null>(null);
  const latest = useRef(onPicture);
  useLayoutEffect(() => {
    latest.current = onPicture;
  });

  useEffect(() => {
    if (key === null) return;
    const opened = new PictureSocket(key, canvas.current!, (picture) => latest.current?.(picture));
    stream.current = opened;
    return () => {
      stream.current = null;
      opened.close();
    };
  }, [key]);

  const [width, height] = [size?.width ?? 0, size?.height ?? 0];
  // biome-ignore lint/correctness/useExhaustiveDependencies: another socket must hear of the size, too.
  useEffect(() => {
    const fit = () => {
      const { clientWidth, clientHeight } = frame.current!;
      const scales = [clientWidth / width, clientHeight / height];
      const scale = width > 0 && height > 0 ? (cover ? Math.max(...scales) : Math.min(...scales)) : 0;
      const { style } = canvas.current!;
      style.width = `${width * scale}px`;
      style.height = `${height * scale}px`;
      const sharpness = Math.min(scale * devicePixelRatio, 1, Math.sqrt(MOST_PIXELS / (width * height)));
      const shown = isVisible && scale > 0 ? sharpness : 0;
      stream.current?.ask(Math.round(width * shown), Math.round(height * shown));
    };
    const observer = new ResizeObserver(fit);
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, [key, width, height, cover, isVisible]);
  return (
    <div ref={frame} className={styles.frame}>
      <canvas ref={canvas} />
    </div>
  );
}

/** The page's end of the pictures of one player. */
class PictureSocket {
  readonly #socket: WebSocket;
  #size: Uint32Array<ArrayBuffer> | null = null;

  constructor(key: string, canvas: HTMLCanvasElement, onPicture: (picture: FilmPicture) => void) {
    const context = canvas.getContext("2d", { alpha: false })!;
    const address = new URL(`film/${key}`, location.href);
    address.protocol = "ws:";
    this.#socket = new WebSocket(address);
    this.#socket.binaryType = "arraybuffer";
    this.#socket.onopen = () => this.#size && this.#socket.send(this.#size);
    this.#socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
      const head = new DataView(data);
      const [width, height] = [head.getUint16(4, true), head.getUint16(6, true)];
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      const picture = new ImageData(new Uint8ClampedArray(data, PICTURE_HEAD), width, height);
      context.putImageData(picture, 0, 0);
      // It has been taken: the next one may come.
      this.#socket.send(data.slice(0, 4));
      onPicture(picture);
    };
  }

  /** Says how large the pictures shall be. Without a size there are none. */
  ask(width: number, height: number): void {
    this.#size = new Uint32Array([width, height]);
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(this.#size);
  }

  close(): void {
    this.#socket.close();
  }
}
