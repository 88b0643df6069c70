/**
 * The binary form of values on every channel.
 *
 * An integer is a `bigint` and a real a `number`, in both directions: `5n` and `5` are different bytes.
 * Maps arrive as `Map`, or as plain objects where the codec is made with `maps: "objects"`.
 */
export class StandardCodec {
  /**
   * Matters for reading alone: maps and plain objects are written as the same bytes.
   */
  readonly #maps: "maps" | "objects";

  constructor(options: { maps?: "maps" | "objects" } = {}) {
    this.#maps = options.maps ?? "maps";
  }

  /** Null stands for a message without bytes. */
  encode(value: unknown): Uint8Array | null {
    // Just a whole message can be without bytes: a null inside a list or map is written as the
    // type byte 0.
    if (value === null || value === undefined) return null;
    const writer = new MessageWriter();
    this.writeValue(writer, value);
    return writer.finish();
  }

  decode(message: Uint8Array | null): unknown {
    if (message === null || message.length === 0) return null;
    const reader = new MessageReader(message);
    const value = this.readValue(reader);
    // Bytes left over mean that writer and reader disagree about the form, so the value read so
    // far isn't trusted either.
    if (!reader.atEnd) throw corrupted();
    return value;
  }

  /**
   * Writes a type byte, then the content. Lists and maps come back here for their items, so an
   * override also sees nested values. Undefined is written as null.
   */
  writeValue(writer: MessageWriter, value: unknown): void {
    if (value === null || value === undefined) writer.byte(0);
    else if (value === true) writer.byte(1);
    else if (value === false) writer.byte(2);
    else if (typeof value === "bigint") {
      writer.byte(4);
      writer.int64(value);
    } else if (typeof value === "number") {
      writer.byte(6);
      // The padding follows the type byte: a number alone has its type at 0, zeros at 1 to 7 and
      // its eight bytes from 8 on.
      writer.align(8);
      writer.float64(value);
    } else if (typeof value === "string") {
      writer.byte(7);
      writer.text(value);
    } else if (value instanceof Uint8Array) {
      writer.byte(8);
      writer.size(value.length);
      writer.bytes(value);
    } else if (value instanceof Int32Array) this.#writeArray(writer, 9, value);
    else if (value instanceof BigInt64Array) this.#writeArray(writer, 10, value);
    else if (value instanceof Float64Array) this.#writeArray(writer, 11, value);
    else if (value instanceof Float32Array) this.#writeArray(writer, 14, value);
    else if (Array.isArray(value)) {
      writer.byte(12);
      writer.size(value.length);
      for (const item of value) this.writeValue(writer, item);
    } else if (value instanceof Map) this.#writeMap(writer, [...value]);
    else if (isPlainObject(value)) this.#writeMap(writer, Object.entries(value));
    else throw new TypeError(`a value of this kind can't be sent: ${Object.prototype.toString.call(value)}`);
  }

  readValue(reader: MessageReader): unknown {
    return this.readValueOfType(reader, reader.byte());
  }

  /** Codecs with types of their own override this and leave the other types to it. */
  protected readValueOfType(reader: MessageReader, type: number): unknown {
    switch (type) {
      case 0:
        return null;
      case 1:
        return true;
      case 2:
        return false;
      case 3:
        // Integers are bigints whatever their width; `writeValue` itself sends each as type 4.
        return BigInt(reader.int32());
      case 4:
        return reader.int64();
      case 5:
      case 7:
        return reader.text();
      case 6:
        reader.align(8);
        return reader.float64();
      case 8:
        return reader.bytes(reader.size());
      case 9:
        return new Int32Array(reader.array(4));
      case 10:
        return new BigInt64Array(reader.array(8));
      case 11:
        return new Float64Array(reader.array(8));
      case 14:
        return new Float32Array(reader.array(4));
      case 12: {
        const length = reader.size();
        const list: unknown[] = [];
        // Nothing is set aside for the claimed length, so a false one fails in `#take` once the
        // bytes run out.
        for (let i = 0; i < length; i++) list.push(this.readValue(reader));
        return list;
      }
      case 13: {
        const length = reader.size();
        const entries: [unknown, unknown][] = [];
        // The items of an array literal are evaluated from left to right, which reads the key
        // before its value, as `#writeMap` wrote them.
        for (let i = 0; i < length; i++) entries.push([this.readValue(reader), this.readValue(reader)]);
        // As an object, keys turn into texts: `5n` becomes "5". Of equal keys the last one wins.
        return this.#maps === "maps" ? new Map(entries) : Object.fromEntries(entries as [string, unknown][]);
      }
      default:
        // The length of an unknown type is unknown too, so it can't be skipped.
        throw corrupted();
    }
  }

  /**
   * Copies the elements as they lie in memory, in the machine's own byte order. Three 32-bit
   * integers at the start of a message have their type at 0, their size at 1, padding at 2 and 3,
   * and elements at 4 to 15.
   */
  #writeArray(writer: MessageWriter, type: number, array: Int32Array | BigInt64Array | Float64Array | Float32Array) {
    writer.byte(type);
    writer.size(array.length);
    writer.align(array.BYTES_PER_ELEMENT);
    writer.bytes(new Uint8Array(array.buffer, array.byteOffset, array.byteLength));
  }

  #writeMap(writer: MessageWriter, entries: [unknown, unknown][]) {
    writer.byte(13);
    writer.size(entries.length);
    for (const [key, value] of entries) {
      this.writeValue(writer, key);
      this.writeValue(writer, value);
    }
  }
}

/**
 * Accepts objects without a prototype, or whose prototype has none itself, which includes literals
 * from another realm. An instance of a class has a longer chain and is refused, as is a `Date`.
 */
function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

function corrupted(): Error {
  return new Error("Message corrupted");
}

const utf8Encoder = new TextEncoder();
/**
 * Without `ignoreBOM` a text that begins with a byte order mark would lose it.
 */
const utf8Decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/**
 * Appends to one buffer that grows. `#length` is where the next byte goes, and each method
 * reserves its room before it writes there.
 */
export class MessageWriter {
  #buffer = new Uint8Array(256);
  #view = new DataView(this.#buffer.buffer);
  #length = 0;

  finish(): Uint8Array {
    // A view, not a copy: the buffer behind it is often longer than the message.
    return this.#buffer.subarray(0, this.#length);
  }

  byte(value: number): void {
    this.#reserve(1);
    this.#buffer[this.#length++] = value;
  }

  int64(value: bigint): void {
    // `setBigInt64` would wrap silently: `2n ** 63n` would arrive as a negative number.
    if (BigInt.asIntN(64, value) !== value) throw new RangeError(`${value} needs more than 64 bits`);
    this.#reserve(8);
    this.#view.setBigInt64(this.#length, value, true);
    this.#length += 8;
  }

  float64(value: number): void {
    this.#reserve(8);
    this.#view.setFloat64(this.#length, value, true);
    this.#length += 8;
  }

  /**
   * Takes one, three or five bytes: 253 is a single byte, 254 is the mark 254 and two bytes, 65536
   * is the mark 255 and four.
   */
  size(value: number): void {
    this.#reserve(5);
    if (value < 254) this.#buffer[this.#length++] = value;
    else if (value <= 0xffff) {
      this.#buffer[this.#length] = 254;
      this.#view.setUint16(this.#length + 1, value, true);
      this.#length += 3;
    } else {
      this.#buffer[this.#length] = 255;
      this.#view.setUint32(this.#length + 1, value, true);
      this.#length += 5;
    }
  }

  text(value: string): void {
    const bytes = utf8Encoder.encode(value);
    // Counts bytes, not characters: "🦊" has a `length` of 2 but takes 4 bytes.
    this.size(bytes.length);
    this.bytes(bytes);
  }

  bytes(value: Uint8Array): void {
    this.#reserve(value.length);
    this.#buffer.set(value, this.#length);
    this.#length += value.length;
  }

  /** Pads with zeros to a multiple of `size`, counted from the start of the message. */
  align(size: number): void {
    // The outer remainder avoids a full block of padding: at 9 it gives 7 for a size of 8, at 16
    // it gives 0 instead of 8.
    const padding = (size - (this.#length % size)) % size;
    this.#reserve(padding);
    this.#buffer.fill(0, this.#length, this.#length + padding);
    this.#length += padding;
  }

  #reserve(more: number): void {
    const needed = this.#length + more;
    if (needed <= this.#buffer.length) return;
    // Doubling keeps copies rare, and `needed` wins for a large piece: 1000 bytes after 256 make
    // 1256, not 512.
    const grown = new Uint8Array(Math.max(needed, this.#buffer.length * 2));
    grown.set(this.#buffer.subarray(0, this.#length));
    this.#buffer = grown;
    // The view must move along, or numbers would go into the old buffer.
    this.#view = new DataView(grown.buffer);
  }
}

/**
 * Walks through a message once, from front to back. The calls must mirror those of the writer,
 * since just the values of `StandardCodec` carry a type.
 */
export class MessageReader {
  readonly #bytes: Uint8Array;
  readonly #view: DataView;
  #at = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    // The message may be a piece of a larger buffer, so the view needs its offset and length.
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  get atEnd(): boolean {
    return this.#at === this.#bytes.length;
  }

  byte(): number {
    return this.#view.getUint8(this.#take(1));
  }

  int32(): number {
    return this.#view.getInt32(this.#take(4), true);
  }

  int64(): bigint {
    return this.#view.getBigInt64(this.#take(8), true);
  }

  float64(): number {
    return this.#view.getFloat64(this.#take(8), true);
  }

  size(): number {
    const first = this.byte();
    if (first < 254) return first;
    return first === 254 ? this.#view.getUint16(this.#take(2), true) : this.#view.getUint32(this.#take(4), true);
  }

  text(): string {
    return utf8Decoder.decode(this.#slice(this.size()));
  }

  /** A copy: the message's own buffer may be used again. */
  bytes(length: number): Uint8Array {
    return this.#slice(length).slice();
  }

  align(size: number): void {
    // Counts from the start of the message, as the writer does. The skipped bytes aren't looked
    // at.
    this.#take((size - (this.#at % size)) % size);
  }

  /** The bytes of a number array: its size, the padding and the elements. */
  array(elementSize: number): ArrayBuffer {
    const length = this.size();
    this.align(elementSize);
    return this.bytes(length * elementSize).buffer as ArrayBuffer;
  }

  #slice(length: number): Uint8Array {
    const start = this.#take(length);
    return this.#bytes.subarray(start, start + length);
  }

  /**
   * Moves the position for every read and answers where it was. The check comes first, so a size
   * that reaches past the end fails as corrupted and leaves the position alone.
   */
  #take(length: number): number {
    const start = this.#at;
    if (start + length > this.#bytes.length) throw corrupted();
    this.#at += length;
    return start;
  }
}
