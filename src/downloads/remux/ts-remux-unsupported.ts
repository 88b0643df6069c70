/** A transport stream that stays as it is: an MP4 of it would lack something, or wouldn't play. */
export class TsRemuxUnsupported extends Error {
  override readonly name = "TsRemuxUnsupported";

  override toString(): string {
    return `${this.name}: ${this.message}`;
  }
}
