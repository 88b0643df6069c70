import { ByteBuffer } from "./byte-buffer.node.ts";

/** Writes the boxes of an MP4 file. Each begins with its length, which is known only at its end. */
export class BoxWriter extends ByteBuffer {
  box(type: string, content: () => void): void {
    const start = this.length;
    this.u32(0);
    this.text(type);
    content();
    this.data.writeUInt32BE(this.length - start, start);
  }

  /** A box with a version and flags in front of its content. */
  fullBox(type: string, version: number, flags: number, content: () => void): void {
    this.box(type, () => {
      this.u32(version * 2 ** 24 + flags);
      content();
    });
  }

  text(text: string): void {
    this.append(Buffer.from(text, "latin1"));
  }

  u8(...values: number[]): void {
    this.append(Buffer.from(values));
  }

  u16(...values: number[]): void {
    for (const value of values) this.u8(value >> 8, value & 255);
  }

  u32(...values: number[]): void {
    for (const value of values) this.appendU32(value);
  }

  /** A list with the number of its entries in front; `content` answers that number. */
  counted(content: () => number): void {
    const start = this.length;
    this.u32(0);
    this.data.writeUInt32BE(content(), start);
  }

  /** How often each value follows itself, and the value. */
  runs(length: number, valueAt: (index: number) => number): void {
    this.counted(() => {
      let count = 0;
      for (let at = 0; at < length; count++) {
        const value = valueAt(at);
        const start = at;
        while (at < length && valueAt(at) === value) at++;
        this.appendU32(at - start);
        this.appendU32(value >>> 0);
      }
      return count;
    });
  }
}
