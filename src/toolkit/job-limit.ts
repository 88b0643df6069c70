/** Lets only `limit` jobs run together. The others wait in line, first come, first served. */
export class JobLimit {
  readonly #limit: number;
  readonly #line = new Set<() => void>();
  #running = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Fails at once when `signal` is aborted before the job's turn; from then on the job itself decides. */
  async run<T>(job: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    signal?.throwIfAborted();
    if (this.#running < this.#limit) this.#running++;
    else await this.#turn(signal);
    try {
      signal?.throwIfAborted();
      return await job();
    } finally {
      this.#handOver();
    }
  }

  #turn(signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#line.add(resolve);
      signal?.addEventListener("abort", () => this.#line.delete(resolve) && reject(signal.reason));
    });
  }

  #handOver(): void {
    const [next] = this.#line;
    if (!next) {
      this.#running--;
      return;
    }
    this.#line.delete(next);
    next();
  }
}
