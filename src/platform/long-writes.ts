/** From this length on, a message to the host may travel beside the others and be overtaken by them. */
const LONG = 10_000;

/** Keeps the order of what is written to one place, however long it takes on its way: the newest content stays. */
export class LongWrites {
  readonly #writes = new Map<string, Promise<unknown>>();

  /** Runs `work` at once, or when the long write to that place has ended. */
  after<T>(place: string, work: () => Promise<T>): Promise<T> {
    const write = this.#writes.get(place);
    return write ? write.then(work, work) : work();
  }

  write<T>(place: string, content: { readonly length: number }, work: () => Promise<T>): Promise<T> {
    if (content.length < LONG && !this.#writes.has(place)) return work();
    const write = this.after(place, work);
    this.#writes.set(place, write);
    const forget = () => {
      if (this.#writes.get(place) === write) this.#writes.delete(place);
    };
    write.then(forget, forget);
    return write;
  }
}
