/** How much is remembered of what the manifests of one source have named. */
export const MAX_NAMED_LENGTH = 32 * 1024 * 1024;

/** The addresses that manifests have named, by their place in the gateway's addresses. */
export class NamedAddresses {
  /** By their places, in the order in which the manifests last named them. */
  readonly #urls = new Map<number, string>();
  readonly #places = new Map<string, number>();
  readonly #source: string;
  #lastPlace = 0;
  #length = 0;

  constructor(source: string) {
    this.#source = source;
  }

  at(place: number): string | undefined {
    return place === 0 ? this.#source : this.#urls.get(place);
  }

  placeOf(url: string): number {
    if (url === this.#source) return 0;
    const known = this.#places.get(url);
    const place = known ?? ++this.#lastPlace;
    if (known === undefined) {
      this.#places.set(url, place);
      this.#length += url.length;
    } else this.#urls.delete(place);
    this.#urls.set(place, url);
    if (this.#length > MAX_NAMED_LENGTH) this.#forgetOldest();
    return place;
  }

  /**
   * Drops half of the addresses, since live streams name new ones for as long as somebody watches. To drop them one by
   * one would take a search each time.
   */
  #forgetOldest(): void {
    for (const [place, url] of this.#urls) {
      if (this.#length <= MAX_NAMED_LENGTH / 2) return;
      this.#urls.delete(place);
      this.#places.delete(url);
      this.#length -= url.length;
    }
  }
}
