/** How many reports may wait for the app's answer: between them the app's page can draw, and react to the person. */
const MOST_ON_THE_WAY = 20;
/** When more reports wait, the oldest are left out: nobody needs them any more. */
const MOST_WAITING = 20_000;
/** The same for what their texts take together. */
const LONGEST_WAITING = 64 * 1024 * 1024;

interface Report {
  readonly tell: () => Promise<unknown>;
  readonly length: number;
}

/** Sends reports to the app in order, as fast as it takes them: a web page may cause thousands in a moment. */
export class ReportQueue {
  /** Null are those that have been taken. */
  #waiting: (Report | null)[] = [];
  #next = 0;
  #length = 0;
  #onTheWay = 0;

  /** `length` is that of its texts, where they may be long. */
  add(tell: () => Promise<unknown>, length = 0): void {
    this.#waiting.push({ tell, length });
    this.#length += length;
    while (this.#waiting.length - this.#next > MOST_WAITING || this.#length > LONGEST_WAITING) this.#take();
    this.#tellNext();
  }

  clear(): void {
    this.#waiting = [];
    this.#next = 0;
    this.#length = 0;
  }

  #take(): Report {
    const report = this.#waiting[this.#next]!;
    this.#waiting[this.#next++] = null;
    this.#length -= report.length;
    return report;
  }

  #tellNext(): void {
    while (this.#onTheWay < MOST_ON_THE_WAY && this.#next < this.#waiting.length) {
      this.#onTheWay++;
      const { tell } = this.#take();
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
