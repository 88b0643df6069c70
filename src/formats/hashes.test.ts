/*
 * Compares SHA-256, MD5 and HMAC-SHA-256 of short texts with known digests in lower-case hex.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { hmacSha256, md5Hex, sha256Hex } from "./hashes.ts";

test("hashes match their published examples", () => {
  assert.equal(sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  assert.equal(md5Hex("abc"), "900150983cd24fb0d6963f7d28e17f72");
  // The key comes first; swapping the arguments gives another signature.
  const signature = hmacSha256("Jefe", "what do ya want for nothing?").toHex();
  assert.equal(signature, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
});
