/** How many reports may wait for the app's answer: between them the app's page can draw, and react to the person. */
const MOST_ON_THE_WAY = 20;
/** When more reports wait, the oldest are left out: nobody needs them any more. */
const MOST_WAITING = 20_000;

/** Sends reports to the app in order, as fast as it takes them: a web page may cause thousands in a moment. */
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
    // Reports that have been sent are dropped in batches: dropping one by one would copy the whole queue each time.
    if (this.#next > MOST_WAITING || this.#next === this.#waiting.length) {
      this.#waiting = this.#waiting.slice(this.#next);
      this.#next = 0;
    }
  }
}
