/*
 * Walks a message field by field, with `at` as the one position that `varint` and the loop both
 * move forward; a message that ends inside a field is an error.
 */
import { PluginRejected } from "./plugin-rejected.ts";

/** The fields of a protocol-buffers message that hold bytes; those with numbers are passed over. */
export function* readProtoFields(message: Uint8Array): Generator<[field: number, bytes: Uint8Array]> {
  let at = 0;

  function varint(): bigint {
    let value = 0n;
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = message[at++];
      if (byte === undefined) break;
      value |= BigInt(byte & 0x7f) << shift;
      // Bit 63 becomes the sign, so a huge length can come out negative, which the length check
      // has to refuse.
      if (byte < 0x80) return BigInt.asIntN(64, value);
    }
    throw new PluginRejected("crxHeaderInvalid", "varint");
  }

  while (at < message.length) {
    const tag = varint();
    // A tag of 0x12 is 18: type 2 in its low three bits, and field 2 above them.
    const type = Number(tag & 7n);
    if (type === 0) varint();
    else if (type === 1 || type === 5) {
      at += type === 1 ? 8 : 4;
      if (at > message.length) throw new PluginRejected("crxHeaderInvalid", "fixed");
    } else if (type === 2) {
      const length = varint();
      if (length < 0n || length > message.length - at) throw new PluginRejected("crxHeaderInvalid", "length");
      const start = at;
      at += Number(length);
      yield [Number(tag >> 3n), message.subarray(start, at)];
    } else throw new PluginRejected("crxHeaderInvalid", "wire type");
  }
}
