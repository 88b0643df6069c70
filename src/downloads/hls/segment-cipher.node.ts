import { createDecipheriv } from "node:crypto";

/** Decrypts a segment piece by piece: AES-128-CBC, whose last block ends with padding. */
export interface SegmentCipher {
  update(piece: Uint8Array): Uint8Array;
  /** The last bytes. Fails when the segment isn't whole, or the key is another one's. */
  final(): Uint8Array;
}

export function makeSegmentCipher(key: Uint8Array, iv: Uint8Array): SegmentCipher {
  if (key.length !== 16 || iv.length !== 16) throw new TypeError("AES-128 需要 16 字节密钥与 IV");
  return createDecipheriv("aes-128-cbc", key, iv);
}
