/** Which events the server wants to have. Until it has said so, all of them. */
export class EventTypeFilter {
  #enabled: ReadonlySet<string> = new Set();

  isEnabled(name: string): boolean {
    return this.#enabled.size === 0 || this.#enabled.has(name);
  }

  /** An empty list lets everything through again. */
  enable(names: readonly string[]): void {
    this.#enabled = new Set(names);
  }
}
