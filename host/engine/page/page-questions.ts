/** What a page asks for so soon after a touch is most likely what the person wants. */
const TOUCH_MS = 5000;
const MOST_WAITING = 10;

/**
 * What a page asks of the person, one thing at a time: without end it would keep them from everything else, the way
 * out included.
 *
 * While a question is open, only those wait in line that follow a touch; all others are dropped. A "no" drops the
 * line as well, and the page may ask again after the next touch.
 */
export class PageQuestions {
  readonly #lastTouch: () => number;
  readonly #line: ((isNext: boolean) => void)[] = [];
  #isOpen = false;
  #refusedAt = Number.NEGATIVE_INFINITY;

  /** `lastTouch` tells when the person has last touched the page. */
  constructor(lastTouch: () => number) {
    this.#lastTouch = lastTouch;
  }

  /** The person has asked for the page: what it asked for before doesn't count any more. */
  startAnew(): void {
    this.#refusedAt = Number.NEGATIVE_INFINITY;
  }

  /** Answers what the person does; null when they aren't asked. */
  async ask(question: () => Promise<boolean>): Promise<boolean | null> {
    if (this.#lastTouch() < this.#refusedAt) return null;
    if (this.#isOpen) {
      const isWanted = performance.now() - this.#lastTouch() < TOUCH_MS;
      if (!isWanted || this.#line.length >= MOST_WAITING) return null;
      if (!(await new Promise<boolean>((resolve) => this.#line.push(resolve)))) return null;
    }
    this.#isOpen = true;
    let answer = false;
    try {
      answer = await question();
      return answer;
    } finally {
      if (!answer) {
        this.#refusedAt = performance.now();
        for (const drop of this.#line.splice(0)) drop(false);
      }
      const next = this.#line.shift();
      if (next) next(true);
      else this.#isOpen = false;
    }
  }
}
