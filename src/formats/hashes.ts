import { hmac } from "@noble/hashes/hmac.js";
import { md5 } from "@noble/hashes/legacy.js";
import { sha256 as sha256Of } from "@noble/hashes/sha2.js";
import { encodeUtf8 } from "./utf8.ts";

// The browser's own hash functions answer with a promise, but signatures, ids and cache keys are needed at once.

/** Texts count as their UTF-8 bytes. */
type Input = Uint8Array | string;

export function sha256(data: Input): Uint8Array {
  return sha256Of(bytesOf(data));
}

/** 64 digits in lower case. */
export function sha256Hex(data: Input): string {
  return sha256(data).toHex();
}

export function hmacSha256(key: Input, data: Input): Uint8Array {
  return hmac(sha256Of, bytesOf(key), bytesOf(data));
}

/** 32 digits in lower case. For ids that others compute in the same way, never for security. */
export function md5Hex(data: Input): string {
  return md5(bytesOf(data)).toHex();
}

/** A fast hash of 32 bits, to choose something by a text that stays the same for it; never for security. */
export function fnv1a(numbers: Iterable<number>): number {
  let hash = 0x811c9dc5;
  for (const number of numbers) hash = Math.imul(hash ^ number, 16777619);
  return hash >>> 0;
}

function bytesOf(data: Input): Uint8Array {
  return typeof data === "string" ? encodeUtf8(data) : data;
}
