import { useEffect, useLayoutEffect, useRef } from "react";
import { debugPrint } from "../../toolkit/error-reporter.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import styles from "./film-canvas.module.css";
import type { FilmOrder } from "./film-thread.ts";
import type { FilmSize } from "./media-calls.ts";
import type { MediaPlayer } from "./media-player.ts";

/** The largest pictures that are asked for: on a phone's screen nobody sees the difference to larger ones. */
const MOST_PIXELS = 1920 * 1080;

/** RGBA, row by row. */
export type FilmPicture = Pick<ImageData, "data" | "width" | "height">;

/** Shows the pictures of a player in the middle of its parent: as a whole, or so that they cover it. */
export function FilmCanvas(props: {
  player: MediaPlayer;
  /** The size of the film; nothing is shown until it is known. */
  size: FilmSize | null;
  cover: boolean;
  /** Gets every picture that is shown. */
  onPicture?: ((picture: FilmPicture) => void) | undefined;
}) {
  const { player, size, cover, onPicture } = props;
  const key = useValue(player.pictures);
  const isVisible = useValue(useUiContext().tickersEnabled);
  const frame = useRef<HTMLDivElement>(null);
  const thread = useRef<FilmThread | null>(null);
  const isWatched = onPicture !== undefined;
  const latest = useRef(onPicture);
  useLayoutEffect(() => {
    latest.current = onPicture;
  });

  useEffect(() => {
    const started = new FilmThread(frame.current!, (picture) => latest.current?.(picture));
    thread.current = started;
    return () => started.end();
  }, []);

  useEffect(() => {
    if (key === null) return;
    const address = new URL(`film/${key}`, location.href);
    address.protocol = "ws:";
    thread.current!.send({ order: "open", address: address.href, isWatched });
    return () => thread.current!.send({ order: "close" });
  }, [key, isWatched]);

  const [width, height] = [size?.width ?? 0, size?.height ?? 0];
  useEffect(() => {
    // The observer also tells when the element has left the page, and React has cleared the ref by then.
    const element = frame.current!;
    const fit = () => {
      const { clientWidth, clientHeight } = element;
      const scales = [clientWidth / width, clientHeight / height];
      const scale = width > 0 && height > 0 ? (cover ? Math.max(...scales) : Math.min(...scales)) : 0;
      const { style } = thread.current!.canvas;
      style.width = `${width * scale}px`;
      style.height = `${height * scale}px`;
      const sharpness = Math.min(scale * devicePixelRatio, 1, Math.sqrt(MOST_PIXELS / (width * height)));
      const shown = isVisible && scale > 0 ? sharpness : 0;
      const asked = { width: Math.round(width * shown), height: Math.round(height * shown) };
      thread.current!.send({ order: "ask", size: asked });
    };
    const observer = new ResizeObserver(fit);
    observer.observe(element);
    return () => observer.disconnect();
  }, [width, height, cover, isVisible]);
  return <div ref={frame} className={styles.frame} />;
}

/** Receives and draws a film's pictures on a thread of its own: they are large and would delay the page's frames. */
class FilmThread {
  readonly canvas = document.createElement("canvas");
  readonly #thread = new Worker(new URL("./film-thread.ts", import.meta.url), { type: "module" });

  constructor(frame: HTMLElement, onPicture: (picture: FilmPicture) => void) {
    frame.append(this.canvas);
    this.#thread.onmessage = ({ data }: MessageEvent<FilmPicture>) => onPicture(data);
    this.#thread.onerror = ({ message }) => debugPrint(`film thread failed: ${message}`);
    const canvas = this.canvas.transferControlToOffscreen();
    this.#thread.postMessage({ order: "start", canvas } satisfies FilmOrder, [canvas]);
  }

  send(order: FilmOrder): void {
    this.#thread.postMessage(order);
  }

  end(): void {
    this.#thread.terminate();
    this.canvas.remove();
  }
}
