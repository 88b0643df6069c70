/** How many may be on their way: the app's page can draw and hear its user between them. */
const MOST_ON_THE_WAY = 20;
/** Beyond that the oldest are left out: nobody waits for them any more. */
const MOST_WAITING = 20_000;

/** Tells the app things as fast as it takes them, in order: a web page may cause thousands in a moment. */
export class ReportQueue {
  #waiting: (() => Promise<unknown>)[] = [];
  #next = 0;
  #onTheWay = 0;

  add(tell: () => Promise<unknown>): void {
    this.#waiting.push(tell);
    if (this.#waiting.length - this.#next > MOST_WAITING) this.#next++;
    this.#tellNext();
  }

  clear(): void {
    this.#waiting = [];
    this.#next = 0;
  }

  #tellNext(): void {
    while (this.#onTheWay < MOST_ON_THE_WAY && this.#next < this.#waiting.length) {
      this.#onTheWay++;
      const tell = this.#waiting[this.#next++]!;
      void tell().finally(() => {
        this.#onTheWay--;
        this.#tellNext();
      });
    }
    // What was told is let go, but not one by one.
    if (this.#next > MOST_WAITING || this.#next === this.#waiting.length) {
      this.#waiting = this.#waiting.slice(this.#next);
      this.#next = 0;
    }
  }
}
