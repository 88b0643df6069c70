import { LARGEST_SOCKET_FRAME } from "./host-protocol.ts";

/** From so many bytes on, a message to the host may be overtaken by later ones. There is room for a path beside them. */
const LONG = LARGEST_SOCKET_FRAME - 5 * 1024;

/**
 * Keeps the order of what is written to one place, however long it takes on its way: the newest content stays.
 *
 * Only what could overtake a long write waits here, since whatever waits is lost when the page closes.
 */
export class LongWrites {
  readonly #writes = new Map<string, Promise<unknown>>();

  /** Runs `work` at once, or when the long write to that place has ended. */
  after<T>(place: string, work: () => Promise<T>): Promise<T> {
    const write = this.#writes.get(place);
    return write ? write.then(work, work) : work();
  }

  write<T>(place: string, content: string | Uint8Array, work: () => Promise<T>): Promise<T> {
    if (!isLong(content) && !this.#writes.has(place)) return work();
    const write = this.after(place, work);
    this.#writes.set(place, write);
    const forget = () => {
      if (this.#writes.get(place) === write) this.#writes.delete(place);
    };
    write.then(forget, forget);
    return write;
  }
}

function isLong(content: string | Uint8Array): boolean {
  if (typeof content !== "string") return content.length >= LONG;
  // No character takes more than three bytes.
  return content.length * 3 >= LONG && new TextEncoder().encode(content).length >= LONG;
}
