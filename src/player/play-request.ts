/**
 * A tap that asks for something to be played. It can take seconds until that begins: of several requests on their way
 * only the one that was tapped last plays, whichever is ready first.
 */
export class PlayRequest {
  static #last: PlayRequest | null = null;

  constructor() {
    this.renew();
  }

  get isOvertaken(): boolean {
    return PlayRequest.#last !== this;
  }

  /** Makes this the last request: it was tapped once more. */
  renew(): void {
    PlayRequest.#last = this;
  }
}
