/**
 * What a person has tapped to have it played. It can take seconds until that begins; of several that are on their way
 * only the one that was tapped last plays, whichever comes first.
 */
export class PlayRequest {
  static #last: PlayRequest | null = null;

  constructor() {
    this.renew();
  }

  get isOvertaken(): boolean {
    return PlayRequest.#last !== this;
  }

  /** It was tapped once more. */
  renew(): void {
    PlayRequest.#last = this;
  }
}
