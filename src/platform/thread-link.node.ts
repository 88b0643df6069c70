import type { MessagePort, Worker } from "node:worker_threads";
import { MessageLink } from "./message-link.ts";

/** From this length on, handing over the memory is cheaper than copying it. */
const LARGE_FRAME = 64 * 1024;

/** Talks with another thread. The memory of large messages is handed over instead of being copied. */
export function linkThread(port: MessagePort | Worker): MessageLink {
  return new MessageLink((frame) => {
    port.postMessage(frame, frame.length < LARGE_FRAME ? [] : [frame.buffer as ArrayBuffer]);
  });
}
