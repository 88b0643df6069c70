/** Memory that grows with what is copied into it. Its `data` changes when it grows. */
export class ByteBuffer {
  /**
   * Only the first `length` bytes count; what lies behind them is uninitialised.
   */
  data: Buffer;
  length = 0;

  constructor(capacity: number) {
    this.data = Buffer.allocUnsafeSlow(capacity);
  }

  reserve(count: number): void {
    if (this.length + count <= this.data.length) return;
    // Doubling keeps many small appends cheap, and the sum covers a single large one: with
    // capacity 8, 6 bytes used and 20 to come, it takes 26, not 16.
    const larger = Buffer.allocUnsafeSlow(Math.max(this.data.length * 2, this.length + count));
    this.data.copy(larger, 0, 0, this.length);
    this.data = larger;
  }

  append(source: Buffer, from = 0, to = source.length): void {
    this.reserve(to - from);
    source.copy(this.data, this.length, from, to);
    this.length += to - from;
  }

  appendU32(value: number): void {
    this.reserve(4);
    this.data.writeUInt32BE(value, this.length);
    this.length += 4;
  }

  /**
   * The rest moves within the same memory, so earlier views of `data` change too; `count` must not
   * exceed `length`.
   */
  dropFirst(count: number): void {
    this.data.copyWithin(0, count, this.length);
    this.length -= count;
  }
}
