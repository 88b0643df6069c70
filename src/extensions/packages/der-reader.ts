/** Reads the elements of a DER text one after the other; anything that has a shorter or another form is an error. */
export class DerReader {
  readonly #bytes: Uint8Array;
  /**
   * Index of the next unread byte. Only `#read` moves it.
   */
  #at = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  get isAtEnd(): boolean {
    return this.#at === this.#bytes.length;
  }

  /**
   * Call it after the last expected element, on inner readers too, or extra bytes go unnoticed.
   */
  end(): void {
    if (!this.isAtEnd) throw new Error("der trailing bytes");
  }

  sequence(): DerReader {
    return new DerReader(this.#read(0x30));
  }

  /** A number that isn't negative. */
  integer(): bigint {
    const content = this.#read(0x02);
    // A first byte from 0x80 on would make the number negative.
    if (content.length === 0 || content[0]! >= 0x80) throw new Error("integer");
    // A leading zero is allowed only where the sign needs it: 00 80 is 128, but 00 7f is refused.
    if (content.length > 1 && content[0] === 0 && content[1]! < 0x80) throw new Error("integer not minimal");
    return BigInt(`0x${content.toHex()}`);
  }

  bitString(): Uint8Array {
    const content = this.#read(0x03);
    // The first byte counts unused bits at the end; only whole bytes are taken.
    if (content[0] !== 0) throw new Error("bit string");
    return content.subarray(1);
  }

  null(): void {
    if (this.#read(0x05).length > 0) throw new Error("der null");
  }

  /** Its numbers, joined by dots. */
  objectIdentifier(): string {
    const [first, ...rest] = this.#read(0x06);
    if (first === undefined || (rest.at(-1) ?? first) >= 0x80) throw new Error("oid");
    // The first byte holds two numbers: 42 gives 1 and 2.
    const arcs = [Math.floor(first / 40), first % 40];
    let arc = 0;
    for (const byte of rest) {
      // Seven bits a byte, the high bit meaning that more follow: 86 48 is 6 * 128 + 72 = 840.
      arc = arc * 128 + (byte & 0x7f);
      if (byte >= 0x80) continue;
      arcs.push(arc);
      arc = 0;
    }
    return arcs.join(".");
  }

  #read(tag: number): Uint8Array {
    if (this.#bytes.length - this.#at < 2 || this.#bytes[this.#at] !== tag) throw new Error("der tag");
    let length = this.#bytes[this.#at + 1]!;
    this.#at += 2;
    if (length >= 0x80) {
      const digits = this.#bytes.subarray(this.#at, this.#at + (length & 0x7f));
      // Refuses 0x80, a length left open, as well as leading zeros.
      if (digits.length !== (length & 0x7f) || digits.length > 4 || !digits[0]) throw new Error("der length");
      length = digits.reduce((value, digit) => value * 256 + digit, 0);
      // Lengths below 128 must use the one-byte form.
      if (length < 0x80) throw new Error("der length");
      this.#at += digits.length;
    }
    // Needed because `subarray` would silently cut the content short.
    if (length > this.#bytes.length - this.#at) throw new Error("der length");
    const start = this.#at;
    this.#at += length;
    return this.#bytes.subarray(start, this.#at);
  }
}
