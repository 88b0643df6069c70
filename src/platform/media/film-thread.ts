import { type FilmSize, PICTURE_HEAD } from "./media-calls.ts";

/** What a film's place on the page tells the thread that draws there. */
export type FilmOrder =
  | { readonly order: "start"; readonly canvas: OffscreenCanvas }
  /** The film's pictures come from this address. With `isWatched` the page gets them, too. */
  | { readonly order: "open"; readonly address: string; readonly isWatched: boolean }
  /** How large the pictures shall be. Without a size there are none. */
  | { readonly order: "ask"; readonly size: FilmSize }
  | { readonly order: "close" };

let context: OffscreenCanvasRenderingContext2D;
let socket: WebSocket | null = null;
let asked = new Uint32Array(2);

self.onmessage = ({ data }: MessageEvent<FilmOrder>) => {
  if (data.order === "start") context = data.canvas.getContext("2d", { alpha: false })!;
  else if (data.order === "open") open(data.address, data.isWatched);
  else if (data.order === "ask") {
    asked = new Uint32Array([data.size.width, data.size.height]);
    if (socket?.readyState === WebSocket.OPEN) socket.send(asked);
  } else {
    socket?.close();
    socket = null;
  }
};

function open(address: string, isWatched: boolean): void {
  const opened = new WebSocket(address);
  socket = opened;
  opened.binaryType = "arraybuffer";
  opened.onopen = () => opened.send(asked);
  opened.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    if (opened !== socket) return;
    const head = new DataView(data);
    const [width, height] = [head.getUint16(4, true), head.getUint16(6, true)];
    const { canvas } = context;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    const pixels = new Uint8ClampedArray(data, PICTURE_HEAD);
    context.putImageData(new ImageData(pixels, width, height), 0, 0);
    // The player sends the next picture once it hears that this one was taken.
    opened.send(data.slice(0, 4));
    if (isWatched) self.postMessage({ data: pixels, width, height }, { transfer: [data] });
  };
}
