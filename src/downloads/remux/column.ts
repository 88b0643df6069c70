type Values = Float64Array | Int32Array | Uint32Array | Uint8Array;

/** A list of numbers in one piece of memory: an object for each sample of a film would take far more. */
export class Column<A extends Values> {
  values: A;
  length = 0;

  constructor(values: A) {
    this.values = values;
  }

  push(value: number): void {
    if (this.length === this.values.length) {
      const larger = new (this.values.constructor as new (length: number) => A)(this.length * 2);
      larger.set(this.values);
      this.values = larger;
    }
    this.values[this.length++] = value;
  }

  dropFirst(count: number): void {
    this.values.copyWithin(0, count, this.length);
    this.length -= count;
  }
}
