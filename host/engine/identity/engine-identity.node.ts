import { type Identity, parseIdentity } from "./identity-document.ts";

const BATCH_MS = 1000;

/** Which device the engine shows to pages, and what pages read of it. One for all tabs. */
export class EngineIdentity {
  readonly #listeners = new Set<() => void>();
  readonly #reads = new Map<string, { surface: string; top_origin: string; last_ms: number }>();
  #identity: Identity | null = null;
  #languages: readonly string[] = [];
  #report: ((batch: string) => void) | null = null;
  #timer: NodeJS.Timeout | null = null;

  get current(): Identity | null {
    return this.#identity;
  }

  /** In which pages are asked for, the favourite first. */
  get languages(): readonly string[] {
    return this.#identity?.languages ?? this.#languages;
  }

  /** The person's own languages. */
  speak(languages: readonly string[]): void {
    this.#languages = languages;
    this.#changed();
  }

  get isWatched(): boolean {
    return this.#report !== null;
  }

  /** Null shows the real device again. */
  show(document: string | null): void {
    this.#identity = parseIdentity(document);
    this.#changed();
  }

  /** From now on batches of reads go to `report`; null ends that. */
  watch(report: ((batch: string) => void) | null): void {
    this.#report = report;
    this.#changed();
  }

  /** Runs when identity or watching change. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** A page has read something that tells devices apart. */
  addRead(surface: string, topOrigin: string): void {
    if (!this.#report) return;
    this.#reads.set(`${surface} ${topOrigin}`, { surface, top_origin: topOrigin, last_ms: Date.now() });
    this.#timer ??= setTimeout(() => this.#send(), BATCH_MS).unref();
  }

  #send(): void {
    this.#timer = null;
    this.#report?.(JSON.stringify([...this.#reads.values()]));
    this.#reads.clear();
  }

  #changed(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
